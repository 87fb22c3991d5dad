/** The groups and rows of the settings page. */

import type { Table } from '../table'

export default {
  'setpg.grp.general': { zh: '通用', en: 'General', ko: '일반', ru: 'Основные', es: 'General', ar: 'عام' },
  'setpg.grp.voice': { zh: '语音', en: 'Voice', ko: '음성', ru: 'Голос', es: 'Voz', ar: 'الصوت' },
  'setpg.grp.connect': {
    zh: '连接',
    en: 'Connections',
    ko: '연결',
    ru: 'Подключения',
    es: 'Conexiones',
    ar: 'الاتصالات',
  },
  'setpg.grp.quota': {
    zh: '用量来源',
    en: 'Usage source',
    ko: '사용할 한도',
    ru: 'Тариф или свой ключ',
    es: 'Plan o clave propia',
    ar: 'مصدر الحصة',
  },
  'setpg.grp.devices': { zh: '设备', en: 'Devices', ko: '기기', ru: 'Устройства', es: 'Dispositivos', ar: 'الأجهزة' },
  'setpg.grp.data': {
    zh: '数据管理',
    en: 'Data controls',
    ko: '데이터 관리',
    ru: 'Управление данными',
    es: 'Control de datos',
    ar: 'التحكم بالبيانات',
  },
  'setpg.grp.about': { zh: '关于', en: 'About', ko: '정보', ru: 'О приложении', es: 'Acerca de', ar: 'حول التطبيق' },
  'setpg.acct_in': {
    zh: '已登录',
    en: 'Signed in',
    ko: '로그인됨',
    ru: 'Вход выполнен',
    es: 'Sesión iniciada',
    ar: 'تم تسجيل الدخول',
  },
  'setpg.about.help': {
    zh: '帮助与反馈',
    en: 'Help & feedback',
    ko: '도움말 및 의견',
    ru: 'Помощь и обратная связь',
    es: 'Ayuda y comentarios',
    ar: 'المساعدة والملاحظات',
  },
  'setpg.about.terms': {
    zh: '服务条款',
    en: 'Terms of Service',
    ko: '서비스 약관',
    ru: 'Условия использования',
    es: 'Términos del servicio',
    ar: 'شروط الخدمة',
  },
  'setpg.about.version': { zh: '版本', en: 'Version', ko: '버전', ru: 'Версия', es: 'Versión', ar: 'الإصدار' },
  'setpg.about.update': {
    zh: '更新到新版本',
    en: 'Update to the new version',
    ko: '새 버전으로 업데이트',
    ru: 'Обновить до новой версии',
    es: 'Actualizar a la nueva versión',
    ar: 'التحديث إلى الإصدار الجديد',
  },
} satisfies Table
