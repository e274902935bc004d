import { splitFences } from './splitFences'

export interface AnsweredDocument {
  /** The text of its first heading, without marks. */
  title: string
  /** Of that heading, 1 to 6. */
  level: number
  text: string
}

/**
 * The document that an answer holds: from the first heading on, which also names it. What stands above is said to the user.
 * A heading below most of the text is no beginning.
 */
export function documentIn(answer: string): AnsweredDocument | undefined {
  let start = 0
  for (const part of splitFences(answer)) {
    if (part.kind === 'code' && /^(?:markdown|md)$/i.test(part.language)) return documentIn(part.code)
    const found = part.kind === 'text' && /^ {0,3}(#{1,6})[ \t]+(.*\S)/m.exec(part.text)
    if (found) {
      const [, hashes = '', heading = ''] = found
      start += found.index
      const text = answer.slice(start)
      return start < text.length ? { title: plainTitle(heading), level: hashes.length, text } : undefined
    }
    start += part.text.length
  }
  return undefined
}

const plainTitle = (heading: string) =>
  heading
    .replace(/\s+#+\s*$/, '')
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\*\*|[*`]/g, '')
    .trim()
