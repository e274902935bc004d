import { splitFences } from '../../../shared/text/splitFences'

/**
 * Separates thinking that ends with `</think>` on a line of its own, but has no beginning: some servers put the opening
 * tag into the prompt, so that it is missing in the answer. In code, the tag is only quoted.
 */
export function splitUnopenedThinking(answer: string): { thinking: string; text: string } {
  const whole = { thinking: '', text: answer }
  if (!answer.includes('</think>')) return whole
  let start = 0
  for (const { kind, text } of splitFences(answer)) {
    const end = kind === 'text' ? /^[^\S\n]*<\/think>[^\S\n]*(?:\r?\n|$)/m.exec(text) : undefined
    if (end) {
      const thinking = answer.slice(0, start + end.index)
      const after = answer.slice(start + end.index + end[0].length)
      return thinking.includes('<think>') ? whole : { thinking, text: after.trimStart() }
    }
    start += text.length
  }
  return whole
}
