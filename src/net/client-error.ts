/** How modules reach the crash reporter of the page's head. No message text, token or address belongs in `extra`. */

export function reportClientError(kind: string, extra?: CrashDetails): void {
  window.ewCrashReport?.(kind, extra)
}
