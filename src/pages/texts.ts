/** The texts of the landing page and the support page. */

import { SITE_HOST } from '@/i18n/src/deployment'
import type { PageLang } from './lang'

export const LANDING: Record<PageLang, { IOS: string; ANDROID: string; ANDROID_BTN: string }> = {
  en: {
    IOS: `The iPhone app is coming soon. Open ${SITE_HOST} on your computer to download the desktop app (Mac / Windows).`,
    ANDROID: 'The Android app is available.',
    ANDROID_BTN: 'Download for Android',
  },
  ar: {
    IOS: `تطبيق iPhone قادم قريبًا. افتح ${SITE_HOST} على حاسوبك لتنزيل تطبيق سطح المكتب (Mac / Windows).`,
    ANDROID: 'تطبيق Android متاح الآن.',
    ANDROID_BTN: 'تنزيل لنظام Android',
  },
  es: {
    IOS: `La app para iPhone llegará pronto. Abre ${SITE_HOST} en tu ordenador para descargar la app de escritorio (Mac / Windows).`,
    ANDROID: 'La app para Android ya está disponible.',
    ANDROID_BTN: 'Descargar para Android',
  },
  ko: {
    IOS: `iPhone 앱은 곧 출시돼요. 컴퓨터에서 ${SITE_HOST}에 접속해 데스크톱 앱(Mac / Windows)을 내려받으세요.`,
    ANDROID: 'Android 앱을 지금 사용할 수 있어요.',
    ANDROID_BTN: 'Android용 다운로드',
  },
  ru: {
    IOS: `Приложение для iPhone скоро выйдет. Откройте ${SITE_HOST} на компьютере, чтобы скачать приложение для Mac или Windows.`,
    ANDROID: 'Приложение для Android уже доступно.',
    ANDROID_BTN: 'Скачать для Android',
  },
  zh: {
    IOS: `iPhone 版即将推出。请在电脑上打开 ${SITE_HOST} 下载桌面应用（Mac / Windows）。`,
    ANDROID: 'Android 版已推出。',
    ANDROID_BTN: '下载 Android 版',
  },
}

export const SUPPORT: Record<PageLang, { h: string; line: string; faq: { question: string; answer: string }[] }> = {
  en: {
    h: 'Support',
    line: "Any questions or problems — email us and we'll help.",
    faq: [
      {
        question: 'Where do I download UVRA?',
        answer: `The desktop app for Mac and Windows is available now — download it directly from ${SITE_HOST} (not through the App Store), sign up, and start using it. The iPhone app is coming soon.`,
      },
    ],
  },
  ar: {
    h: 'الدعم',
    line: 'لأي سؤال أو مشكلة، راسلنا بالبريد الإلكتروني وسنساعدك.',
    faq: [
      {
        question: 'من أين أنزّل UVRA؟',
        answer: `تطبيق سطح المكتب لنظامي Mac وWindows متاح الآن. نزّله مباشرةً من ${SITE_HOST} (وليس من App Store)، ثم أنشئ حسابًا وابدأ استخدامه. تطبيق iPhone قادم قريبًا.`,
      },
    ],
  },
  es: {
    h: 'Soporte',
    line: 'Si tienes dudas o problemas, escríbenos y te ayudaremos.',
    faq: [
      {
        question: '¿Dónde descargo UVRA?',
        answer: `La app de escritorio para Mac y Windows ya está disponible: descárgala directamente de ${SITE_HOST} (no desde el App Store), regístrate y empieza a usarla. La app para iPhone llegará pronto.`,
      },
    ],
  },
  ko: {
    h: '지원',
    line: '궁금한 점이나 문제가 있으면 이메일로 알려 주세요. 도와드릴게요.',
    faq: [
      {
        question: 'UVRA는 어디에서 내려받나요?',
        answer: `Mac과 Windows용 데스크톱 앱을 지금 사용할 수 있어요. App Store가 아닌 ${SITE_HOST}에서 직접 내려받아 가입하고 시작하세요. iPhone 앱은 곧 출시돼요.`,
      },
    ],
  },
  ru: {
    h: 'Поддержка',
    line: 'Есть вопрос или что-то не работает? Напишите нам, и мы поможем.',
    faq: [
      {
        question: 'Где скачать UVRA?',
        answer: `Приложение для Mac и Windows уже доступно: скачайте его прямо с ${SITE_HOST} (не через App Store), зарегистрируйтесь и пользуйтесь. Приложение для iPhone скоро выйдет.`,
      },
    ],
  },
  zh: {
    h: '支持',
    line: '有任何疑问或问题，请发邮件给我们，我们会帮你解决。',
    faq: [
      {
        question: '在哪里下载 UVRA？',
        answer: `Mac 和 Windows 桌面应用现已推出：直接从 ${SITE_HOST} 下载（不通过 App Store），注册后即可使用。iPhone 版即将推出。`,
      },
    ],
  },
}
