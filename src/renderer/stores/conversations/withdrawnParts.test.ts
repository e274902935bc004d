/*
 * Tests that messages withdrawn from a conversation can come back, run against the real
 * conversation store with only the host API replaced. Each test starts with two questions and two
 * answers, withdraws some of them, and takes the open part from the conversation to restore it.
 * The stubbed database keeps checkpoints apart from other records, so a test can see whether a
 * stopped task could go on.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { openParts, type ChatMessage } from '../../../shared/conversation'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'

vi.mock('../../services/session/authSession', () => ({ getCurrentUser: () => ({ id: 'ann' }) }))

// The stores are imported dynamically after these two calls, because static imports would run
// before storage and window exist.
createTestStorage()
openTestWindow()
const { beginConversation, conversationById } = await import('./conversationStore')
const { restoreWithdrawn, withdraw } = await import('./withdrawnParts')

/**
 * The first letter of an id decides the role, and an answer also gets a task whose id is its own,
 * so 'a2' belongs to the checkpoint 'a2'.
 */
const message = (id: string): ChatMessage => ({
  ...{ id, role: id.startsWith('u') ? 'user' : 'assistant', content: id, timestamp: 1 },
  ...(id.startsWith('a') && { agentPhaseData: { taskId: id, status: '', goal: '', steps: [] } }),
})
let checkpoints: Map<string, { id: string; taskId?: string }>
const said = () => conversationById('c')!.messages.map(({ content }) => content)
const parts = () => openParts(conversationById('c')!)
/**
 * While this is set, every create in the stubbed database fails with it.
 */
let diskProblem: Error | undefined

beforeEach(() => {
  diskProblem = undefined
  const records = new Map<string, { id: string }>()
  checkpoints = new Map([['a2', { id: 'a2', taskId: 'a2' }]])
  const of = (name: string) => (name === 'agent_checkpoints' ? checkpoints : records)
  const create = async (name: string, record: { id: string }) => {
    if (diskProblem) throw diskProblem
    of(name).set(record.id, record)
  }
  vi.stubGlobal('hostApi', {
    database: {
      create,
      findById: async (name: string, id: string) => of(name).get(id),
      findAll: async (name: string) => ({ items: [...of(name).values()] }),
      delete: async (name: string, id: string) => of(name).delete(id),
    },
    conversations: { change: async () => 'stored' },
  })
  const messages = ['u1', 'a1', 'u2', 'a2'].map(message)
  beginConversation({ id: 'c', title: '', createdAt: 1, mode: 'chat', messages })
})

it('an answer and its replacement can be swapped repeatedly', async () => {
  await withdraw('c', 'a2', [message('a3')])
  expect(said()).toEqual(['u1', 'a1', 'u2', 'a3'])
  for (const wanted of ['a2', 'a3', 'a2']) {
    expect(parts()).toMatchObject([{ after: 'u2', count: 1, isAnswer: true }])
    await restoreWithdrawn('c', parts()[0]!)
    expect(said()).toEqual(['u1', 'a1', 'u2', wanted])
  }
  // Here 'a3' returns and 'a2' is given up, so no open part is left to swap back.
  await restoreWithdrawn('c', parts()[0]!, { isWorthless: true })
  expect(parts()).toEqual([])
})

it('a task that was stopped can go on again once it has come back', async () => {
  await withdraw('c', 'u2')
  // The checkpoints are exchanged without being awaited by withdraw, so the test has to wait for
  // the result.
  await vi.waitFor(() => expect(checkpoints.size).toBe(0))
  await restoreWithdrawn('c', parts()[0]!)
  await vi.waitFor(() => expect([...checkpoints.keys()]).toEqual(['a2']))
})

it('restored messages return to their place after the previous message', async () => {
  await withdraw('c', 'u2')
  await withdraw('c', 'u1')
  expect(said()).toEqual([])
  // The parts are listed in the order of withdrawal: first the one that belongs after 'a1', then
  // the one from the start of the conversation.
  const [later, earlier] = parts()
  // This changes nothing, because 'a1' is itself withdrawn and the place after it doesn't exist
  // until the earlier part is back.
  await restoreWithdrawn('c', later!)
  expect(said()).toEqual([])
  await restoreWithdrawn('c', earlier!)
  await restoreWithdrawn('c', later!)
  expect(said()).toEqual(['u1', 'a1', 'u2', 'a2'])
})

it('withdraws nothing if storing fails, and only once for two clicks', async () => {
  diskProblem = new Error('磁盘已满')
  await expect(withdraw('c', 'u2')).rejects.toThrow('磁盘已满')
  expect(said()).toHaveLength(4)
  diskProblem = undefined
  // Both calls find 'a2' at index 3 and store a record, but the second then sees that the message
  // has gone and returns undefined.
  const gone = await Promise.all([withdraw('c', 'a2'), withdraw('c', 'a2')])
  expect(gone.filter(Boolean)).toHaveLength(1)
  expect([said().length, parts().length]).toEqual([3, 1])
})
