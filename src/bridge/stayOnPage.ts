/** Opens links to other sites outside, and ignores files dropped outside of drop areas: both would replace the page. */
export function stayOnPage(openOutside: (address: string) => void): void {
  const onClick = (event: MouseEvent) => {
    if (event.button === 2) return // the right button opens the context menu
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
