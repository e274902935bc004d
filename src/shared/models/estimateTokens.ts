/** The kinds of characters other than Chinese ones, and how many of a kind in a row make one token. */
const kinds: [pattern: RegExp, length: number][] = [
  [/[ \t\r]/, 0], // a space belongs to the word after it, but not to a number
  [/[a-z]/, 8],
  [/[A-Z]/, 3],
  [/\d/, 2],
  [/[^]/, 2],
]
const [space, smallLetter, capitalLetter, digit, other] = [0, 1, 2, 3, 4]
const kindOf = Uint8Array.from({ length: 128 }, (_, code) =>
  kinds.findIndex(([pattern]) => pattern.test(String.fromCharCode(code))),
)
const lengthOf = Uint8Array.from(kinds, ([, length]) => length)

/**
 * Estimates the number of tokens: one for each Chinese character, and one for a few others, depending on their kind.
 * Numbers and code have about twice as many as plain text of the same length.
 */
export function estimateTokens(text: string): number {
  let tokens = 0
  let kind = other
  let run = 0
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code > 0x2e7f) {
      tokens++
      run = 0
      continue
    }
    const next = code < 128 ? kindOf[code]! : other
    run = next === kind || (kind === capitalLetter && next === smallLetter) ? run + 1 : 1
    if (next === digit && kind === space) tokens++
    kind = next
    const length = lengthOf[kind]!
    if (run % length === 1) tokens++
  }
  return tokens
}
