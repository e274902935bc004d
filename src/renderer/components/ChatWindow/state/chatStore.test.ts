import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  openTestWindow()
})

it('starts a new conversation if the last one can’t be read', async () => {
  const summary = { id: 'broken', title: '旧对话', messageCount: 1, lastActivityAt: 1, changedAt: 1 }
  vi.stubGlobal('hostApi', {
    conversations: {
      list: async () => ({ conversations: [summary], deleted: [] }),
      readPart: async () => {
        throw new Error('磁盘没有响应')
      },
    },
    deepseek: { newConversation: async () => {} },
  })
  const { openChat, useChatStore } = await import('./chatStore')
  await openChat()
  expect(useChatStore.getState().activeId).toMatch(/^conv-/)
})
