/*
 * Runs ConversationRecords on real files, in a temporary folder that is new for each test. A
 * further instance on the same folder stands for a restart, because it knows only what has reached
 * the disk. Conversations are stored as differences made by changeOf, then checked through the
 * class's methods or in the files themselves. Related data of a deleted conversation is removed
 * only once a listener is set.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { changeOf, withdrawFrom, type ChatMessage, type Conversation } from '../../../shared/conversation'
import { RecordStore } from '../records/recordStore'
import { ConversationRecords } from './ConversationRecords'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'conversations-'))
  vi.stubEnv('QUORVEL_USER_DATA', folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

/** Opens the records as a new start of the program does. */
const open = () => new ConversationRecords(new RecordStore(folder))

const message = (id: string, taskId?: string): ChatMessage => ({
  id,
  role: 'user',
  content: id,
  timestamp: 5,
  ...(taskId && { agentPhaseData: { taskId, status: 'completed', goal: '', steps: [] } }),
})

const conversation = (id: string, ...messages: ChatMessage[]): Conversation => ({
  id,
  title: id,
  createdAt: 1,
  updatedAt: 10,
  mode: 'chat',
  messages,
})

const ids = (items: { id: string }[]) => items.map(({ id }) => id).toSorted()

it('stores only changes, also from two windows at once, and requests missing parts', async () => {
  const records = open()
  const first = conversation('a', message('one'), message('two'))
  const longer = { ...first, messages: [...first.messages, message('three')] }
  const elsewhere = { ...first, messages: [...first.messages, message('four')] }
  // The change holds only what differs from a state that isn't stored here, so there is nothing to
  // apply it to.
  expect(await records.change('ann', changeOf(first, longer))).toBe('incomplete')
  expect(await records.read('ann', 'a')).toBeNull()
  expect(await records.change('ann', changeOf(undefined, first))).toBe('stored')
  // Both changes start from the same two messages. The queue runs them one after the other, and
  // each is applied to what is stored by then, so neither replaces the other's message.
  await Promise.all([
    records.change('ann', changeOf(first, longer)),
    records.change('ann', changeOf(first, elsewhere)),
  ])
  const stored = await records.read('ann', 'a')
  expect(ids(stored?.messages ?? [])).toEqual(['four', 'one', 'three', 'two'])
})

it('reads a part of a long conversation correctly, whatever its texts contain', async () => {
  // Multi-byte characters and text that looks like the border between two messages would shift the
  // result if a record were cut at the wrong place.
  const texts = [
    '好的。'.repeat(300),
    '},{"id":"m-1"},{"',
    '"messages":[{"id":"m"},{"id":"n"}]',
    '\\"}]}},{"',
  ]
  const messages = Array.from({ length: 2000 }, (_, at): ChatMessage => {
    const steps = [{ id: 'one' }, { id: 'two' }] as unknown as [] // as earlier releases stored them
    const agentPhaseData = { taskId: `t-${at}`, status: 'completed', goal: '', steps }
    return { ...message(`m-${at}`), content: texts[at % 4]!, ...(at % 3 === 0 && { agentPhaseData }) }
  })
  const long = conversation('a', ...messages, { ...message('last'), content: '长'.repeat(2e5) })
  await open().change('ann', changeOf(undefined, long))
  const records = open()
  const more = { ...long, messages: [...long.messages, message('more')] }
  // Not awaited yet: the change enters the record's queue first, so readPart waits for it and has
  // to count 2002 messages, not 2001.
  const changing = records.change('ann', changeOf(long, more))
  // A negative start counts from the end: -100 becomes 1902. For 1500 to 1600, at least the last
  // 502 messages are needed. If 600 are found, 1402 are unread and the slice is 98 to 198. A start
  // of 3000 gives no messages.
  for (const [from, to] of [[-1], [-100], [1900, 2000], [1500, 1600], [0, 100], [0], [3000]] as const) {
    const earlier = from < 0 ? 2002 + from : from
    const expected = { ...more, earlier, messages: more.messages.slice(earlier, to) }
    expect(await records.readPart('ann', 'a', from, to)).toEqual(expected)
  }
  expect(await changing).toBe('stored')
})

it('lists the conversations of each user, also after a restart, with later changes', async () => {
  const first = conversation('a', message('one'))
  await open().change('ann', changeOf(undefined, first))
  await open().change('bob', changeOf(undefined, conversation('b', message('one'))))
  expect(ids((await open().list('ann')).conversations)).toEqual(['a'])

  // The list above may have cached the old title, so the next start must notice that the record
  // has changed since.
  await open().change('ann', changeOf(first, { ...first, title: 'new', updatedAt: 11 }))
  expect((await open().list('ann')).conversations).toMatchObject([{ id: 'a', title: 'new', changedAt: 11 }])
})

