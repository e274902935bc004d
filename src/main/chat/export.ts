import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ChatApi, ExportedMessage } from '../../shared/hostApi/chat'
import { isTextRecord } from '../../shared/record'
import { failure } from '../../shared/result'
import { userDataFolder } from '../base/program/appFolders'
import { readJson, writeJson } from '../base/files/jsonFile'
import { KeyedQueue } from '../base/processes/KeyedQueue'
import { toFileName } from '../base/text/fileName'
import { newName } from './exportName'

type Conversation = Parameters<ChatApi['exportConversation']>[0]

const queue = new KeyedQueue()

/** Keeps one readable copy of each conversation beside the program's own data; the newest replaces the last. */
export async function exportConversation(
  conversation: Conversation,
): ReturnType<ChatApi['exportConversation']> {
  const folder = join(userDataFolder(), 'captures')
  try {
    return await queue.run(folder, () => replaceCopy(folder, conversation))
  } catch (error) {
    return failure(error, '对话导出失败')
  }
}

async function replaceCopy(folder: string, { id, title, messages }: Conversation) {
  const index = join(folder, 'index.json')
  const names = new Map(Object.entries((await readJson(index, isTextRecord)) ?? {}))
  const before = names.get(id)
  const name = newName(title)
  const paths = { jsonPath: join(folder, `${name}.json`), mdPath: join(folder, `${name}.md`) }
  if (messages.length > 0) {
    await mkdir(folder, { recursive: true })
    await writeJson(paths.jsonPath, { id, title, messages }, { mode: 0o600 })
    await writeFile(paths.mdPath, asMarkdown(title, messages), { mode: 0o600 })
    names.set(id, name)
  } else names.delete(id)
  await writeJson(index, Object.fromEntries(names))
  if (before && before !== name)
    for (const ending of ['.json', '.md'])
      await rm(join(folder, toFileName(before, 200) + ending), { force: true })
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
