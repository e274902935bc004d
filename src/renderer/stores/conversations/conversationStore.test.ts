import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'
import type { Conversation } from './conversation'

const DATABASE = 'quorvel_chat_db'
let storage: ReturnType<typeof createTestStorage>
let user: { id: string } | null

beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
  user = { id: 'ann' }
  vi.doMock('../../services/session/authSession', () => ({ getCurrentUser: () => user }))
})

async function openStore() {
  openTestWindow()
  return import('./conversationStore')
}

const conversation = (id: string, ...texts: string[]): Conversation => ({
  id,
  title: id,
  createdAt: 1000,
  mode: 'chat',
  messages: texts.map((content, index) => ({
    id: `u-${index}`,
    role: 'user',
    content,
    timestamp: 1000 + index,
  })),
})

const said = (list: Conversation[]) =>
  Object.fromEntries(
    list.map(({ id, messages }) => [id, messages.map((message) => message.content).join(' ')]),
  )

const inDatabase = (userKey = 'ann') =>
  said((storage.read(DATABASE, 'conversations', `all:${userKey}`) as Conversation[]) ?? [])

/** Lets the next opening of the database fail, as on a full or broken disk. */
async function duringOutage(action: () => Promise<unknown>) {
  storage.failures.open = true
  await action()
  storage.failures.open = false
}

describe('two windows', () => {
  it('keep what the other one added, changed and removed', async () => {
    const main = await openStore()
    await main.saveConversations([
      conversation('a', 'one'),
      conversation('b', 'two'),
      conversation('c', 'three'),
    ])
    const shownInMain = await main.loadConversations()

    const editor = await openStore()
    const shownInEditor = await editor.loadConversations()
    const [a] = shownInEditor.filter(({ id }) => id === 'a')
    await editor.saveConversations([
      conversation('new', 'hello'),
      ...shownInEditor.map((one) => (one === a ? { ...conversation('a', 'one', 'more'), title: 'a' } : one)),
    ])
    await editor.deleteConversation('b')

    await main.saveConversations(
      shownInMain.map((one) => (one.id === 'c' ? conversation('c', 'changed') : one)),
    )
    expect(inDatabase()).toEqual({ a: 'one more', c: 'changed', new: 'hello' })
  })

  it('do not answer each other for ever when a page copies what it loads', async () => {
    const main = await openStore()
    await main.saveConversations([conversation('a', 'one')])
    const told = vi.fn()
    const channel = new BroadcastChannel('quorvel_conversations')
    channel.addEventListener('message', told)
    await main.saveConversations([...structuredClone(await main.loadConversations()), conversation('empty')])
    await new Promise((resolve) => setTimeout(resolve, 20))
    channel.close()
    expect(told).not.toHaveBeenCalled()
  })
})

describe('saving', () => {
  it('removes an emptied conversation, and never stores one without messages', async () => {
    const store = await openStore()
    await store.saveConversations([conversation('a', 'one'), conversation('b', 'two')])
    await store.saveConversations([conversation('new'), conversation('a'), conversation('b', 'two')])
    expect(inDatabase()).toEqual({ b: 'two' })
  })

  it('writes the latest of several queued lists', async () => {
    const store = await openStore()
    store.pendingConversationsSave.set([conversation('a', 'one')])
    store.pendingConversationsSave.set([conversation('a', 'one', 'two')])
    const writing = store.pendingConversationsSave.write()
    store.pendingConversationsSave.set([conversation('a', 'one', 'two', 'three')])
    await writing
    expect(inDatabase()).toEqual({ a: 'one two three' })
  })

  it('does not bring a deleted conversation back', async () => {
    const store = await openStore()
    await store.saveConversations([conversation('a', 'one'), conversation('b', 'two')])
    store.pendingConversationsSave.set([conversation('a', 'one', 'more'), conversation('b', 'two')])
    await store.deleteConversation('a')
    await store.pendingConversationsSave.write()
    expect(inDatabase()).toEqual({ b: 'two' })
  })

  it('keeps what is queued when the page goes away', async () => {
    const store = await openStore()
    await store.saveConversations([conversation('a', 'one')])
    store.pendingConversationsSave.set([conversation('a', 'one', 'last words')])
    window.dispatchEvent(new Event('pagehide'))
    store.pendingConversationsSave.list = null // it never got to write

    expect(said(await (await openStore()).loadConversations())).toEqual({ a: 'one last words' })
  })
})

