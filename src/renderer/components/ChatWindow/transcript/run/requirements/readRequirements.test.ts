/*
 * Checks the ways in which requirements are recognised, as numbered lines under a heading and as
 * JSON, and which similar texts must be rejected. The last test covers how extra JSON fields
 * become tags.
 */
import { expect, it } from 'vitest'
import { readRequirements } from './readRequirements'

it('reads requirements from a heading with numbered lines', () => {
  const text = '先说一句。\n## 📋 需求 1/3：登录页\n\n  1. [high] 表单校验\n2、记住用户\n'
  expect(readRequirements(text)).toEqual({
    ...{ title: '需求 1/3：登录页', description: '先说一句。' },
    items: [{ text: '表单校验', priority: 'high' }, { text: '记住用户' }],
  })
})

/**
 * The brackets in the description check that the end of the JSON isn't found inside a string.
 */
const one = { title: '登录', description: '用户能登录 ] }' }
const json = (value: unknown) => `想好了：\n\`\`\`json\n${JSON.stringify(value, null, 1)}\n\`\`\`\n`

it.each([
  ['a bare list', JSON.stringify([one]), ['登录']],
  ['a list in an object', json({ requirements: [one, { ...one, title: '退出' }] }), ['登录', '退出']],
  ['one that is still being written', JSON.stringify([one]).slice(0, -1), undefined],
  ['one that only shows the form', json([{ ...one, title: '需求 1' }]), undefined],
  ['tool calls', json([{ ...one, tool: 'file-write' }]), undefined],
  ['any other text', '需求列表在 title 里', undefined],
])('reads requirements in JSON: %s', (_, text, titles) => {
  // Undefined is expected where the whole text is rejected, not an empty list.
  expect(readRequirements(text)?.items.map((item) => item.text)).toEqual(titles)
})

it('shows additional fields of a requirement as short tags', () => {
  const [item] = readRequirements(
    json([{ ...one, clarity: 'vague', dependsOn: ['req-1'], extra: 'x'.repeat(300), priority: '高' }]),
  )!.items
  expect(item).toMatchObject({ priority: 'high', tags: [{ text: '需澄清' }, { text: '依赖 req-1' }, {}] })
  // The tag is cut to 200 characters, so 193 of the 300 x remain after "extra: ".
  expect(item!.tags![2]!.text).toMatch(/^extra: x+…$/)
})
