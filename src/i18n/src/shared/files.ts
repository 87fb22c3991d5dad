/** Files and values that could not be read. */

import type { Table } from '../../table'

export default {
  'read.unread': {
    zh: '没读到',
    en: "Couldn't read",
    ko: '읽지 못함',
    ru: 'Нет данных',
    es: 'Sin datos',
    ar: 'تعذّرت القراءة',
  },

  'media.gone': {
    zh: '内容已失效。',
    en: 'This one is no longer available.',
    ko: '더 이상 볼 수 없어요.',
    ru: 'Больше недоступно.',
    es: 'Ya no está disponible.',
    ar: 'لم يعد متاحًا.',
  },
  'media.unreachable': {
    zh: '暂时无法获取。',
    en: 'Cannot fetch it right now.',
    ko: '지금은 가져올 수 없어요.',
    ru: 'Сейчас не удаётся получить.',
    es: 'Ahora no se puede obtener.',
    ar: 'يتعذّر جلبه الآن.',
  },

  'attach.default': { zh: '附件', en: 'attachment', ko: '첨부 파일', ru: 'вложение', es: 'adjunto', ar: 'مرفق' },

  'htmlrun.madeby': {
    zh: 'AI 生成的网页',
    en: 'AI-generated page',
    ko: 'AI가 만든 페이지',
    ru: 'Страница создана ИИ',
    es: 'Página generada por IA',
    ar: 'صفحة من إنشاء الذكاء الاصطناعي',
  },
} satisfies Table
