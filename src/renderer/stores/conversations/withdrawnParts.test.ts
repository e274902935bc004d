import { beforeEach, expect, it, vi } from 'vitest'
import { openParts, type ChatMessage } from '../../../shared/conversation'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'

vi.mock('../../services/session/authSession', () => ({ getCurrentUser: () => ({ id: 'ann' }) }))

createTestStorage()
openTestWindow()
const { beginConversation, conversationById } = await import('./conversationStore')
const { bringBack, withdraw } = await import('./withdrawnParts')

const message = (id: string): ChatMessage => ({
  ...{ id, role: id.startsWith('u') ? 'user' : 'assistant', content: id, timestamp: 1 },
  ...(id.startsWith('a') && { agentPhaseData: { taskId: id, status: '', goal: '', steps: [] } }),
})
let checkpoints: Map<string, { id: string; taskId?: string }>
const said = () => conversationById('c')!.messages.map(({ content }) => content)
const parts = () => openParts(conversationById('c')!)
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

it('an answer and the one in its place change places as often as that is wanted', async () => {
  await withdraw('c', 'a2', [message('a3')])
  expect(said()).toEqual(['u1', 'a1', 'u2', 'a3'])
  for (const wanted of ['a2', 'a3', 'a2']) {
    expect(parts()).toMatchObject([{ after: 'u2', count: 1, isAnswer: true }])
    await bringBack('c', parts()[0]!)
    expect(said()).toEqual(['u1', 'a1', 'u2', wanted])
  }
  await bringBack('c', parts()[0]!, true)
  expect(parts()).toEqual([])
})

it('a task that was stopped can go on again once it has come back', async () => {
  await withdraw('c', 'u2')
  await vi.waitFor(() => expect(checkpoints.size).toBe(0))
  await bringBack('c', parts()[0]!)
  await vi.waitFor(() => expect([...checkpoints.keys()]).toEqual(['a2']))
})

it('what was taken back before comes back after what it followed', async () => {
  await withdraw('c', 'u2')
  await withdraw('c', 'u1')
  expect(said()).toEqual([])
  const [later, earlier] = parts()
  await bringBack('c', later!)
  expect(said()).toEqual([])
  await bringBack('c', earlier!)
  await bringBack('c', later!)
  expect(said()).toEqual(['u1', 'a1', 'u2', 'a2'])
})

it('nothing goes that could not be stored, and a second press takes nothing more', async () => {
  diskProblem = new Error('磁盘已满')
  await expect(withdraw('c', 'u2')).rejects.toThrow('磁盘已满')
  expect(said()).toHaveLength(4)
  diskProblem = undefined
  const gone = await Promise.all([withdraw('c', 'a2'), withdraw('c', 'a2')])
  expect(gone.filter(Boolean)).toHaveLength(1)
  expect([said().length, parts().length]).toEqual([3, 1])
})
