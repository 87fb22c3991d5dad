/** The switch for spoken status announcements. */

import type { Table } from '../table'

export default {
  'set.statusVoice': {
    zh: '状态播报',
    en: 'Status announcements',
    ko: '상태 음성 안내',
    ru: 'Озвучивание статуса',
    es: 'Avisos de estado por voz',
    ar: 'تنبيهات الحالة الصوتية',
  },
  'set.statusVoice.hint': {
    zh: '电脑上的助手断开或恢复时用语音告诉你；关闭后只在屏幕上显示',
    en: 'Speak up when an assistant on your computer disconnects or comes back; off = shown on screen only',
    ko: '컴퓨터의 어시스턴트 연결이 끊기거나 돌아오면 음성으로 알려요. 끄면 화면에만 표시돼요',
    ru: 'Сообщать голосом, когда ассистент на компьютере отключается или возвращается; если выключено — только на экране',
    es: 'Avisa en voz alta cuando un asistente de tu ordenador se desconecta o vuelve; si lo desactivas, solo se ve en pantalla',
    ar: 'تنبيه صوتي عند انقطاع مساعد على حاسوبك أو عودته؛ عند الإيقاف يظهر على الشاشة فقط',
  },
} satisfies Table
