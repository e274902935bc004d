/*
 * Checks where a document starts in an answer and how its title is read.
 */
import { expect, it } from 'vitest'
import { documentIn } from './documentIn'

const text = '# 放假通知\n\n各部门：\n\n十月一日起放假七天。'

// In the last row the heading comes after 162 characters and only 9 remain from there, so it
// doesn't start a document.
it.each([
  ['a document', text, text],
  ['words before it', `好的，以下是通知：\n\n${text}`, text],
  ['a block of Markdown', `好的：\n\`\`\`markdown\n${text}\n\`\`\`\n请过目。`, text],
  ['no heading', '好的。', undefined],
  ['a comment in code', '运行：\n```sh\n# 放假\nls\n```\n然后等待。', undefined],
  ['a heading below the answer', `${'一段很长的说明。'.repeat(20)}\n\n## 小结\n\n好。`, undefined],
])('finds the document in %s', (_, answer, found) => {
  expect(documentIn(answer)?.text).toBe(found)
})

it('uses the first heading as the title', () => {
  expect(documentIn('## **一季度** `API` [报告](https://example.com) ##\n正文')).toMatchObject({
    title: '一季度 API 报告',
    level: 2,
  })
})
