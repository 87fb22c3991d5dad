/** The outbox's recordings, in a database of their own: local storage would hold only seconds of sound. */

import { asRecord } from '@/util/read'
import { RECORDINGS_DB } from './shelf'

type Job = [mode: IDBTransactionMode, use: (store: IDBObjectStore) => IDBRequest]

const STORE = 'audio'

let opening: Promise<IDBDatabase> | null = null

export async function putRecording(cmid: string, pcm: Int16Array): Promise<void> {
  await transact('readwrite', (store) => store.put({ pcm: pcm.slice().buffer }, cmid))
}

export async function getRecording(cmid: string): Promise<Int16Array | null> {
  const { pcm } = asRecord(await transact('readonly', (store) => store.get(cmid)))
  return pcm instanceof ArrayBuffer ? new Int16Array(pcm) : null
}

export async function deleteRecording(cmid: string): Promise<void> {
  await transact('readwrite', (store) => store.delete(cmid))
}

/** A system may cut the connection of a hidden page, which shows only here. A new one works. */
async function transact(...job: Job): Promise<unknown> {
  opening ??= open()
  const tried = opening
  try {
    return await transactOn(tried, ...job)
  } catch {
    if (opening === tried) letGo()
    opening ??= open()
    return transactOn(opening, ...job)
  }
}

/** Settles with the transaction, not with the request: a full disk shows only at the commit. */
async function transactOn(database: Promise<IDBDatabase>, ...[mode, use]: Job): Promise<unknown> {
  const transaction = (await database).transaction(STORE, mode)
  const request = use(transaction.objectStore(STORE))
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve(request.result)
    transaction.onabort = () => reject(transaction.error)
  })
}

function letGo(): void {
  void opening?.then(
    (database) => database.close(),
    () => {},
  )
  opening = null
}

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(RECORDINGS_DB, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(STORE)
    request.onerror = () => reject(request.error)
    request.onsuccess = () => {
      // A change of person deletes the database, and that waits until every tab has let go of it.
      request.result.onversionchange = letGo
      resolve(request.result)
    }
  })
}
