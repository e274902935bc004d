/*
 * Compares the blocks of a growing text with those from parsing the same text at once.
 */
import { parseMarkdownIntoBlocks } from 'streamdown/core'
import { expect, it } from 'vitest'
import { textBlocks } from './textBlocks'

/**
 * The lines `===` and `---` turn the text above them into headings, so blocks that were already
 * returned must change.
 */
const answer = `标题
===

第一段，**很重要**。
还在第一段。

- 一
- 二

  属于二
- 三

1. 甲
2. 乙

\`\`\`ts
const a = 1

// 空行也在代码里
\`\`\`

| 列 | 列 |
|---|---|
| 1 | 2 |

> 引用

结尾
---

最后一句。`

// The end may exceed the answer's length, so the last round has the whole answer for each piece
// length.
it('a growing text is split as it would be at once, whatever the pieces', () => {
  for (const length of [1, 3, 7, 40]) {
    const blocksOf = textBlocks()
    for (let end = length; end < answer.length + length; end += length) {
      const text = answer.slice(0, end)
      expect(blocksOf(text)).toEqual(parseMarkdownIntoBlocks(text))
    }
  }
})

it('another text in the same place is split anew', () => {
  const blocksOf = textBlocks()
  blocksOf(answer)
  expect(blocksOf('甲\n\n乙')).toEqual(parseMarkdownIntoBlocks('甲\n\n乙'))
})
