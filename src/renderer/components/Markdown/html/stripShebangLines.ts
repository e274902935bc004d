import { splitFences } from '../../../../shared/text/splitFences'

/** Changes a text except its code blocks. */
export const changeOutsideCode = (text: string, change: (prose: string) => string): string =>
  splitFences(text)
    .map((part) => (part.kind === 'code' ? part.text : change(part.text)))
    .join('')

/** Removes shebang lines outside of code blocks, because they have no meaning for the reader. */
export function stripShebangLines(text: string): string {
  if (!text.includes('#!')) return text
  return changeOutsideCode(text, (prose) =>
    prose.replace(/^[ \t]*#!.*/gm, '').replace(/\n{3,}/g, '\n\n'),
  ).replace(/^\n+/, '')
}
