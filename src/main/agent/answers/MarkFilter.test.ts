/*
 * Cuts marked answers into pieces of several sizes and expects `MarkFilter` to give the same text
 * for each size.
 */
import { expect, it } from 'vitest'
import { MarkFilter } from './MarkFilter'

function shown(text: string, length: number): string {
  const filter = new MarkFilter()
  // `[^]` also matches line breaks, which a dot would drop from the pieces.
  const pieces = text.match(new RegExp(`[^]{1,${length}}`, 'g')) ?? []
  return pieces.map((piece) => filter.add(piece)).join('') + filter.end()
}

it.each([
  ['【步骤完成】12\n再写样式。', '再写样式。'],
  ['写好了。【步骤完成】 1', '写好了。'],
  ['【评估】YES\n页面写好了。', '页面写好了。'],
  ['【评估】: NO\n【理由】样式还差\n【剩余】颜色', '样式还差\n颜色'],
  ['【重要】先备份。【评估】一节写得好。', '【重要】先备份。【评估】一节写得好。'],
  ['结尾是【', '结尾是【'],
])('%j is shown as %j, wherever it is cut', (text, expected) => {
  for (const length of [1, 2, 3, 5, 100]) expect(shown(text, length)).toBe(expected)
})
