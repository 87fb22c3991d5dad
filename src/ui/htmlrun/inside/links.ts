/** Links and forms open a window of their own. These would only open the app's address, or nothing. */

export function keepLinks(): void {
  const SCRIPT = /^\s*javascript:/i
  const linkOf = (click: Event) =>
    click.composedPath().find((el): el is Element => el instanceof Element && el.matches('a[href]'))
  /** Engines run none from an address in a sandbox. */
  const run = (address: string) => {
    const script = document.createElement('script')
    script.textContent = address.replace(SCRIPT, '')
    document.documentElement.append(script)
    script.remove()
  }

  // On its way down: many a page lets no click come up again.
  addEventListener(
    'click',
    (click) => {
      const link = linkOf(click)
      if (/^(?:#|\s*javascript:)/i.test(link?.getAttribute('href') ?? '')) link?.setAttribute('target', '_self')
    },
    true,
  )
  addEventListener('click', (click) => {
    const address = linkOf(click)?.getAttribute('href') ?? ''
    const isScript = SCRIPT.test(address)
    if (click.defaultPrevented || !(isScript || address.startsWith('#'))) return
    click.preventDefault()
    if (isScript) run(address)
    else location.replace(`about:srcdoc${address}`)
  })
  addEventListener('submit', (submit) => {
    const { target: form, submitter, defaultPrevented } = submit
    if (defaultPrevented || !(form instanceof Element)) return
    const address = submitter?.getAttribute('formaction') ?? form.getAttribute('action') ?? ''
    const isScript = SCRIPT.test(address)
    if (isScript) run(address)
    const isDialog = form.getAttribute('method')?.toLowerCase() === 'dialog'
    if (isScript || !(isDialog || /^\s*[a-z][a-z\d+.-]*:/i.test(address))) submit.preventDefault()
  })
}
