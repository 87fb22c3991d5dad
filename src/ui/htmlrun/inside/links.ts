/** Links and forms open a window of their own. These would only open the app's address, or nothing. */

export function keepLinks(): void {
  const WITHIN = /^\s*(?:#|javascript:)/i
  const addressOf = ({ target }: Event) => {
    const link = target instanceof Element ? target.closest('a[href]') : null
    return { link, address: link?.getAttribute('href') ?? '' }
  }
  // On its way down: many a page lets no click come up again.
  addEventListener(
    'click',
    (click) => {
      const { link, address } = addressOf(click)
      if (WITHIN.test(address)) link?.setAttribute('target', '_self')
    },
    true,
  )
  addEventListener('click', (click) => {
    const { address } = addressOf(click)
    if (click.defaultPrevented || !WITHIN.test(address)) return
    click.preventDefault()
    const [, part, script] = /^\s*(#.*)|:(.*)/s.exec(address) ?? []
    if (part) return location.replace(`about:srcdoc${part}`)
    // Not every engine runs one from an address in a sandbox.
    document.head.append(Object.assign(document.createElement('script'), { text: script }))
  })
  addEventListener('submit', (submit) => {
    const { target: form, submitter } = submit
    if (!(form instanceof Element)) return
    const rule = (name: string) => submitter?.getAttribute(`form${name}`) ?? form.getAttribute(name) ?? ''
    if (!/^dialog$/i.test(rule('method')) && !/^\s*(?:https?|mailto):/i.test(rule('action'))) submit.preventDefault()
  })
}
