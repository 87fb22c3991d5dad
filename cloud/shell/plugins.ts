/** Runs in the page: the shells' plugins, all but the call runtime. They answer as the real ones do, and draw nothing. */

import type { Plugins, Shell, ShellOptions } from './bridge'

export function smallPlugins(shell: Shell, { platform, surface = 'v7' }: ShellOptions): Plugins {
  const done = () => ({})

  const both: Plugins = {
    NativeChatInteraction: {
      configure: () => ({ surface, authFill: true }),
      pickAttachments: () => ({ attachments: [], tooLarge: 0 }),
    },
    LiveUpdate: {
      ready: done,
      getCurrentBundle: () => ({ bundleId: sessionStorage.getItem('shell_bundle') }),
      async downloadBundle({ url, checksum }) {
        const digest = await crypto.subtle.digest('SHA-256', await (await fetch(String(url))).arrayBuffer())
        const hex = Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('')
        if (hex !== checksum) throw new Error('The checksum does not match')
      },
      setNextBundle: ({ bundleId }) => sessionStorage.setItem('shell_next_bundle', String(bundleId ?? '')),
      reload() {
        sessionStorage.setItem('shell_bundle', sessionStorage.getItem('shell_next_bundle') ?? '')
        location.reload()
      },
      getVersionCode: () => ({ versionCode: '1' }),
      getVersionName: () => ({ versionName: '1.0' }),
    },
    Browser: { open: ({ url }) => void window.open(String(url), '_blank', 'noopener') },
    App: {},
  }

  const ios: Plugins = {
    NativeMediaSave: {
      probe: () => ({ available: true, version: 'v2' }),
      saveImageToAlbum: () => ({ saved: true }),
      shareFile: done,
    },
    NativeQuickLook: { probe: () => ({ available: true }), preview: () => ({ shown: true }) },
    PushNotifications: {
      register: () => void setTimeout(() => shell.emit('PushNotifications', 'registration', { value: 'a1b2c3' })),
      requestPermissions: () => ({ receive: 'granted' }),
      removeAllDeliveredNotifications: done,
    },
  }

  const android: Plugins = {
    NativeCallKeepAlive: { start: () => ({ active: true }), stop: done },
    CapacitorHttp: {
      async get({ url }) {
        const answer = await fetch(String(url), { cache: 'no-store' })
        return { status: answer.status, data: await answer.json() }
      },
    },
  }

  document.addEventListener('visibilitychange', () =>
    shell.emit('App', 'appStateChange', { isActive: !document.hidden }),
  )
  return { ...both, ...(platform === 'ios' ? ios : android) }
}
