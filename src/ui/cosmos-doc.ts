/**
 * Shows one file: text as text, a PDF as pages, anything else as a card with a way out. A file that did not come is
 * never told as one that cannot be shown, and nothing foreign ever runs in the app's origin.
 */

import { fetchMediaDoc } from '@/net/media-src'
import { fileTypeIcon } from '@/util/file-icon'
import { inNativeShell } from '@/util/native-shell'
import { messageOf } from '@/util/read'
import { withoutTerminalMarks } from '@/util/terminal-marks'
import { copyAsWords } from './copy-selection'
import { drawPages } from './cosmos-doc/pdf-pages'
import { keepPlace } from './cosmos-doc/text-place'
import { h, idOf } from './dom'
import { type FileItem, openWithSystem } from './file-item'
import { closeKey, fetchLines, iconKey, showOnly, worded } from './file-pane'
import { readText } from './file-text'
import { initLinkOpen } from './link-open'

type Outcome = 'text' | 'pages' | 'card' | 'quicklook' | 'blocked' | 'idle'

/**
 * Counted in bytes of the file, not in letters: 262,144 bytes are shown whole, one more brings the
 * truncated line.
 */
const TEXT_MAX_BYTES = 256 * 1024
const PDF_MAGIC = '%PDF-'
/** The shell's preview has no idea of this kind either, which is no failure. */
const QL_FALLBACK_TO_SYSTEM = ['unsupported', 'no_extension']

/**
 * Builds one set of elements that serves file after file. The signal of one file must therefore
 * end before the next is opened: a later abort would empty what the next has filled in.
 */
