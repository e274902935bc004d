/** Estimates the number of tokens: one for each Chinese character, and one for four other characters. */
export function estimateTokens(text: string): number {
  let wide = 0
  for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) > 0x2e7f) wide++
  return Math.ceil(wide + (text.length - wide) / 4)
}
