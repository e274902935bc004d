import { expect, it } from 'vitest'
import type { ChatAttachment } from '../../../../../shared/conversation'
import { createTestStorage, openTestWindow } from '../../../../storage/testStorage'

createTestStorage()
openTestWindow()
const { taskContext } = await import('./taskContext')

it('shows the beginning of a long table up to the end of a row, and where it goes on', async () => {
  const content = Array.from({ length: 900 }, (_, at) => `第${at + 1}行,12345`).join('\n')
  const file: ChatAttachment = { id: 'f', size: 1, name: '表.csv', type: 'text', content }
  const context = await taskContext({ id: 'c', messages: [] } as never, 3000, [file])
  const [, rows, next] = /^([^]*12345)\n….*从第 (\d+) 行起/m.exec(context.conversationContext!)!
  expect(rows!.split('\n').at(-1)).toBe(`第${Number(next) - 1}行,12345`)
})