export function createDocPane(onClose: () => void) {
  const name = h('bdi', { class: 'cosmosdoc-name' })
  const content = { tabindex: 0, role: 'document', 'aria-labelledby': idOf(name) }
  const text = h('pre', { id: 'cosmosdoc-text', class: 'cosmosdoc-text', dir: 'auto', ...content })
  const pages = h('div', { id: 'cosmosdoc-pages', class: 'cosmosdoc-pages', dir: 'ltr', ...content })
  const cardIcon = h('span', { class: 'cosmosdoc-icon', 'aria-hidden': 'true' })
  const cardName = h('p', { class: 'cosmosdoc-cardname', dir: 'auto' })
  const cardWhy = worded('p', 'cosmos.doc.cannot_open', { class: 'cosmosdoc-why' })
  const card = h('div', { class: 'cosmosdoc-card' }, cardIcon, cardName, cardWhy)
  // Keyed by outcome, as a failed fetch is looked up here by the string it returned.
  const lines = {
    ...fetchLines('cosmosdoc-st'),
    locked: worded('p', 'cosmos.doc.locked', { class: 'cosmosdoc-st' }),
    notpdf: worded('p', 'cosmos.doc.not_pdf', { class: 'cosmosdoc-st' }),
    truncated: worded('p', 'cosmos.doc.truncated', { class: 'cosmosdoc-trunc' }),
  }
  const systemKey = worded('button', 'cosmos.doc.open_with_system', {
    class: 'cfmbtn cosmosdoc-open',
    'data-mode': 'system',
  })
  const previewKey = worded('button', 'cosmos.doc.open_preview', {
    class: 'cfmbtn cosmosdoc-open',
    'data-mode': 'quicklook',
  })
  const states = h('div', { class: 'cosmosdoc-states', role: 'status' }, ...Object.values(lines), systemKey, previewKey)
  const saveKey = iconKey('download', 'cosmos.doc.open_with_system', { class: 'iconbtn cosmosdoc-save' })
  const head = h('div', { class: 'cosmosdoc-head' }, name, saveKey, closeKey('cosmosdoc-x', onClose))
  const root = h('div', { id: 'cosmospop-doc', class: 'cosmospop-node cosmosdoc' }, head, text, pages, card, states)
  initLinkOpen(pages)
  keepPlace(text)
  for (const part of [text, pages]) copyAsWords(part)
  return { root, open }

  /** The file shows until `signal` ends it. Nothing of it stays then: hidden, it would keep its memory. */
  async function open(item: FileItem, signal: AbortSignal): Promise<void> {
    const { kind, url } = item
    // False without a URL, so that no outcome offers a key that has nothing to open.
    const wayOut = url !== '' && systemKey
    name.textContent = cardName.textContent = item.name
    cardIcon.textContent = fileTypeIcon(item.name, item.mime)
    systemKey.onclick = saveKey.onclick = () => openWithSystem(item)
    previewKey.onclick = () => void quickLook()
    // An aborted signal fires no more, so open() must be given one that is still live. The
    // handlers go too, since they hold on to the item.
    signal.addEventListener('abort', () => {
      for (const part of [name, cardName, text, pages]) part.replaceChildren()
      systemKey.onclick = saveKey.onclick = previewKey.onclick = null
      showOnly(root)
      note('idle')
    })

    try {
      if (kind === 'video' || kind === 'opaque') await offer()
      else await fetchAndFill()
    } catch (error) {
      fail(error)
    }

    // Each final state is shown through here, so this one check keeps a late result from drawing
    // over the next file.
    function end(outcome: Outcome, more: object, ...parts: (HTMLElement | false)[]): void {
      if (signal.aborted) return
      showOnly(root, ...parts)
      // The keys that scroll work at once, unless the focus has already been moved.
      if (root.parentElement === document.activeElement) [text, pages].find((part) => parts.includes(part))?.focus()
      note(outcome, { kind, ...more })
    }

    /** Pages that were drawn before stay. */
    function fail(error: unknown): void {
      if (!signal.aborted) console.warn('[doc]', error)
      const line = error instanceof Error && error.name === 'PasswordException' ? lines.locked : lines.err
      end('blocked', { reason: 'decode' }, pages.hasChildNodes() && pages, line, wayOut)
    }

    // The card comes first, so it simply stays where the shell has no preview: quickLook() then
    // returns without a change.
    async function offer(): Promise<void> {
      end('card', {}, card, cardWhy, wayOut)
      if (inNativeShell()) await quickLook()
    }

    async function fetchAndFill(): Promise<void> {
      showOnly(root, lines.loading)
      const blob = await fetchMediaDoc(url)
      // A string instead of a blob names the failure and its line at once. Only "err" adds the
      // system key.
      if (typeof blob === 'string') return end('blocked', { reason: blob }, lines[blob], blob === 'err' && wayOut)
      // An image is offered only after its fetch, so a missing one has already been told as a
      // failure.
      if (kind === 'image') return offer()
      // Only the start is decoded: up to 262,144 bytes of a text, or the 5 bytes that must spell
      // the PDF mark.
      const beginning = await readText(blob.slice(0, kind === 'text' ? TEXT_MAX_BYTES : PDF_MAGIC.length))
      if (signal.aborted) return

      if (kind === 'text') {
        text.textContent = withoutTerminalMarks(beginning)
        end('text', { chars: beginning.length }, text, saveKey, blob.size > TEXT_MAX_BYTES && lines.truncated)
        // Comes after end() has shown the text, because an element that is not displayed cannot be
        // scrolled.
        text.scrollTo(0, 0)
      } else if (beginning !== PDF_MAGIC) end('card', { why: 'not-pdf-bytes' }, card, lines.notpdf, wayOut)
      else {
        // The pages are in view before they are drawn, so the first can be read while the rest
        // follow under the loading line.
        showOnly(root, pages, lines.loading)
        const state = await drawPages(pages, blob, signal, fail)
        // "damaged" goes the way of an error and keeps the pages that did come, while "cut" is a
        // success with the truncated line.
        if (state === 'damaged') fail('Pages are missing')
        else end('pages', {}, pages, saveKey, state === 'cut' && lines.truncated)
      }
    }

    // Runs from offer() and again from the preview key. The signal is checked after the waits,
    // since the file may have been closed meanwhile.
    async function quickLook(): Promise<void> {
      const shell = await import('@/net/native-media')
      if (!(await shell.quickLookAvailable()) || signal.aborted) return
      showOnly(root, card, lines.loading)
      try {
        await shell.previewWithQuickLook(item, () => !signal.aborted)
        end('quicklook', {}, card, previewKey)
      } catch (error) {
        // "auth" blocks, without the system key. "unsupported" shows the card with that key and no
        // error line; a reason that is not in the list adds the error line.
        const why = messageOf(error)
        if (why === 'auth') end('blocked', { reason: why }, card, lines.auth)
        else end('card', { why }, card, cardWhy, !QL_FALLBACK_TO_SYSTEM.includes(why) && lines.err, wayOut)
      }
    }
  }
}

/** For the developer's console. */
function note(mode: Outcome, more: object = { kind: '' }): void {
  Object.assign(window, { __uvraCosmosDocDebug: { mode, shell: inNativeShell(), ...more } })
}
