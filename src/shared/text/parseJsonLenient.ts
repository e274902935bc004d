import { parseJson } from '../record'

const endOfString = /\s*(?:[,:}\]]|$)/y

/** Parses JSON, even if quotes inside its strings weren't escaped. Returns undefined when that fails, too. */
export function parseJsonLenient(text: string): unknown {
  return parseJson(text) ?? parseJson(withInnerQuotesEscaped(text))
}

/** Escapes each quote inside a string that isn't followed by a character that can come after a string. */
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
