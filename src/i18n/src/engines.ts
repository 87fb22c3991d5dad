/** The engines page. */

import type { Table } from '../table'

export default {
  'engines.claude_confirm': {
    zh: '这台电脑上所有的 Claude 窗口会一起切换账号',
    en: 'All Claude windows on this computer will switch accounts together',
    ko: '이 컴퓨터의 모든 Claude 창에서 계정이 함께 전환돼요',
    ru: 'Аккаунт сменится сразу во всех окнах Claude на этом компьютере',
    es: 'Todas las ventanas de Claude de este ordenador cambiarán de cuenta a la vez',
    ar: 'سيتبدّل الحساب في كل نوافذ Claude على هذا الحاسوب معًا',
  },
  'engines.login': {
    zh: '登录状态',
    en: 'Sign-in status',
    ko: '로그인 상태',
    ru: 'Статус входа',
    es: 'Estado de la sesión',
    ar: 'حالة تسجيل الدخول',
  },
  'engines.no_computers': {
    zh: '还没有电脑在线',
    en: 'No computers online yet',
    ko: '아직 온라인인 컴퓨터가 없어요',
    ru: 'Компьютеров в сети пока нет',
    es: 'Aún no hay ordenadores en línea',
    ar: 'لا توجد حواسيب متصلة بعد',
  },
  'engines.no_engines': {
    zh: '这台电脑还没上报已安装的引擎',
    en: 'This computer has not reported any installed engines yet',
    ko: '이 컴퓨터가 아직 설치된 엔진을 알려 주지 않았어요',
    ru: 'Этот компьютер ещё не сообщил об установленных движках',
    es: 'Este ordenador aún no ha indicado ningún motor instalado',
    ar: 'لم يُبلغ هذا الحاسوب عن أي محرّك مثبّت بعد',
  },
  'engines.quota': {
    zh: '额度用量',
    en: 'Quota usage',
    ko: '한도 사용량',
    ru: 'Расход лимита',
    es: 'Uso de la cuota',
    ar: 'استخدام الحصة',
  },
  'engines.signed_in': {
    zh: '已登录',
    en: 'Signed in',
    ko: '로그인됨',
    ru: 'Вход выполнен',
    es: 'Sesión iniciada',
    ar: 'تم تسجيل الدخول',
  },
  'engines.signed_out': {
    zh: '未登录',
    en: 'Signed out',
    ko: '로그아웃됨',
    ru: 'Вход не выполнен',
    es: 'Sesión cerrada',
    ar: 'لم يُسجَّل الدخول',
  },
  'engines.title': {
    zh: '这台电脑的引擎',
    en: 'This computer’s engines',
    ko: '이 컴퓨터의 엔진',
    ru: 'Движки этого компьютера',
    es: 'Motores de este ordenador',
    ar: 'محرّكات هذا الحاسوب',
  },
  'engines.version': { zh: '版本', en: 'Version', ko: '버전', ru: 'Версия', es: 'Versión', ar: 'الإصدار' },
} satisfies Table