it('leaves an answer that still comes in as it is when the list is loaded again', async () => {
  const store = await openStore()
  await store.saveConversations([conversation('a', 'one'), conversation('b', 'two')])
  const shown = [
    conversation('new'),
    conversation('a', 'one', 'half an ans'),
    ...(await store.loadConversations()),
  ]
  expect(said(await store.loadConversations(shown.slice(0, 2)))).toEqual({
    new: '',
    a: 'one half an ans',
    b: 'two',
  })
})

it('hands everyone who asks at once the same records', async () => {
  const store = await openStore()
  await store.saveConversations([conversation('a', 'one')])
  const [chat, sideBar] = await Promise.all([store.loadConversations(), store.loadConversations()])
  expect(sideBar[0]).toBe(chat[0])
})

it('leaves conversations with their user when somebody else signs in', async () => {
  const store = await openStore()
  await store.saveConversations([conversation('a', 'one')])
  store.pendingConversationsSave.set([conversation('a', 'one', 'more'), conversation('new', 'hi')])
  user = null
  expect(await store.loadConversations()).toEqual([])
  await store.saveConversations([conversation('a', 'one', 'more', 'late'), conversation('other', 'mine')])
  expect(inDatabase('ann')).toEqual({ a: 'one more late', new: 'hi', other: 'mine' })
  expect(inDatabase('anonymous')).toEqual({})
})

describe('without the database', () => {
  it('changes of an outage are merged once, and the copy is gone', async () => {
    const store = await openStore()
    await store.saveConversations([
      conversation('a', 'one'),
      conversation('b', 'two'),
      conversation('c', 'three'),
    ])
    await duringOutage(async () => {
      const other = await openStore()
      await other.saveConversations([conversation('a', 'one', 'more'), conversation('new', 'hello')])
      await other.deleteConversation('b')
      expect(said(await other.loadConversations())).toEqual({ a: 'one more', new: 'hello' })
    })

    const next = await openStore()
    expect(said(await next.loadConversations())).toEqual({ a: 'one more', new: 'hello', c: 'three' })
    expect(storage.plain.size).toBe(0)
    for (const id of ['a', 'new', 'c']) await next.deleteConversation(id)
    expect(await (await openStore()).loadConversations()).toEqual([])
  })

  it('clearing everything holds afterwards', async () => {
    await (await openStore()).saveConversations([conversation('a', 'one')])
    await duringOutage(async () => (await openStore()).clearAllConversations())
    expect(await (await openStore()).loadConversations()).toEqual([])
  })

  it('a failed read removes nothing', async () => {
    const store = await openStore()
    await store.saveConversations([conversation('a', 'one'), conversation('b', 'two')])
    await duringOutage(async () => (await openStore()).deleteConversation('a'))
    expect(inDatabase()).toEqual({ a: 'one', b: 'two' })
    expect(said(await (await openStore()).loadConversations())).toEqual({ b: 'two' })
  })
})

it.each([
  ['the database', () => storage.put(DATABASE, 'conversations', { all: [conversation('old', 'hi')] })],
  [
    'localStorage',
    () => void storage.plain.set('chat_conversations', JSON.stringify([conversation('old', 'hi')])),
  ],
])('gives the first user the list that a release without users left in %s', async (_, leave) => {
  leave()
  expect(said(await (await openStore()).loadConversations())).toEqual({ old: 'hi' })
  user = { id: 'bob' }
  expect(await (await openStore()).loadConversations()).toEqual([])
})
