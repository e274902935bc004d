/*
 * Tests the conversation store with real record files in a temporary folder and a simulated
 * browser storage. A window is a store that was imported and loaded by `openWindow`; several
 * windows share the folder, and those of one browser also share its storage. Tests change
 * conversations through a window and then compare three places: what the window shows, what the
 * folder holds and what the browser's list holds. Writing goes on in the background, so most of
 * these checks are repeated until they hold. `beforeEach` must set up the folder, the storage and
 * the mocks before a window is opened.
 */
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ConversationRecords } from '../../../main/storage/conversations/ConversationRecords'
import { RecordStore } from '../../../main/storage/records/recordStore'
import { withdrawFrom, type ChatMessage, type Conversation } from '../../../shared/conversation'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'

/** Waits longer than usual, because the browser's list is written less often when writing is slow. */
const until = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000 })

let folder: string
/**
 * The storage of the browser in use at the moment. Tests replace it to act as a second browser on
 * the same folder.
 */
let storage: ReturnType<typeof createTestStorage>
/**
 * Null while nobody is signed in; conversations then belong to the user `anonymous`.
 */
let user: { id: string } | null
/** The conversations that the cloud service returns. */
let remote: Conversation[]
/** While set, all requests to the user-data folder fail with this error. */
let diskProblem: Error | undefined

beforeEach(() => {
  vi.unstubAllGlobals()
  folder = mkdtempSync(join(tmpdir(), 'conversations-'))
  vi.stubEnv('QUORVEL_USER_DATA', folder)
  storage = createTestStorage()
  user = { id: 'ann' }
  diskProblem = undefined
  remote = []
  // Unlike `vi.mock`, `doMock` isn't hoisted and affects only later imports, which is why
  // `openWindow` imports the store dynamically. The functions read `user` and `remote` when they
  // are called, so a test can change both midway.
  vi.doMock('../../services/session/authSession', () => ({ getCurrentUser: () => user }))
  vi.doMock('../../services/hostedChat/fetchRemoteConversations', () => ({
    fetchRemoteConversations: async () => remote,
  }))
  startProgram()
})
afterEach(async () => {
  // One test replaces `Date`; the next one must not inherit that.
  vi.useRealTimers()
  vi.unstubAllEnvs()
  // On Windows, a folder can't be deleted while one of its files is still being written.
  await rm(folder, { recursive: true, force: true, maxRetries: 10 })
})

/** Connects the test to real conversation records, which survive a restart. */
function startProgram(): void {
  const records = new ConversationRecords(new RecordStore(folder))
  void records.setListener({ onStored() {}, onTasksDeleted: async () => {}, onDeleted: async () => {} })
  const respondWith =
    <Args extends unknown[], Value>(run: (...args: Args) => Promise<Value>) =>
    async (...args: Args) => {
      // Checked at each request and before `run`, so a failing request leaves the files untouched,
      // and a test can end the problem by clearing the variable.
      if (diskProblem) throw diskProblem
      // Arguments and results are copied, as they are between processes. Otherwise a window and
      // the records could share an object, and a change in one would show up in the other without
      // having been stored.
      return structuredClone(await run(...structuredClone(args)))
    }
  vi.stubGlobal('hostApi', {
    conversations: {
      list: respondWith((userId: string) => records.list(userId)),
      read: respondWith((userId: string, id: string) => records.read(userId, id)),
      readPart: respondWith((...args: Parameters<typeof records.readPart>) => records.readPart(...args)),
      change: respondWith((...args: Parameters<typeof records.change>) => records.change(...args)),
      takeOver: respondWith((...args: Parameters<typeof records.takeOver>) => records.takeOver(...args)),
      delete: respondWith((...args: Parameters<typeof records.delete>) => records.delete(...args)),
    },
  })
}

/**
 * Returns the store's own functions together with helpers for the tests. The list is loaded before
 * it returns, so `listed` can be used at once.
 */
