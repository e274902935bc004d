import type { PageRequest } from '../../../../../shared/hostApi/preview'

/**
 * Reports what the page copies or wants to print, because it has neither the user's clipboard nor a printer. The function
 * runs in the page before its own scripts, so it can't use anything else from this file. `binding` is the name of the
 * function that passes a text to the program.
 */
export function reportActions(binding: string): void {
  const world = globalThis as unknown as Record<string, (text: string) => void>
  const pass = world[binding]
  if (!pass) return // a frame from another site
  delete world[binding]
  const report = (request: PageRequest) => pass(JSON.stringify(request))
  const copy = (text: string | undefined) => text && report({ kind: 'copy', text })

  world.print = () => report({ kind: 'print' })
  const clipboard = globalThis.Clipboard?.prototype // missing in pages without https
  if (clipboard) {
    const { writeText, write } = clipboard
    clipboard.writeText = function (text) {
      copy(String(text))
      return writeText.call(this, text)
    }
    clipboard.write = function (items) {
      const item = items.find(({ types }) => types.includes('text/plain'))
      void item?.getType('text/plain').then(async (blob) => copy(await blob.text()))
      return write.call(this, items)
    }
  }
  addEventListener('copy', ({ defaultPrevented, clipboardData }) => {
    if (defaultPrevented) return copy(clipboardData?.getData('text/plain'))
    const field = document.activeElement
    const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
    copy(
      isField
        ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
        : String(getSelection()),
    )
  })
}
