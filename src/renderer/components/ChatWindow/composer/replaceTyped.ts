/** Writes in the composer as the user would, so that undoing brings back what was typed there. */
export function replaceTyped(text: string): void {
  const field = document.querySelector<HTMLTextAreaElement>('.composer textarea')
  field?.focus()
  field?.select()
  document.execCommand('insertText', false, text)
}
