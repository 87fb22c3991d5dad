/** A text that is too long for a message, as a file that arrives whole. */

const NAME_MAX_CHARS = 40

/** Those made here. Whoever has picked a file still has it, but words may be nowhere else. */
export const textFiles = new WeakSet<File>()

/** It goes by its first words. */
export function textFile(text: string): File {
  const [firstLine = ''] = text.trim().split('\n')
  const words = firstLine.replace(/[\\/:*?"<>|\s\p{C}]+/gu, ' ').replace(/^[\s.]+/, '')
  const name = Array.from(words)
    .slice(0, NAME_MAX_CHARS)
    .join('')
    .replace(/[\s.]+$/, '')
  const file = new File([text], `${name || 'text'}.txt`, { type: 'text/plain' })
  textFiles.add(file)
  return file
}
