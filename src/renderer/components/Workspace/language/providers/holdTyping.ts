const LONGEST_MS = 5000

/**
 * The box for a new name comes only after the language server has answered. What is typed until then is meant for it:
 * in the text it would spoil the code, and end the renaming. Answers what gives the keys back if no box comes.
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
    // Once the old name is marked in it.
    if (typed) queueMicrotask(() => document.execCommand('insertText', false, typed))
  }
  const timer = setTimeout(() => giveBack(), LONGEST_MS)
  const giveBack = () => {
    clearTimeout(timer)
    window.removeEventListener('keydown', hold, { capture: true })
    window.removeEventListener('focusin', hand)
    window.removeEventListener('pointerdown', giveBack)
  }
  window.addEventListener('keydown', hold, { capture: true })
  window.addEventListener('focusin', hand)
  window.addEventListener('pointerdown', giveBack) // the user goes on elsewhere
  return giveBack
}
