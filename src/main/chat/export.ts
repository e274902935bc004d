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
import { newName, titleName } from './exportName'

type ExportedConversation = Parameters<ChatApi['exportConversation']>[0]

const queue = new KeyedQueue()
/** A conversation rests this long before it is copied. */
const DELAY_MS = 3000
const waiting = new Map<string, { timer: NodeJS.Timeout; copy: () => Promise<unknown> }>()

/** Renews the readable copy of a conversation once it has come to rest. */
export function copySoon({ id, title, messages }: Conversation): void {
  clearTimeout(waiting.get(id)?.timer)
  const copy = () => {
    waiting.delete(id)
    return exportConversation({ id, title, messages: messages.filter(({ content }) => content) })
  }
  waiting.set(id, { timer: setTimeout(() => void copy(), DELAY_MS), copy })
}

export async function removeCopy(id: string): Promise<void> {
  clearTimeout(waiting.get(id)?.timer)
  waiting.delete(id)
  await exportConversation({ id, title: '', messages: [] })
}

/** Before the program ends. */
export async function finishCopies(): Promise<void> {
  await Promise.all([...waiting.values()].map(({ copy }) => copy()))
}

/** Keeps one readable copy of each conversation beside the program's own data; the newest replaces the last. */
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

/** A file is named in the index as long as it exists, whenever the program may be killed. */
async function replaceCopy(folder: string, { id, title, messages }: ExportedConversation) {
  const index = join(folder, 'index.json')
  const names = new Map(Object.entries((await readJson(index, isTextRecord)) ?? {}))
  const before = names.get(id)
  const name = before?.startsWith(`${titleName(title)}_`) ? before : newName(title)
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
