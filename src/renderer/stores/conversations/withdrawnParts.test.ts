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
})
const said = () => conversationById('c')!.messages.map(({ content }) => content)
const parts = () => openParts(conversationById('c')!)
let diskProblem: Error | undefined

beforeEach(() => {
  diskProblem = undefined
  const records = new Map<string, { id: string }>()
  const create = async (_: string, record: { id: string }) => {
    if (diskProblem) throw diskProblem
    records.set(record.id, record)
  }
  vi.stubGlobal('hostApi', {
    database: {
      create,
      findById: async (_: string, id: string) => records.get(id),
      findAll: async () => ({ items: [] }),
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
