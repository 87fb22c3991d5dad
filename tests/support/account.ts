/** What a person does at the sign-in gate and in the account's settings, and the search for what they left behind. */

import type { Device } from './device'
import { type Cloud, expect } from './journey'

export const PASSWORD = 'correct horse'

export const gateSays = ({ page }: Device) => page.textContent('#authMsg')
export const lastCode = (cloud: Cloud) => cloud.mail.at(-1)?.code ?? ''
export const requestsTo = (cloud: Cloud, wanted: string) =>
  cloud.journal.of('request').filter(({ path }) => path === wanted).length

export async function submitGate({ page }: Device, email: string, password = PASSWORD): Promise<void> {
  await page.fill('#authEmail', email)
  await page.fill('#authPw', password)
  await page.press('#authPw', 'Enter')
}

export async function submitCode({ page }: Device, code: string): Promise<void> {
  await page.fill('#authCode', code)
  await page.click('#authVerifyBtn')
}

/** Waits until the app runs as this person, with its line and without the gate. */
export async function signedInAs(device: Device, email: string): Promise<void> {
  // Asked anew each time: the page may be on its way to another.
  await expect.poll(() => device.stored('ew_acct').catch(() => null)).toBe(JSON.stringify({ email }))
  await device.page.locator('#authgate').waitFor({ state: 'hidden' })
  await device.connected()
}

export async function signIn(device: Device, email: string): Promise<void> {
  await submitGate(device, email)
  await signedInAs(device, email)
}

export async function openSettings(device: Device): Promise<void> {
  if (await device.page.isVisible('#setpg')) return
  await device.backToList()
  await device.page.locator('#cosmos-settings:visible, .tabnav-btn[data-tab="me"]:visible').click()
  await device.page.locator('#acctSwitchAdd').waitFor()
}

export async function signOut(device: Device): Promise<void> {
  await openSettings(device)
  await device.page.click('#acctLogoutBtn')
  await device.page.click('#acctLogoutBtn')
  await device.page.locator('#authgate .authview.on').waitFor()
}

/** Where any of `secrets` can still be found: in the page (shown or not), in a field, or in storage. */
export function tracesOf({ page }: Device, secrets: string[], exceptKeys: string[] = []): Promise<string[]> {
  return page.evaluate(
    ({ secrets, exceptKeys }) => {
      const fields = [...document.querySelectorAll<HTMLInputElement>('input, textarea')]
      const places = [
        ['page', document.documentElement.outerHTML],
        ['address', location.href],
        ...fields.map(({ id, value }) => [`#${id}`, value]),
        ...Object.entries<string>({ ...localStorage, ...sessionStorage }).filter(([key]) => !exceptKeys.includes(key)),
      ]
      return places.flatMap(([place, text]) =>
        secrets.filter((secret) => text?.includes(secret)).map((secret) => `${secret} in ${place}`),
      )
    },
    { secrets, exceptKeys },
  )
}

/** Every record of every database, as its key and its value. Opens none that is not there. */
export function databasesOf({ page }: Device): Promise<string[]> {
  return page.evaluate(async () => {
    const resultOf = <Result>(request: IDBRequest<Result>) =>
      new Promise<Result>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result)
        request.onerror = () => reject(request.error)
      })
    const records: string[] = []
    for (const { name = '' } of await indexedDB.databases()) {
      const opening = indexedDB.open(name)
      opening.onupgradeneeded = () => opening.transaction?.abort()
      const db = await resultOf(opening).catch(() => undefined)
      if (!db) continue
      for (const shelf of db.objectStoreNames) {
        const store = db.transaction(shelf).objectStore(shelf)
        const [keys, values] = await Promise.all([resultOf(store.getAllKeys()), resultOf(store.getAll())])
        records.push(...keys.map((key, at) => `${name}/${shelf}/${key} ${JSON.stringify(values[at])}`))
      }
      db.close()
    }
    return records
  })
}