it('removes everything of a deleted conversation except its id, even if the program was killed meanwhile', async () => {
  const records = open()
  const store = new RecordStore(folder)
  await store.collection('agent_tasks').create({ id: 'task-1' })
  await store.collection('agent_checkpoints').create({ id: 'task-1', conversationId: 'a' })
  const withdrawn = { id: 'part', conversationId: 'a', messages: [message('two', 'task-2')] }
  await store.collection('withdrawn_messages').create(withdrawn)
  const gone = conversation('a', message('one', 'task-1'))
  for (const one of [gone, conversation('b', message('one'))])
    await records.change('ann', changeOf(undefined, one))
  // Cleaning up stops at onDeleted, before anything is removed. As delete waits only until the id
  // is noted, it still resolves, and the folder looks as if the program had been killed.
  void records.setListener({
    onStored() {},
    onTasksDeleted: async () => {},
    onDeleted: () => new Promise(() => {}),
  }) // never finishes
  await records.delete('ann', ['a'])

  const next = open()
  const onDeleted = vi.fn(async () => {})
  // The id is both noted as deleted and still in the index, so setListener resumes the removal and
  // waits for it. The first task comes from the conversation, the second from the withdrawn part.
  await next.setListener({ onStored() {}, onTasksDeleted: async () => {}, onDeleted })
  expect(onDeleted.mock.calls).toEqual([['a', ['task-1', 'task-2']]])
  const left = ['conversations', 'agent_tasks', 'agent_checkpoints', 'withdrawn_messages'].map((name) =>
    readdirSync(join(folder, name)),
  )
  expect(left).toEqual([['ann%2fb.json'], [], [], []])

  // A browser that still has the conversation must not restore it.
  expect(await next.change('ann', changeOf(undefined, gone))).toBe('deleted')
  expect(await open().list('ann')).toMatchObject({ conversations: [{ id: 'b' }], deleted: ['a'] })
})

it('removes the title of a deleted conversation from the cached list', async () => {
  for (const id of ['kept', 'secret']) await open().change('ann', changeOf(undefined, conversation(id)))
  const records = open()
  await records.list('ann')
  void records.setListener({ onStored() {}, onTasksDeleted: async () => {}, onDeleted: async () => {} })
  const cached = () => readFileSync(join(folder, 'conversations-in-short.json'), 'utf8')
  expect(cached()).toContain('"title":"secret"')
  await records.delete('ann', ['secret'])
  // The cached list is rewritten last, after delete has already resolved, so the test has to wait
  // for it.
  await vi.waitFor(() => expect(cached()).not.toContain('secret'))
  expect(cached()).toContain('"title":"kept"')
})

it('imports remote conversations, except deleted or withdrawn ones and those of other users', async () => {
  const records = open()
  const [own, late] = [
    { ...message('own'), timestamp: 10 },
    { ...message('late'), timestamp: 20 },
  ]
  await records.change('ann', changeOf(undefined, conversation('known', own)))
  await records.change('ann', changeOf(undefined, conversation('deleted', own)))
  await records.delete('ann', ['deleted'])
  await records.change('ben', changeOf(undefined, conversation('his', own)))
  const early = message('early')
  const remote = [
    conversation('known', early, { ...own, id: 'named-otherwise' }, late),
    ...['deleted', 'his', 'new'].map((id) => conversation(id, early)),
    conversation('empty'),
  ]
  // "known" gains two messages; its renamed one is recognised by role and text. The others are
  // skipped because ann deleted one, ben has one, and one is empty.
  expect(ids(await records.takeOver('ann', remote))).toEqual(['known', 'new'])
  // Merged messages are sorted by their timestamps, here 5, 10 and 20.
  expect((await open().read('ann', 'known'))?.messages.map(({ id }) => id)).toEqual(['early', 'own', 'late'])
  expect(ids((await open().list('ann')).conversations)).toEqual(['known', 'new'])
  expect(await records.takeOver('ann', remote)).toEqual([])

  const known = (await records.read('ann', 'known'))!
  // Withdrawn texts are no longer known, so without the check for them this import would bring the
  // messages back.
  await records.change('ann', changeOf(known, withdrawFrom(known, 1)))
  expect(await records.takeOver('ann', remote)).toEqual([])
})
