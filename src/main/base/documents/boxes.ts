/** How boxes that can be ticked are shown in the text of a document. */
export const emptyBox = '☐'
export const tickedBox = '☑'

/** The codes of boxes in symbol fonts: the usual ones first, then others that are also read. */
const symbolBoxes: Record<string, { empty: number[]; ticked: number[] }> = {
  wingdings: { empty: [0xa8, 0x6f, 0x71, 0x72], ticked: [0xfe, 0xfd, 0x78] },
  'wingdings 2': { empty: [0xa3, 0x2a], ticked: [0x52, 0x51, 0x53, 0x54] },
}

/** Returns the box that a character of a symbol font shows, if any. Symbols are stored as 0xF000 and their code. */
export function boxOfSymbol(font: string, code: number): string | undefined {
  const { empty = [], ticked = [] } = symbolBoxes[font.toLowerCase()] ?? {}
  if (empty.includes(code & 0xff)) return emptyBox
  return ticked.includes(code & 0xff) ? tickedBox : undefined
}

/** Returns the code of a symbol font for a box. */
export function symbolOfBox(font: string, isTicked: boolean): number {
  const { empty, ticked } = symbolBoxes[font.toLowerCase()]!
  return 0xf000 + (isTicked ? ticked : empty)[0]!
}

/** Returns the symbol font in a run's formatting. */
export const symbolFontIn = (formatting: string): string =>
  /\bw:ascii="(Wingdings(?: 2)?)"/i.exec(formatting)?.[1] ?? ''
