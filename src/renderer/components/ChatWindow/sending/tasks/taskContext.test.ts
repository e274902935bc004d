/*
 * Checks the context that taskContext builds for a new task, from a call with attachments through
 * to the returned fields. One case covers where a long table is cut, the other which files of
 * earlier messages are handed over again. The second stores its conversation first, since the
 * earlier messages are read back from the store.
 */
import { expect, it } from 'vitest'
import type { ChatAttachment, ChatMessage } from '../../../../../shared/conversation'
import { createTestStorage, openTestWindow } from '../../../../storage/testStorage'

createTestStorage()
openTestWindow()
/**
 * Imported dynamically because static imports would be evaluated before the two setup calls above.
 */
const { taskContext } = await import('./taskContext')
const { beginConversation, conversationById } =
  await import('../../../../stores/conversations/conversationStore')

it('shows the beginning of a long table up to the end of a row, and where it goes on', async () => {
  // With a length of 3000, the room is 1000, so the minimum of 2000 characters applies. That cut
  // falls inside row 176, so the text ends after row 175 and the notice names 176.
  const content = Array.from({ length: 900 }, (_, at) => `第${at + 1}行,12345`).join('\n')
  const file: ChatAttachment = { id: 'f', size: 1, name: '表.csv', type: 'text', content }
  const context = await taskContext({ id: 'c', messages: [] } as never, 3000, [file])
  const [, rows, next] = /^([^]*12345)\n….*从第 (\d+) 行起/m.exec(context.conversationContext!)!
  expect(rows!.split('\n').at(-1)).toBe(`第${Number(next) - 1}行,12345`)
})

it('gives the agent the files of earlier questions once', async () => {
  const files: ChatAttachment[] = [
    { id: 't', size: 1, name: '销售.xlsx', type: 'text', base64: 'data:;base64,UEsA' },
    { id: 'i', size: 1, name: '截图.png', type: 'image', content: 'data:image/png;base64,AA==' },
  ]
  const question: ChatMessage = { id: 'u', role: 'user', content: '哪个门店最好？', timestamp: 1, files }
  const answer: ChatMessage = { id: 'a', role: 'assistant', content: '徐汇店', timestamp: 2 }
  const contextAfter = (id: string, messages: ChatMessage[]) => {
    beginConversation({ id, title: '', mode: 'craft', createdAt: 1, messages })
    return taskContext(conversationById(id)!, 3000)
  }
  expect(await contextAfter('asked', [question, answer])).toMatchObject({
    attachedFiles: [{ name: '销售.xlsx', base64: 'data:;base64,UEsA' }],
    visionAttachments: [{ name: '截图.png' }],
  })
  // An answer that belongs to a task moves the starting point past the question, so none of its
  // files are collected. Without images, visionAttachments is left out, not empty.
  const done = { taskId: 't-1', status: 'completed', goal: '', steps: [] as [] }
  const later = await contextAfter('done', [question, { ...answer, agentPhaseData: done }])
  expect([later.attachedFiles, later.visionAttachments]).toEqual([[], undefined])
})
