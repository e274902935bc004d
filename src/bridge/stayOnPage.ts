/** Links that leave the program's page, and drops that no drop area takes, would replace it: such links open outside. */
export function stayOnPage(openOutside: (address: string) => void): void {
  const onClick = (event: MouseEvent) => {
    if (event.button === 2) return // it opens the context menu
    const link = (event.target as Element | null)?.closest?.('a[href]')
    if (!(link instanceof HTMLAnchorElement) || link.hasAttribute('download') || event.defaultPrevented)
      return
    const href = link.getAttribute('href') ?? ''
    const staysHere = href.startsWith('#') || /^(blob|data|javascript):/i.test(href)
    if (staysHere && event.button === 0) return
    event.preventDefault()
    if (!staysHere && link.origin !== location.origin) openOutside(link.href)
  }
  document.addEventListener('click', onClick)
  document.addEventListener('auxclick', onClick) // the middle button would open a window
  for (const type of ['dragover', 'drop']) {
    window.addEventListener(type, (event) => {
      if (!event.defaultPrevented) event.preventDefault()
    })
  }
}