async function openWindow() {
  openTestWindow()
  const store = await import('./conversationStore')
  await store.loadConversations()
  const { getState } = store.useConversationStore
  // Gives the loaded messages as one text, an empty text for a conversation without messages, and
  // undefined if the conversation can't be opened.
  const said = async (id: string) =>
    (await store.openConversation(id))?.messages.map(({ content }) => content).join(' ')
  return {
    ...store,
    getState,
    said,
    // Begins the conversation if this window doesn't know it yet. Several texts make several
    // separate changes, not one.
    say(id: string, ...texts: string[]) {
      if (!store.conversationById(id)) store.beginConversation(conversation(id))
      for (const text of texts)
        store.changeConversation(id, (one) => ({ ...one, messages: [...one.messages, message(text)] }))
    },
    /** Returns the last message of each listed conversation, by id. */
    listed: () => Object.fromEntries((getState().summaries ?? []).map(({ id, preview }) => [id, preview])),
  }
}

/**
 * Only the browser's storage is replaced. The folder stays, so a window opened next finds the same
 * records but an empty list in the browser.
 */
const anotherBrowser = () => void (storage = createTestStorage())
/**
 * Makes an earlier storage current again, with what was left in it.
 */
const backTo = (itsStorage: typeof storage) => {
  storage = itsStorage
  storage.activate()
}

/**
 * The text is also the id, so texts must differ within a conversation. All messages have the same
 * timestamp, which therefore says nothing about their order.
 */
const message = (content: string): ChatMessage => ({ id: content, role: 'user', content, timestamp: 1000 })
const conversation = (id: string, ...texts: string[]): Conversation => ({
  id,
  title: id,
  createdAt: 1000,
  mode: 'chat',
  messages: texts.map(message),
})

/**
 * New record objects are created for each call, so this reads what has reached the folder and not
 * what the running program remembers.
 */
const inRecords = async (id: string, userId = 'ann') =>
  (await new ConversationRecords(new RecordStore(folder)).read(userId, id))?.messages.map(
    ({ content }) => content,
  )
/**
 * Reads the storage that is current now, which after `anotherBrowser` is no longer that of the
 * windows opened before. A user without a list gives an empty object.
 */
const inBrowser = (userKey = 'ann') =>
  Object.fromEntries(
    ((storage.read('quorvel_chat_db', 'conversations', `all:${userKey}`) as Conversation[]) ?? []).map(
      ({ id, messages }) => [id, messages.map(({ content }) => content).join(' ')],
    ),
  )

it('stores messages immediately, for other windows and browsers too', async () => {
  const window = await openWindow()
  window.say('a', 'one')
  window.say('a', 'two', 'three')
  await until(async () => expect(await inRecords('a')).toEqual(['one', 'two', 'three']))
  // This browser's list starts empty, so what the second window shows must come from the folder.
  // The last check expects the list to be filled from there as well.
  anotherBrowser()
  const other = await openWindow()
  expect(other.listed()).toEqual({ a: 'three' })
  expect(await other.said('a')).toBe('one two three')
  await until(() => expect(inBrowser()).toEqual({ a: 'one two three' }))
})

it('shows a message after it was stored, or after a time limit', async () => {
  const window = await openWindow()
  window.say('a', 'one')
  const say = (text: string) =>
    window.changeOnceStored('a', (one) => ({ ...one, messages: [...one.messages, message(text)] }))
  // Not awaited, so that the next line sees the conversation while the message is still being
  // stored.
  const saying = say('two')
  expect(await window.said('a')).toBe('one')
  await saying
  expect(await window.said('a')).toBe('one two')
  expect(await inRecords('a')).toEqual(['one', 'two'])
  expect(window.listed()).toEqual({ a: 'two' })

  diskProblem = new Error('ENOSPC: no space left on device')
  // Storing can't succeed here, so this returns only because of the time limit. The message is
  // shown all the same, and once the disk works again it is stored without a further change.
  await say('three')
  expect(await window.said('a')).toBe('one two three')
  diskProblem = undefined
  await until(async () => expect(await inRecords('a')).toEqual(['one', 'two', 'three']))
})

