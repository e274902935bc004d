/*
 * Repeats one opening mark 3000 times and checks that the nested blocks and the rendered text both
 * cope with it.
 */
import { expect, it } from 'vitest'
import { renderMarkdown } from '../html/renderMarkdown'
import { GrowingText } from './GrowingText'
import { nestBlocks } from './nestHtml'

/**
 * Counts objects and arrays alike, and an empty one still counts: `[[{}]]` gives 3, a string or
 * null gives 0.
 */
const depthOf = (value: unknown): number =>
  typeof value === 'object' && value !== null ? 1 + Math.max(0, ...Object.values(value).map(depthOf)) : 0

it.each(['> ', '- ', '1. ', '<b>', '*a ', '**a ', '_a ', '[a ', '~~a ', '![a', '> - ', '<div>\n\n'])(
  'a text that repeats %j thousands of times has a limited depth',
  (piece) => {
    const text = `${piece.repeat(3000)}end`
    const blocks = nestBlocks(new GrowingText().blocksOf(text, true))
    // Without this lower bound, blocks that had lost the text would pass the depth check too.
    expect(JSON.stringify(blocks).length).toBeGreaterThan(1000)
    expect(depthOf(blocks)).toBeLessThan(400)
    expect(renderMarkdown(text)).toContain('end')
  },
)
