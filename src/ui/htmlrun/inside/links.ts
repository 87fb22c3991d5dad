/** Links and forms open a window of their own. These two would only open the app's address, or nothing. */

export function keepLinks(): void {
  addEventListener('click', (click) => {
    const link = click.target instanceof Element && click.target.closest('a[href^="#"]')
    if (!link || click.defaultPrevented) return
    click.preventDefault()
    location.replace(`about:srcdoc${link.getAttribute('href')}`)
  })
  addEventListener('submit', (submit) => {
    const { target, submitter } = submit
    const address =
      submitter?.getAttribute('formaction') ?? (target instanceof Element && target.getAttribute('action'))
    const isDialog = target instanceof Element && target.getAttribute('method')?.toLowerCase() === 'dialog'
    if (!isDialog && !/^\s*[a-z][a-z\d+.-]*:/i.test(address || '')) submit.preventDefault()
  })
}
