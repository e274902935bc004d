import { splitFences } from '../../../../shared/text/splitFences'

/** Changes a text but for its code. */
export const outsideCode = (text: string, change: (prose: string) => string): string =>
  splitFences(text)
    .map((part) => (part.kind === 'code' ? part.text : change(part.text)))
    .join('')

/** A line that names a script's interpreter tells a reader nothing, unless it stands in code. */
export function stripShebangLines(text: string): string {
  if (!text.includes('#!')) return text
  return outsideCode(text, (prose) => prose.replace(/^[ \t]*#!.*/gm, '').replace(/\n{3,}/g, '\n\n')).replace(
    /^\n+/,
    '',
  )
}
