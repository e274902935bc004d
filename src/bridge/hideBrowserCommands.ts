/** Keys for editing, finding, reloading, closing and the developer tools; on a Mac also for hiding the program. */
const keptKeys = { mac: /^Key[ACFGHIMQRVWXZ]$/, other: /^Key[ACFGIQRVWXYZ]$/ }

/**
 * Disables keys and context menus that would open the browser's own tabs, bookmarks and pages. Shift+F5 is disabled
 * because it stops the debugger: pressed after the debugged program has ended, it would reload the page.
 */
export function hideBrowserCommands(isMac: boolean): void {
  window.addEventListener('keydown', (event) => {
    const isCommand = (isMac ? event.metaKey : event.ctrlKey) && !event.altKey
    const isBrowserKey =
      isCommand && /^(Key|Digit)/.test(event.code) && !keptKeys[isMac ? 'mac' : 'other'].test(event.code)
    const isClearData = isCommand && event.shiftKey && ['Delete', 'Backspace'].includes(event.key)
    if (isBrowserKey || isClearData || /^F[157]$/.test(event.key)) event.preventDefault()
  })
  window.addEventListener('contextmenu', (event) => {
    const target = event.target as Element
    const isUseful =
      target.closest('input, textarea, [contenteditable], a[href], img') ?? getSelection()?.type === 'Range'
    if (!isUseful) event.preventDefault()
  })
}
