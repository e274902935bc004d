/**
 * Draws the open list of a select into the page. Otherwise it would be a separate window, which is missing in the
 * page's picture. The function runs in the page, so it can't use anything else from this file.
 */
export function drawPickers(): void {
  const mark = 'data-picker-in-page'
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(`
    select[${mark}], select[${mark}]::picker(select) { appearance: base-select; }
    select[${mark}] {
      box-sizing: border-box;
      width: var(--width);
      height: var(--height);
      min-height: 0;
      padding-block: 0;
      font: var(--font);
    }
  `)
  let open: HTMLSelectElement | null = null
  const leave = () => {
    if (open?.matches(':open')) return
    open?.removeAttribute(mark)
    open = null
  }
  const listen = (name: string, act: (event: Event) => void) => addEventListener(name, act, true)
  listen('mousedown', ({ target }) => {
    const select = target instanceof Element ? target.closest('select') : null
    if (!select || select === open || select.multiple || select.size > 1) return
    leave()
    if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet)
    const { width, height } = select.getBoundingClientRect()
    const looks = { width: `${width}px`, height: `${height}px`, font: getComputedStyle(select).font }
    for (const [name, value] of Object.entries(looks)) select.style.setProperty(`--${name}`, value)
    select.setAttribute(mark, '')
    open = select
  })
  for (const name of ['click', 'change', 'keyup', 'focusout']) listen(name, () => setTimeout(leave))
}
