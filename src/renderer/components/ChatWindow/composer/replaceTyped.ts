/** Replaces the composer's text as if the user had typed it, so that the browser can undo it. */
export function replaceTyped(text: string): void {
  const field = document.querySelector<HTMLTextAreaElement>('.composer textarea')
  field?.focus()
  field?.select()
  document.execCommand('insertText', false, text)
}
