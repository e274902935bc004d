import { splitFences } from './splitFences'

interface AnsweredDocument {
  /** The text of the first heading, without formatting. */
  title: string
  /** The level of that heading, 1 to 6. */
  level: number
  text: string
}

/**
 * Finds the document that a model's answer contains. It starts at the first heading, which is its title; the text above
 * is addressed to the user. A heading in the lower part of a longer text doesn't start a document.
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
