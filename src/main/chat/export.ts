import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Conversation } from '../../shared/conversation'
import type { ChatApi, ExportedMessage } from '../../shared/hostApi/chat'
import { isTextRecord } from '../../shared/record'
import { failure } from '../../shared/result'
import { userDataFolder } from '../base/program/appFolders'
import { readJson, writeJson } from '../base/files/jsonFile'
import { KeyedQueue } from '../../shared/KeyedQueue'
import { toFileName } from '../../shared/text/fileName'
import { uniqueName, titleName } from './exportName'

type ExportedConversation = Parameters<ChatApi['exportConversation']>[0]

const queue = new KeyedQueue()
/** The delay between the last change of a conversation and its export. */
const DELAY_MS = 3000
const pendingExports = new Map<string, { timer: NodeJS.Timeout; copy: () => Promise<unknown> }>()

/** Exports a conversation after a delay without further changes. */
export function scheduleExport({ id, title, messages }: Conversation): void {
  clearTimeout(pendingExports.get(id)?.timer)
  const copy = () => {
    pendingExports.delete(id)
    return exportConversation({ id, title, messages: messages.filter(({ content }) => content) })
  }
  pendingExports.set(id, { timer: setTimeout(() => void copy(), DELAY_MS), copy })
}

export async function removeExport(id: string): Promise<void> {
  clearTimeout(pendingExports.get(id)?.timer)
  pendingExports.delete(id)
  await exportConversation({ id, title: '', messages: [] })
}

/** Completes all pending exports. Called before the program ends. */
export async function finishExports(): Promise<void> {
  await Promise.all([...pendingExports.values()].map(({ copy }) => copy()))
}

/** Saves a readable copy of a conversation in the program's data folder, replacing the previous copy. */
export async function exportConversation(
  conversation: ExportedConversation,
): ReturnType<ChatApi['exportConversation']> {
  const folder = join(userDataFolder(), 'captures')
  try {
    return await queue.run(folder, () => replaceCopy(folder, conversation))
  } catch (error) {
    return failure(error, '对话导出失败')
  }
}

/**
 * Replaces the copy of a conversation. The index is written before new files and after deletions, so that it lists
 * every existing file even if the program is killed.
 */
async function replaceCopy(folder: string, { id, title, messages }: ExportedConversation) {
  const index = join(folder, 'index.json')
  const names = new Map(Object.entries((await readJson(index, isTextRecord)) ?? {}))
  const before = names.get(id)
  const name = before?.startsWith(`${titleName(title)}_`) ? before : uniqueName(title)
  const isWanted = messages.length > 0
  if (before && !(isWanted && name === before))
    for (const ending of ['.json', '.md'])
      await rm(join(folder, toFileName(before, 200) + ending), { force: true })
  if (isWanted) names.set(id, name)
  else names.delete(id)
  if (names.get(id) !== before) await writeJson(index, Object.fromEntries(names))
  const paths = { jsonPath: join(folder, `${name}.json`), mdPath: join(folder, `${name}.md`) }
  if (isWanted) {
    const spoken = messages.map(({ role, content, timestamp }) => ({ role, content, timestamp }))
    await writeJson(paths.jsonPath, { id, title, messages: spoken }, { mode: 0o600 })
    await writeFile(paths.mdPath, asMarkdown(title, messages), { mode: 0o600 })
  }
  return { success: true as const, ...paths }
}

const speakers: Record<string, string> = { user: '用户', assistant: 'AI', system: '系统' }

function asMarkdown(title: string, messages: ExportedMessage[]): string {
  const parts = messages.map(({ role, content, timestamp }) => {
    const time = timestamp ? `（${new Date(timestamp).toLocaleString('zh-CN')}）` : ''
    return `## ${speakers[role] ?? role}${time}\n\n${content}`
  })
  return `${[`# ${title}`, ...parts].join('\n\n')}\n`
}
