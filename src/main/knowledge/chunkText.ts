/** A piece of a text, by its bounds. */
export interface Chunk {
  startPos: number
  endPos: number
}

const longestChunk = 1000
const overlap = 150
/** Where a piece may end: the first of these that the text offers. */
const separators = ['\n\n', '\n', '.', '!', '?', ';', ',', ' ']

/** Overlapping pieces of a text, each short enough to have one meaning. */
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
  if (start + longestChunk >= text.length) return text.length
  const window = text.slice(start, start + longestChunk)
  for (const separator of separators) {
    const at = window.lastIndexOf(separator)
    if (at > 0) return start + at + separator.length
  }
  return wholeCharacterAt(text, start + longestChunk)
}

/** Emoji and rare characters take two places, and half of one is no text. */
function wholeCharacterAt(text: string, position: number): number {
  return /^[\uDC00-\uDFFF]/.test(text.charAt(position)) ? position - 1 : position
}
