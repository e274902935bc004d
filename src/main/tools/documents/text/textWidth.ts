/**
 * Estimates the width of a text in Chinese characters.
 * @param latin the width of a Latin letter relative to a Chinese character
 */
export function textWidth(text: string, latin = 0.55): number {
  let width = 0
  for (const character of text) {
    const isCapital = character >= 'A' && character <= 'Z'
    width += character > '\u2000' ? 1 : isCapital ? 1.25 * latin : latin
  }
  return width
}
