/** "Save to Photos" and "Share" in a message's menu, shown only where the shell has said that it can. */

import { canSaveToAlbum, canShareMedia, type ShareItem, saveToAlbum, shareFromMsg } from './cosmos-save'
import { closestTo } from './dom'
import { fullSrcOf } from './incoming-file'
import { type MsgMenuContext, registerMsgMenuItem } from './msg-menu'

const MEDIA = ':is(img, video).media'
const CHIP = 'a.filechip[href]'

export function initMediaMenu(log: HTMLElement): void {
  let canSave = false
  let canShare = false

  /** While the finger rests. An answer that comes too late counts from the next press on. */
  async function probe(): Promise<void> {
    canSave = await canSaveToAlbum()
    canShare = await canShareMedia()
  }
  for (const type of ['pointerdown', 'focusin']) {
    log.addEventListener(type, (event) => closestTo(event, `.bubble:has(${MEDIA}, ${CHIP})`) && void probe())
  }

  const place = { before: 'quote' }
  registerMsgMenuItem(
    {
      id: 'save',
      label: 'cosmos.save.action',
      icon: 'download',
      when: ({ image }) => canSave && image !== undefined,
      run: ({ image }) => image && void saveToAlbum(image),
    },
    place,
  )
  registerMsgMenuItem(
    {
      id: 'share',
      label: 'msgmenu.share',
      icon: 'share',
      when: (context) => canShare && shareTargetOf(context) !== undefined,
      run: (context) => void shareFromMsg(shareTargetOf(context) ?? {}),
    },
    place,
  )
}

function shareTargetOf({ bubble, image }: MsgMenuContext): ShareItem | undefined {
  const media = image ?? bubble.querySelector<HTMLImageElement | HTMLVideoElement>(MEDIA)
  if (media) return { src: fullSrcOf(media), url: media.dataset.srcUrl }
  const chip = bubble.querySelector<HTMLAnchorElement>(CHIP)
  return chip ? { url: chip.href, name: chip.download, mime: chip.dataset.mime } : undefined
}
