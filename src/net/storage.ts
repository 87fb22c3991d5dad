/** Key-value storage that never throws: it may be full, forbidden, or hold anything at all. */

import { parseJson } from '@/util/read'
import type { StorageKey } from './storage-keys'

export interface Store {
  get(key: StorageKey): string | null
  /** False when the write was refused. */
  set(key: StorageKey, value: string): boolean
  getJson(key: StorageKey): unknown
  setJson(key: StorageKey, value: unknown): boolean
  remove(key: StorageKey): void
}

/** False while what is stored belongs to somebody who signed in from another tab. */
export let mayWriteLocal = () => true

/** Kept on the device, shared by all tabs. */
export const local = /* @__PURE__ */ createStore(
  () => localStorage,
  () => mayWriteLocal(),
)

/** Kept for this tab. */
export const session = /* @__PURE__ */ createStore(() => sessionStorage)

export function guardLocalWrites(mayWrite: () => boolean): void {
  mayWriteLocal = mayWrite
}

/** Even naming the storage object can throw, hence the accessor. */
function createStore(storage: () => Storage, mayWrite = () => true): Store {
  function guarded<Result>(use: (storage: Storage) => Result, refused: Result): Result {
    try {
      return use(storage())
    } catch {
      return refused
    }
  }
  const get = (key: StorageKey) => guarded((it) => it.getItem(key), null)
  const set = (key: StorageKey, value: string) =>
    mayWrite() &&
    guarded((it) => {
      it.setItem(key, value)
      return true
    }, false)

  return {
    get,
    set,
    getJson: (key) => parseJson(get(key)),
    setJson: (key, value) => set(key, JSON.stringify(value)),
    remove(key) {
      if (mayWrite()) guarded((it) => it.removeItem(key), undefined)
    },
  }
}
