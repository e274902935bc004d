import type { HostApi } from '../shared/hostApi/hostApi'

/** Links that leave the program's page, and drops that no drop area takes, would replace it: such links open outside. */
export function stayOnPage(hostApi: HostApi): void {
  document.addEventListener('click', (event) => {
    const link = (event.target as Element | null)?.closest?.('a[href]')
    if (!(link instanceof HTMLAnchorElement) || link.hasAttribute('download') || event.defaultPrevented)
      return
    const href = link.getAttribute('href') ?? ''
    if (href.startsWith('#') || /^(blob|data|javascript):/i.test(href)) return
    event.preventDefault()
    if (link.origin !== location.origin) void hostApi.preview.openExternal(link.href)
  })
  for (const type of ['dragover', 'drop']) {
    window.addEventListener(type, (event) => {
      if (!event.defaultPrevented) event.preventDefault()
    })
  }
}
