/** The usage bar under the chat header. */

import type { Table } from '../table'

export default {
  'quota.label.5h': { zh: '5 小时', en: '5h', ko: '5시간', ru: '5 ч', es: '5 h', ar: '5 س' },
  'quota.label.7d': { zh: '本周', en: 'This week', ko: '이번 주', ru: 'Неделя', es: 'Esta semana', ar: 'هذا الأسبوع' },
  'quota.sub': { zh: '订阅', en: 'Subscription', ko: '구독', ru: 'Подписка', es: 'Suscripción', ar: 'اشتراك' },
  'quota.api': {
    zh: '按量计费',
    en: 'Pay-as-you-go',
    ko: '종량제',
    ru: 'Оплата по факту',
    es: 'Pago por uso',
    ar: 'حسب الاستخدام',
  },
  'quota.no_sub': {
    zh: '没有订阅额度',
    en: 'No subscription quota',
    ko: '구독 한도 해당 없음',
    ru: 'Не по подписке',
    es: 'No usa la suscripción',
    ar: 'لا حصة اشتراك',
  },
  'quota.sub2': {
    zh: '另一个账号',
    en: 'Another account',
    ko: '다른 계정',
    ru: 'Другой аккаунт',
    es: 'Otra cuenta',
    ar: 'حساب آخر',
  },
  'quota.sub2_pool': {
    zh: '另一份订阅额度（这里不显示）',
    en: 'Another subscription pool (not shown here)',
    ko: '다른 구독 한도(여기에 표시 안 됨)',
    ru: 'Лимит другой подписки (здесь не показан)',
    es: 'Límites de otra suscripción (no se muestran aquí)',
    ar: 'حصة اشتراك آخر (لا تظهر هنا)',
  },
  'quota.loading': {
    zh: '加载中…',
    en: 'Loading…',
    ko: '불러오는 중…',
    ru: 'Загрузка…',
    es: 'Cargando…',
    ar: 'جارٍ التحميل…',
  },
  'quota.bar_title': { zh: '用量', en: 'Usage', ko: '사용량', ru: 'Расход', es: 'Uso', ar: 'الاستخدام' },
  'quota.stale': {
    zh: '上次读取：{t}',
    en: 'Last read at {t}',
    ko: '마지막 확인: {t}',
    ru: 'Последние данные: {t}',
    es: 'Última lectura: {t}',
    ar: 'آخر قراءة: {t}',
  },
  // Follows the date directly.
  'quota.resets_suffix': {
    zh: '重置',
    en: ' reset',
    ko: ' 초기화',
    ru: ' — сброс',
    es: ' (se restablece)',
    ar: ' (موعد التجديد)',
  },
} satisfies Table
