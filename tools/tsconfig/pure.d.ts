/** All that a pure module may use beyond the language itself. */

declare function setTimeout(run: () => void, ms?: number): number
declare function clearTimeout(timer: number | undefined): void
declare function setInterval(run: () => void, ms?: number): number
declare function clearInterval(timer: number | undefined): void
declare function atob(base64: string): string
declare const console: Record<'warn' | 'error' | 'debug', (...details: unknown[]) => void>
declare class TextDecoder {
  decode(bytes: Uint8Array): string
}
declare class TextEncoder {
  encode(text: string): Uint8Array
}
declare class URL {
  constructor(address: string, base?: string)
  href: string
}
