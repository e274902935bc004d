const MAX_MS = 5000

/**
 * Collects what the user types until the box for the new name opens, which needs an answer from the language
 * server. Typed into the text, the keys would damage the code and cancel the renaming. Returns a function
 * that stops this if no box opens.
 */
export function collectTyping(): () => void {
  let typed = ''
  const collectKey = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey || event.altKey || event.isComposing) return
    if (event.key.length === 1) typed += event.key
    else if (event.key === 'Backspace') typed = typed.slice(0, -1)
    else if (event.key !== 'Enter') return
    event.preventDefault()
    event.stopPropagation()
  }
  const insertInto = ({ target }: FocusEvent) => {
    if (!(target as Element).matches('.rename-input')) return
    stop()
    // Insert the keys after the old name has been selected.
    if (typed) queueMicrotask(() => document.execCommand('insertText', false, typed))
  }
  const timer = setTimeout(() => stop(), MAX_MS)
  const stop = () => {
    clearTimeout(timer)
    window.removeEventListener('keydown', collectKey, { capture: true })
    window.removeEventListener('focusin', insertInto)
    window.removeEventListener('pointerdown', stop)
  }
  window.addEventListener('keydown', collectKey, { capture: true })
  window.addEventListener('focusin', insertInto)
  window.addEventListener('pointerdown', stop) // the user has clicked somewhere else
  return stop
}
