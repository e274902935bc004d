/*
 * Checks that the files of an unsent message survive a restart and stay with the user who added
 * them. The map of records plays the database and is shared by the pages of a test, while
 * `openPage` plays the restart. What a later page lists therefore has to come from the stored
 * records.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { ChatAttachment } from '../../../../shared/conversation'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

let records: Map<string, { id: string; files: ChatAttachment[] }>
/**
 * The mocked `getCurrentUser` reads this at each call, so a test switches users by assigning it.
 */
let userId: string

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  records = new Map()
  userId = 'ann'
  // `doMock` isn't hoisted and affects only later imports, which is why `openPage` imports the
  // stores dynamically.
  vi.doMock('../../../services/session/authSession', () => ({ getCurrentUser: () => ({ id: userId }) }))
  vi.stubGlobal('hostApi', {
    conversations: { change: async () => 'stored' },
    database: {
      create: async (_: string, record: never) => void records.set(record['id'], record),
      findById: async (_: string, id: string) => records.get(id) ?? null,
      delete: async (_: string, id: string) => records.delete(id),
    },
  })
})

/** Opens the page with a new conversation, as after a restart. */
async function openPage() {
  openTestWindow()
  const { beginConversation, changeConversation } =
    await import('../../../stores/conversations/conversationStore')
  const { attachmentsOf, changeAttachments, loadAttachments } = await import('./attachments')
  // A new id for each page means that old files can't be found by conversation. They return only
  // through the key that `loadAttachments` uses for an unused conversation.
  const id = `conv-${crypto.randomUUID()}`
  beginConversation({ id, title: '新对话', mode: 'craft', createdAt: 1, messages: [] })
  await loadAttachments(id)
  return {
    names: () => attachmentsOf(id).map(({ name }) => name),
    attach: (name: string) =>
      changeAttachments(id, (files) => [...files, { id: name, name, type: 'text', size: 1, content: name }]),
    send() {
      const message = { id: 'u-1', role: 'user' as const, content: '看看', timestamp: 1 }
      changeConversation(id, (conversation) => ({ ...conversation, messages: [message] }))
      changeAttachments(id, () => [])
    },
  }
}

it('keeps the attachments of an unsent message for its user', async () => {
  const first = await openPage()
  first.attach('报价.csv')
  first.attach('合同.pdf')
  // `changeAttachments` doesn't wait for storage, so the next page must not open before both files
  // have arrived.
  await vi.waitFor(() => expect([...records.values()][0]?.files).toHaveLength(2))

  userId = 'bob'
  expect((await openPage()).names()).toEqual([])
  userId = 'ann'
  const second = await openPage()
  expect(second.names()).toEqual(['报价.csv', '合同.pdf'])
  second.send()
  // An emptied draft is expected to lose its record, not to keep one with an empty list.
  await vi.waitFor(() => expect(records.size).toBe(0))
  expect((await openPage()).names()).toEqual([])
})
