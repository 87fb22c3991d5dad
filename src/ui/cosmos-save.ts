/** Saving to the album and sharing, inside the shells that can. Neither fails towards its caller: a toast tells. */

import { t } from '@/i18n'
import { fetchMediaBytes } from '@/net/media-src'
import { SHARE_MAX_BYTES, saveImageBlobToAlbum, shareBlob } from '@/net/native-media'
import { watchIdentity } from '@/util/identity'
import { messageOf } from '@/util/read'
import { fullSrcOf } from './incoming-file'
import { toast } from './notify'

export { mediaSaveAvailable as canSaveToAlbum, mediaShareAvailable as canShareMedia } from '@/net/native-media'

export interface ShareItem {
  /** Bytes that the page already holds, or their local address. */
  src?: Blob | string
  /** The file on the service. */
  url?: string
  name?: string
  mime?: string
}

export async function saveToAlbum(img: HTMLImageElement): Promise<void> {
  try {
    await saveImageBlobToAlbum(fullSrcOf(img))
    toast(t('cosmos.save.ok'))
  } catch (error) {
    toast(t(/permission|denied/i.test(messageOf(error)) ? 'cosmos.save.denied' : 'cosmos.save.fail'))
  }
}

/** The sheet is its own feedback. */
export async function shareFromMsg(item: ShareItem): Promise<void> {
  const samePerson = watchIdentity()
  try {
    const bytes = await bytesOf(item)
    if (samePerson()) await shareBlob(bytes, item.name, item.mime)
  } catch (error) {
    if (!samePerson()) return
    const tooLarge = /too_large/i.test(messageOf(error))
    toast(tooLarge ? t('msgmenu.share_too_big', { mb: SHARE_MAX_BYTES / 2 ** 20 }) : t('msgmenu.share_fail'))
  }
}

async function bytesOf({ src = '', url }: ShareItem): Promise<Blob> {
  if (src instanceof Blob) return src
  const address = /^blob:/i.test(src) ? src : url
  const response = address ? await fetchMediaBytes(address) : undefined
  if (!response?.ok) throw new Error('fetch_failed')
  return response.blob()
}
