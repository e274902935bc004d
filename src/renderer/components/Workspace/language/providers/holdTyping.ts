const MAX_MS = 5000

/**
 * Collects what the user types until the box for the new name opens, which needs an answer from the language
 * server. Typed into the text, the keys would damage the code and cancel the renaming. Returns a function
 * that stops this if no box opens.
 */
export function holdTyping(): () => void {
  let typed = ''
  const hold = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey || event.altKey || event.isComposing) return
    if (event.key.length === 1) typed += event.key
    else if (event.key === 'Backspace') typed = typed.slice(0, -1)
    else if (event.key !== 'Enter') return
    event.preventDefault()
    event.stopPropagation()
  }
  const hand = ({ target }: FocusEvent) => {
    if (!(target as Element).matches('.rename-input')) return
    giveBack()
    // Insert the keys after the old name has been selected.
    if (typed) queueMicrotask(() => document.execCommand('insertText', false, typed))
  }
  const timer = setTimeout(() => giveBack(), MAX_MS)
  const giveBack = () => {
    clearTimeout(timer)
    window.removeEventListener('keydown', hold, { capture: true })
    window.removeEventListener('focusin', hand)
    window.removeEventListener('pointerdown', giveBack)
  }
  window.addEventListener('keydown', hold, { capture: true })
  window.addEventListener('focusin', hand)
  window.addEventListener('pointerdown', giveBack) // the user has clicked somewhere else
  return giveBack
}
