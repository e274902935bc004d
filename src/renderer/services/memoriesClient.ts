import { API_ENDPOINTS, authorizedFetch, isServicePrivate, pathId } from './serverApi'
import { readData } from './cloudReply'
import { sessionRequest } from './session/authSession'

const CACHE_MS = 5 * 60 * 1000

export interface MemoryItem {
  id: string
  title: string
  content: string
  category: string
  created_at?: string | number
  updated_at?: string | number
}

export const MEMORY_CATEGORIES = [
  { id: 'general', label: '通用' },
  { id: 'user-preference', label: '用户偏好' },
  { id: 'fact', label: '事实' },
  { id: 'project', label: '项目' },
  { id: 'note', label: '笔记' },
]

const base = '/api/memories'
let cache: { at: number; memories: MemoryItem[] } | null = null

export const listMemories = () => request<{ memories?: MemoryItem[] }>(base)

export const createMemory = (title: string, content: string, category: string) =>
  change(base, 'POST', { title, content, category })

export const updateMemory = async (id: string, title: string, content: string, category: string) =>
  change(`${base}/${pathId(id)}`, 'PUT', { title, content, category })

export const deleteMemory = async (id: string) => change(`${base}/${pathId(id)}`, 'DELETE')

export const clearMemories = () => change(base, 'DELETE')

export async function clearMemoriesByCategory(category: string): Promise<void> {
  if (!category) throw new Error('请选择要清空的分类') // without a category, all memories would be deleted
  await change(`${base}?category=${encodeURIComponent(category)}`, 'DELETE')
}

/**
 * Returns the user's memories, cached for five minutes. If the request fails, the last ones are returned, or undefined
 * if there are none.
 */
export async function getCachedMemories(force = false): Promise<MemoryItem[] | undefined> {
  if (!force && cache && Date.now() - cache.at < CACHE_MS) return cache.memories
  const response = await listMemories().catch(() => null)
  if (response) cache = { at: Date.now(), memories: response.memories ?? [] }
  return cache?.memories
}

/** Sends a change and clears the cache, so that the next prompt uses the new memories. */
async function change(path: string, method: string, body?: object): Promise<void> {
  await request(path, method, body)
  cache = null
}

/** Returns the part of a prompt that lists the user's memories; null if there are none. */
export function formatMemoriesPrompt(memories: MemoryItem[] | null | undefined): string | null {
  if (!memories?.length) return null
  return [
    '【用户长期记忆（来自"记忆与进化"，用于理解用户偏好与项目背景；仅在相关时参考，不要逐条复述）】',
    ...memories.map(({ title, content }) => `- ${title ? `[${title}] ` : ''}${content}`),
  ].join('\n')
}

/** In the cloud service inside the program, memories belong to the signed-in user; elsewhere, to this installation. */
async function request<Data>(path: string, method = 'GET', body?: object): Promise<Data> {
  if (isServicePrivate) return sessionRequest(path, method, body)
  const url = API_ENDPOINTS.base + path
  const headers: Record<string, string> = body ? { 'Content-Type': 'application/json' } : {}
  return readData(await authorizedFetch(url, { method, headers, body: body && JSON.stringify(body) }))
}
