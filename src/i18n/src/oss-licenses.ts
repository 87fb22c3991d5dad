/** The row that opens the open-source licences. */

import type { Table } from '../table'

export default {
  'setpg.about.oss': {
    zh: '开源许可',
    en: 'Open-source licenses',
    ko: '오픈소스 라이선스',
    ru: 'Лицензии открытого ПО',
    es: 'Licencias de código abierto',
    ar: 'تراخيص المصادر المفتوحة',
  },
} satisfies Table
