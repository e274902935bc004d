import { parseJson } from '../record'

const endOfString = /\s*(?:[,:}\]]|$)/y

/** JSON, also when words in its texts stand in quotes that should have been escaped. Undefined when it can't be read. */
export function parseJsonLenient(text: string): unknown {
  return parseJson(text) ?? parseJson(withInnerQuotesEscaped(text))
}

/** A quote ends a text only where JSON can go on behind it. */
function withInnerQuotesEscaped(text: string): string {
  let isInString = false
  return text.replace(/\\[^]|"/g, (mark, at: number) => {
    if (mark !== '"') return mark
    endOfString.lastIndex = at + 1
    if (isInString && !endOfString.test(text)) return '\\"'
    isInString = !isInString
    return mark
  })
}