it('a conversation isn’t unused while its first message is being stored', async () => {
  const window = await openWindow()
  window.beginConversation(conversation('a'))
  expect(window.unusedConversation()?.id).toBe('a')
  // Left running on purpose: the conversation still looks empty, but must not be offered as
  // unused, or a second chat could be started in it.
  const saying = window.changeOnceStored('a', (one) => ({ ...one, messages: [message('one')] }))
  expect(window.unusedConversation()).toBeUndefined()
  await saying
})

it('two windows keep each other’s changes', async () => {
  const main = await openWindow()
  for (const id of ['a', 'b', 'c']) main.say(id, 'one')
  // The editor should load its list after all three conversations are stored, and `c` is the last
  // of them.
  await until(async () => expect(await inRecords('c')).toBeDefined())
  const editor = await openWindow()
  await editor.openConversation('a')
  // Each window adds to `a` without having seen the other's message, so both additions have to
  // survive.
  main.say('a', 'from main')
  editor.say('a', 'from editor')
  editor.say('new', 'hello')
  await editor.deleteConversation('b')
  for (const window of [main, editor])
    await until(async () => {
      expect(window.listed()).toMatchObject({ a: expect.stringContaining('from'), c: 'one', new: 'hello' })
      expect(window.listed()).not.toHaveProperty('b')
      // Splits before each "from": "one from main from editor" becomes three parts. They are
      // sorted because either window may have been stored first.
      const said = (await window.said('a'))?.split(/ (?=from)/)
      expect(said?.toSorted()).toEqual(['from editor', 'from main', 'one'])
    })
})

it('withdrawn messages stay withdrawn, even if other windows and browsers still have them', async () => {
  const visitor = await openWindow()
  visitor.say('a', 'one', 'two', 'three')
  visitor.say('b', 'only')
  await until(() => expect(inBrowser()).toEqual({ a: 'one two three', b: 'only' }))
  const itsStorage = storage
  anotherBrowser()
  const window = await openWindow()
  for (const id of ['a', 'b']) await window.openConversation(id)
  // Keeps the messages before index 1, which leaves "one"; index 0 below leaves nothing.
  window.changeConversation('a', (one) => withdrawFrom(one, 1))
  window.changeConversation('b', (one) => withdrawFrom(one, 0))
  await until(async () => expect([await inRecords('a'), await inRecords('b')]).toEqual([['one'], []]))

  // The visitor read the conversation before the withdrawal. Its new message must be added without
  // bringing back "two" and "three".
  visitor.say('a', 'four')
  await until(async () => expect(await inRecords('a')).toEqual(['one', 'four']))
  // The list in this browser was last seen with all the withdrawn messages, so opening a window
  // here could restore them.
  backTo(itsStorage)
  const next = await openWindow()
  for (const each of [visitor, window, next]) {
    await until(async () => expect(await each.said('a')).toBe('one four'))
    // An empty text and not undefined: the conversation still exists, just without messages.
    expect(await each.said('b')).toBe('')
  }
})

/** More messages than are read at once. */
const LONG = Array.from({ length: 250 }, (_, at) => `m-${at}`)

/** Opens two windows that have read the end of a long conversation. */
async function openLong() {
  const first = await openWindow()
  first.beginConversation(conversation('a'))
  first.changeConversation('a', (one) => ({ ...one, messages: LONG.map(message) }))
  // The browser's list must hold all 250 messages before the windows open; the test with the
  // backup depends on it.
  await until(() => expect(inBrowser()).toEqual({ a: LONG.join(' ') }))
  const windows = [await openWindow(), await openWindow()] as const
  // Of the 250 messages, the last 100 are loaded, `m-150` to `m-249`, and 150 earlier ones remain
  // unread.
  for (const window of windows) expect((await window.openConversation('a'))?.earlier).toBe(150)
  return windows
}

