/**
 * The ways into the tray: the file chooser, a pasted picture, files that are dropped, and the shell's sheet of library,
 * camera and files.
 */

import { t } from '@/i18n'
import { uplinkBrain } from '@/net/active-brain'
import { watchIdentity } from '@/util/identity'
import { fitsOneMessage } from '@/util/kept-text'
import { pastedFiles } from '@/util/pasted'
import { asList, asRecord, asText, isRecord, messageOf } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import { filesIn, hasFolder, insertText, isEditing, isInSight } from './composer'
import { setError } from './notify'
import { MAX_N, stageFor, textFile, tooBigForUpload, trayOf, UPLOAD_MAX_MB } from './staged'

export interface AttachDeps {
  ta: HTMLTextAreaElement
  compose: HTMLElement
  attachBtn: HTMLElement
  fileInput: HTMLInputElement
  /** The shell's own picker. It gives no promise while the native surface is not live. */
  pickAttachments(labels: Record<string, string>): Promise<unknown> | undefined
}

/** No text this long decodes to a file that may be sent. */
const BASE64_MAX_CHARS = 35 * 1024 * 1024

let deps: AttachDeps
/** Where the open file chooser was asked for, and by whom. */
let choosing: { thread: ThreadId; samePerson(): boolean } | undefined
/** A link of the app itself was moved a little while it was clicked. */
let isOwnDrag = false

export function initAttach(given: AttachDeps): void {
  deps = given
  const { ta, attachBtn, fileInput } = given
  attachBtn.addEventListener('click', openAttachmentPicker)
  fileInput.addEventListener('change', () => {
    const files = [...(fileInput.files ?? [])]
    // Or the same file could not be chosen twice.
    fileInput.value = ''
    if (choosing?.samePerson() !== false) stageFor(choosing?.thread ?? uplinkBrain(), files)
    choosing = undefined
  })
  fileInput.addEventListener('cancel', () => {
    choosing = undefined
  })
  ta.addEventListener('paste', onPaste)
  // Over each new element comes first the one, then the other, and the file may be dropped in between.
  for (const type of ['dragenter', 'dragover', 'drop'] as const) window.addEventListener(type, onDrag)
  for (const type of ['dragstart', 'dragend'])
    window.addEventListener(type, () => {
      isOwnDrag = type === 'dragstart'
    })
}

/** Within the tap: an iPhone opens its chooser at no other time. A running call is left alone. */
export function openAttachmentPicker(): void {
  const samePerson = watchIdentity()
  const thread = uplinkBrain()
  const picking = deps.pickAttachments({
    photosLabel: t('attach.src.photos'),
    cameraLabel: t('attach.src.camera'),
    filesLabel: t('attach.src.files'),
    cancelLabel: t('common.cancel'),
  })
  if (!picking) {
    choosing = { thread, samePerson }
    deps.fileInput.click()
  }
  picking?.then(
    (answer) => samePerson() && stagePicked(asRecord(answer), thread),
    (error) =>
      samePerson() && setError(/25 ?MB|too_large/i.test(messageOf(error)) ? tooBig() : t('attach.upload_fail')),
  )
}

/** What is left to the field arrives there as words. */
function onPaste(paste: ClipboardEvent): void {
  if (!paste.clipboardData) return
  const { files, text, note } = readTransfer(paste.clipboardData)
  // Above the field it leaves room for what there is to say about it.
  const isLong = !fitsOneMessage(text) && !isEditing() && trayOf().length < MAX_N
  if (files.length > 0 || note) stageFor(uplinkBrain(), files, note)
  else if (isLong) stageFor(uplinkBrain(), [textFile(text)], t('attach.long_text'))
  else return
  paste.preventDefault()
}

/** Left to the browser, a file takes the place of the app, and so does a link that is dropped beside a text field. */
function onDrag(event: DragEvent): void {
  const { dataTransfer, type, target } = event
  const isFor = (kind: string) => dataTransfer?.types.includes(kind)
  const isBesideField = !(target instanceof Element && target.matches('input, textarea'))
  const isLink = isFor('text/uri-list') && isBesideField && !isOwnDrag
  if (!dataTransfer || !(isFor('Files') || isLink)) return
  event.preventDefault()
  if (!isInSight(deps.compose)) dataTransfer.dropEffect = 'none'
  else if (type === 'drop') {
    const { files, text, note } = readTransfer(dataTransfer)
    if (files.length > 0 || note) stageFor(uplinkBrain(), files, note)
    else if (text) insertText(text)
  }
}

/** `note`: what is to be said about the rest. */
function readTransfer(transfer: DataTransfer): { files: readonly File[]; text: string; note: string } {
  const text = transfer.getData('text/plain')
  const files = pastedFiles({ text, html: transfer.getData('text/html'), files: filesIn(transfer) })
  return { files, text, note: hasFolder(transfer) ? t('attach.no_folder') : '' }
}

function stagePicked({ attachments, tooLarge }: Record<string, unknown>, thread: ThreadId): void {
  const files: File[] = []
  let leftOut = Number(tooLarge) > 0
  for (const item of asList(attachments).filter(isRecord)) {
    try {
      const file = fileOf(item)
      if (file && !tooBigForUpload(file)) files.push(file)
      else leftOut = true
    } catch {
      setError(t('attach.upload_fail'))
    }
  }
  stageFor(thread, files, leftOut ? tooBig() : '')
}

/** Throws when the text is no base64. */
function fileOf({ dataBase64, name, mime }: Record<string, unknown>): File | undefined {
  const base64 = asText(dataBase64)
  if (!base64 || base64.length > BASE64_MAX_CHARS) return undefined
  const text = atob(base64)
  const bytes = new Uint8Array(text.length)
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at)
  return new File([bytes], asText(name) || 'attachment', { type: asText(mime) || 'application/octet-stream' })
}

function tooBig(): string {
  return t('attach.too_big', { mb: UPLOAD_MAX_MB })
}
