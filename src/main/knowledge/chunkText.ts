/** The start and end position of a part of a text. */
export interface Chunk {
  startPos: number
  endPos: number
}

const maxChunkLength = 1000
const overlap = 150
/** The separators at which a text can be split, in order of preference. */
const separators = ['\n\n', '\n', '.', '!', '?', ';', ',', ' ']

/** Splits a text into overlapping chunks that are short enough for one embedding each. */
export function chunkText(text: string): Chunk[] {
  const chunks: Chunk[] = []
  let startPos = 0
  while (startPos < text.length) {
    const endPos = findSplitPoint(text, startPos)
    if (text.slice(startPos, endPos).trim()) chunks.push({ startPos, endPos })
    if (endPos === text.length) break
    const next = wholeCharacterAt(text, endPos - overlap)
    startPos = next > startPos ? next : endPos
  }
  return chunks
}

export const contentOf = (text: string, { startPos, endPos }: Chunk): string =>
  text.slice(startPos, endPos).trim()

function findSplitPoint(text: string, start: number): number {
  if (start + maxChunkLength >= text.length) return text.length
  const window = text.slice(start, start + maxChunkLength)
  for (const separator of separators) {
    const at = window.lastIndexOf(separator)
    if (at > 0) return start + at + separator.length
  }
  return wholeCharacterAt(text, start + maxChunkLength)
}

/** Moves a position that is in the middle of a surrogate pair, such as an emoji, to its beginning. */
function wholeCharacterAt(text: string, position: number): number {
  return /^[\uDC00-\uDFFF]/.test(text.charAt(position)) ? position - 1 : position
}