it('stores all of a long conversation that was only loaded in part', async () => {
  const [window, other] = await openLong()
  // `m-60` is among the unread messages, so the search has to load earlier parts. It isn't awaited
  // yet, so that both windows add messages in the meantime.
  const found = window.findMessage('a', ({ id }) => id === 'm-60')
  other.say('a', 'from the other')
  window.say('a', 'one')
  expect((await found)?.content).toBe('m-60')
  window.changeConversation('a', (one) => ({
    ...one,
    messages: one.messages.map((each) => (each.id === 'm-60' ? { ...each, content: 'changed' } : each)),
  }))
  // `with` returns a copy, so `LONG` stays as it is for other tests.
  const all = LONG.with(60, 'changed')
  await until(async () => {
    // The first 250 messages have a fixed order. The two new ones can arrive in either order and
    // are compared separately.
    const [before, after] = [(await inRecords('a'))?.slice(0, 250), (await inRecords('a'))?.slice(250)]
    expect(before).toEqual(all)
    expect(after?.toSorted()).toEqual(['from the other', 'one'])
  })
  for (const each of [window, other]) {
    await until(() => expect(each.listed()).toHaveProperty('a'))
    // Loads part after part until nothing earlier is left.
    while (await each.readEarlier('a'));
    await until(async () => {
      const said = (await each.openConversation('a'))!.messages.map(({ content }) => content)
      expect(said.slice(0, 250)).toEqual(all)
      expect(said.slice(250).toSorted()).toEqual(['from the other', 'one'])
    })
  }
})

it('restores messages that a backup lacks from the browser’s list', async () => {
  const [window] = await openLong()
  // The backup ends with `m-119` and the window has loaded messages from `m-150` on. The 30
  // between them are in neither, only in the browser's list.
  const former = { ...conversation('a'), messages: LONG.slice(0, 120).map(message) }
  // Written straight to the record store, past `ConversationRecords`, as if the file had been
  // replaced from outside.
  await new RecordStore(folder).collection('conversations').update('ann/a', { conversation: former })
  window.say('a', 'one')
  await until(async () => expect(await inRecords('a')).toEqual([...LONG, 'one']))
})

it('stores a conversation with its first message', async () => {
  const window = await openWindow()
  window.beginConversation(conversation('new'))
  // A change without a message must not cause the conversation to be stored.
  window.changeConversation('new', (one) => ({ ...one, mode: 'craft' }))
  window.say('a', 'one')
  // `a` was changed after `new`, so once it is stored, the absence of `new` means more than a
  // write that is merely late.
  await until(async () => expect(await inRecords('a')).toEqual(['one']))
  expect(await inRecords('new')).toBeUndefined()
  expect(window.listed()).toEqual({ a: 'one' })
})

it('a deleted conversation stays deleted, even if another browser has changed it', async () => {
  const visitor = await openWindow()
  visitor.say('a', 'one')
  await until(() => expect(inBrowser()).toEqual({ a: 'one' }))
  const itsStorage = storage
  anotherBrowser()
  await (await openWindow()).deleteConversation('a')

  // The visitor still has the conversation. Its change must not create the record again; instead,
  // the conversation disappears from this window too.
  visitor.say('a', 'more')
  await until(() => expect(visitor.conversationById('a')).toBeUndefined())
  backTo(itsStorage)
  // The first browser's list still held `a`. Loading compares it with the folder, which removes
  // the deleted conversation from the list as well.
  expect((await openWindow()).listed()).toEqual({})
  expect(inBrowser()).toEqual({})
})

it('uses the newer of two versions, even if the clock was set back', async () => {
  // Only `Date` is faked. Timers stay real, since `until` and the delayed writes need them.
  vi.useFakeTimers({ toFake: ['Date'], now: 5000 })
  const window = await openWindow()
  window.say('a', 'one')
  vi.setSystemTime(2000)
  // By the clock, this change at 2000 is older than the one at 5000, yet it is the later one and
  // must win. The same goes for "three", which the other browser adds at 2000.
  window.say('a', 'two')
  await until(() => expect(inBrowser()).toEqual({ a: 'one two' }))
  const itsStorage = storage
  anotherBrowser()
  const other = await openWindow()
  await other.openConversation('a')
  other.say('a', 'three')
  await until(async () => expect(await inRecords('a')).toHaveLength(3))
  backTo(itsStorage)
  // Opening a window is enough for the outdated list in this browser to be replaced from the
  // folder.
  await openWindow()
  await until(() => expect(inBrowser()).toEqual({ a: 'one two three' }))
})

