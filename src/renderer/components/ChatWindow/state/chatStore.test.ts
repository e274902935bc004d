/*
 * Checks which conversation `openChat` ends up with when the last one is unreadable, and when only
 * remembered choices exist. The host is stubbed before the stores are imported, and the pages of a
 * test share the storage created in `beforeEach`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { Workspace } from '../../../../shared/hostApi/workspace'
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
      // Listing works and only reading fails, so `selectConversation` catches the error and
      // returns false, which makes `openChat` start a new conversation.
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

it('keeps the folder and the mode of a new conversation when the page is reloaded', async () => {
  // The host has no conversations to offer, so a folder or mode that reappears on the second page
  // must have been remembered locally.
  vi.stubGlobal('hostApi', {
    conversations: { list: async () => ({ conversations: [], deleted: [] }), readPart: async () => null },
    deepseek: { newConversation: async () => {} },
  })
  const openPage = async (folder?: Workspace) => {
    openTestWindow()
    const store = await import('./chatStore')
    await store.openChat(folder)
    const { conversationById, changeConversation } =
      await import('../../../stores/conversations/conversationStore')
    const id = store.useChatStore.getState().activeId
    return { ...store, changeConversation, id, conversation: () => conversationById(id) }
  }
  const first = await openPage()
  first.chooseFolder(first.id, { path: '/shop', name: 'shop' })
  // No explicit save follows: the chat store's subscription notices the changed conversation and
  // remembers its choices.
  first.changeConversation(first.id, (conversation) => ({ ...conversation, mode: 'plan' }))
  const second = await openPage()
  expect(second.conversation()).toMatchObject({ workspacePath: '/shop', workspaceName: 'shop', mode: 'plan' })
  // The window's folder is spread over the remembered choices, so `/garden` replaces `/shop` while
  // the mode `plan` remains.
  const inGarden = await openPage({ path: '/garden', name: 'garden' })
  expect(inGarden.conversation()).toMatchObject({ workspacePath: '/garden', mode: 'plan' })
  // Called without a folder or choices, this resets the unused conversation: the path becomes
  // undefined and the mode returns to `craft`.
  second.startNewConversation()
  expect(second.conversation()).toMatchObject({ workspacePath: undefined, mode: 'craft' })
})
