import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { isDeviceAccount, type LocalAccount } from '../accounts/localAccounts'
import { StoredList } from '../../base/files/storedList'
import { HttpError, type Call, type Route } from './routes'

interface StoredMemory {
  id: string
  accountId: string
  title: string
  content: string
  category: string
  created_at: number
  updated_at: number
}

/** Opens the stored memories, which users save for the agent. */
export const openMemories = (folder: string) => new StoredList(join(folder, 'memories.json'), isMemory)

/**
 * Copies the memories of the installation's own account, where earlier versions kept those of all users, to the account
 * of each user.
 */
export async function giveMemoriesToUsers(
  memories: StoredList<StoredMemory>,
  accounts: readonly LocalAccount[],
): Promise<void> {
  const shared = new Set(accounts.filter(isDeviceAccount).map(({ id }) => id))
  const users = accounts.filter((account) => !isDeviceAccount(account))
  await memories.change((all) =>
    all.some(({ accountId }) => shared.has(accountId))
      ? all.flatMap((memory) =>
          shared.has(memory.accountId) ? users.map(({ id }) => ({ ...memory, accountId: id })) : memory,
        )
      : all,
  )
}

export function memoryRoutes(memories: StoredList<StoredMemory>): Route[] {
  const isOwn = (call: Call) => (memory: StoredMemory) => memory.accountId === call.account.id
  const isRequested = (call: Call) => (memory: StoredMemory) =>
    isOwn(call)(memory) && memory.id === call.params.id
  const findOrThrow = async (call: Call) => {
    const memory = (await memories.all()).find(isRequested(call))
    if (!memory) throw new HttpError(404, '没有这条记忆')
    return memory
  }

  return [
    {
      method: 'GET',
      path: '/api/memories',
      access: 'account',
      handle: async (call) => ({
        memories: (await memories.all()).filter(isOwn(call)).map(asSent),
      }),
    },
    {
      method: 'POST',
      path: '/api/memories',
      access: 'account',
      handle: async (call) => {
        const text = await readMemory(call)
        const now = Date.now()
        const memory = { id: randomUUID(), ...text, created_at: now, updated_at: now }
        await memories.change((before) => [{ accountId: call.account.id, ...memory }, ...before])
        return memory
      },
    },
    {
      method: 'PUT',
      path: '/api/memories/:id',
      access: 'account',
      handle: async (call) => {
        const memory = asSent(await findOrThrow(call))
        const changed = { ...memory, ...(await readMemory(call)), updated_at: Date.now() }
        await memories.change((before) =>
          before.map((memory) => (isRequested(call)(memory) ? { ...memory, ...changed } : memory)),
        )
        return changed
      },
    },
    {
      method: 'DELETE',
      path: '/api/memories/:id',
      access: 'account',
      handle: async (call) => {
        await findOrThrow(call)
        await memories.change((before) => before.filter((memory) => !isRequested(call)(memory)))
      },
    },
    {
      method: 'DELETE',
      path: '/api/memories',
      access: 'account',
      handle: async (call) => {
        const category = call.query.get('category')
        if (category === '') throw new HttpError(400, '请指定要清空的分类')
        const goes = (memory: StoredMemory) =>
          isOwn(call)(memory) && (category === null || memory.category === category)
        await memories.change((before) => before.filter((memory) => !goes(memory)))
      },
    },
  ]
}

function asSent(stored: StoredMemory) {
  const { accountId: _, ...memory } = stored
  return memory
}

async function readMemory(call: Call) {
  const { title, content, category } = await call.readBody()
  if (typeof content !== 'string' || !content.trim()) throw new HttpError(400, '请填写记忆内容')
  return {
    title: typeof title === 'string' ? title : '',
    content,
    category: typeof category === 'string' && category ? category : 'general',
  }
}

function isMemory(value: unknown): value is StoredMemory {
  const memory = value as Partial<StoredMemory> | null
  return typeof memory?.id === 'string' && typeof memory.content === 'string'
}