it('keeps messages in the browser while the disk is full, and stores them later', async () => {
  const window = await openWindow()
  diskProblem = new Error('ENOSPC: no space left on device')
  window.say('a', 'one')
  await until(() => expect(inBrowser()).toEqual({ a: 'one' }))
  expect(await window.said('a')).toBe('one')

  // This window has never seen the message, and requests to the folder still fail, so it can only
  // get it from the browser's list.
  const reloaded = await openWindow()
  expect(reloaded.listed()).toEqual({ a: 'one' })
  expect(await reloaded.said('a')).toBe('one')
  diskProblem = undefined
  reloaded.say('a', 'two')
  // The next successful change also stores "one", which had failed before.
  await until(async () => expect(await inRecords('a')).toEqual(['one', 'two']))
})

it('works without IndexedDB', async () => {
  // Every attempt to open the database fails from here on, so the folder alone has to keep the
  // conversations.
  storage.failures.open = true
  const window = await openWindow()
  window.say('a', 'one')
  for (const id of ['b', 'c']) window.say(id, 'one')
  await until(async () => expect(await inRecords('c')).toEqual(['one']))
  await window.deleteConversation('a')
  expect((await openWindow()).listed()).toEqual({ b: 'one', c: 'one' })
  // The conversation with the given id is kept. Without an id, as below, nothing is left.
  await window.clearAllConversations('b')
  expect((await openWindow()).listed()).toEqual({ b: 'one' })
  await window.clearAllConversations()
  // Conversations that were cleared while the database was out of reach must not come back once it
  // can be opened.
  storage.failures.open = false
  expect((await openWindow()).listed()).toEqual({})
})

it('conversations stay with their user when another user signs in', async () => {
  const window = await openWindow()
  window.say('a', 'one')
  user = null
  // The change of user takes effect with this load, which replaces the list of the former user.
  await window.loadConversations()
  expect(window.listed()).toEqual({})
  window.say('a', 'late') // the end of an answer that was still being written
  window.say('other', 'mine')
  // The late message is stored for `ann`, to whom the conversation belongs, although nobody is
  // signed in any more. It must not appear in the list of the anonymous user.
  await until(async () => expect(await inRecords('a')).toEqual(['one', 'late']))
  await until(async () => expect(await inRecords('other', 'anonymous')).toEqual(['mine']))
  expect(window.listed()).toEqual({ other: 'mine' })
})

it.each([
  [
    'the browser’s list',
    () => storage.put('quorvel_chat_db', 'conversations', { 'all:ann': [conversation('old', 'hi')] }),
  ],
  [
    'one without users',
    () => storage.put('quorvel_chat_db', 'conversations', { all: [conversation('old', 'hi')] }),
  ],
  [
    'localStorage',
    () => void storage.plain.set('chat_conversations', JSON.stringify([conversation('old', 'hi')])),
  ],
])('moves conversations of earlier versions to the first user: %s', async (_, leave) => {
  // The old data must be in place before the window opens, because it is moved during loading.
  leave()
  const window = await openWindow()
  expect(window.listed()).toEqual({ old: 'hi' })
  expect(await window.said('old')).toBe('hi')
  await until(async () => expect(await inRecords('old')).toEqual(['hi']))
  // The entry in localStorage has to be gone after the move, or the next user could receive the
  // same conversations.
  expect(storage.plain.size).toBe(0)
  user = { id: 'bob' }
  expect((await openWindow()).listed()).toEqual({})
})

it('adds conversations of the cloud service, except deleted ones', async () => {
  const window = await openWindow()
  window.say('a', 'one')
  window.say('b', 'two')
  await until(async () => expect(await inRecords('b')).toEqual(['two']))
  await window.deleteConversation('b')
  // `a` has gained a message elsewhere, `b` was deleted here and `c` is new. The import should
  // therefore update `a`, leave out `b` and add `c`.
  remote = [conversation('a', 'one', 'elsewhere'), conversation('b', 'two'), conversation('c', 'three')]
  await window.importRemoteConversations()
  expect(window.listed()).toEqual({ a: 'elsewhere', c: 'three' })
  await until(async () => expect(await window.said('a')).toBe('one elsewhere'))
})
