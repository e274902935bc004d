/*
 * Checks which fields of a tool's answer are shown, in what order and under which labels.
 */
import { expect, it } from 'vitest'
import { detailsOf } from './toolTexts'

it('describes the details of a step with Chinese labels, and leaves out uninformative fields', () => {
  // `error` is dropped for being empty, `truncated` for being false, and two others for their
  // names.
  const answer = {
    success: true,
    total: 2,
    truncated: false,
    entries: ['a.ts', 'b.ts'],
    error: '',
    _backupId: 'x',
    counts: { errors: 1, warnings: 0 },
  }
  expect(detailsOf(answer).map(({ label, text }) => [label, text])).toEqual([
    ['数量', '2'],
    ['文件', 'a.ts\nb.ts'],
    ['数量', '错误 1，警告 0'],
  ])
})
