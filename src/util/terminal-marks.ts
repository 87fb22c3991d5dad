/** In what a program printed: its marks for colours and links, which only a terminal understands. */
const MARKS = /[^\P{Cc}\s](?:\[[\d;:?]*[a-z]|\]8;[^\p{Cc}]*\p{Cc}\\?)/giu

export function withoutTerminalMarks(text: string): string {
  return text.includes('\u001b') ? text.replace(MARKS, '') : text
}
