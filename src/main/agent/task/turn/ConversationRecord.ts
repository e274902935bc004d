import { readdirSync, readFileSync, statSync } from 'node:fs'
import { mkdir, readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { estimateTokens } from '../../../../shared/models/estimateTokens'
import { parseRecord } from '../../../../shared/record'
import { ignoreMissing, isMissing } from '../../../base/files/fileEntry'
import { maskKeys } from '../../../base/program/maskSecrets'
import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { fileNameOf } from '../../../storage/records/recordFiles'
import { appendPrivately } from '../appendPrivately'

interface RecordFile {
  path: string
  text: string
}

/** The tools don't search files above 1 MB. */
const maxFileBytes = 500_000

/**
 * Everything that a conversation has lost by compaction, as text files that the model can search and read. Each turn
 * writes files of its own, so that those of withdrawn turns can be hidden without changing the line numbers in others.
 */
export class ConversationRecord {
  /** The files that the model's tools may read. */
  readonly folder: string
  private readonly hidden: string

  constructor(
    conversationFolder: string,
    private readonly taskId: string,
  ) {
    this.folder = join(conversationFolder, 'record')
    this.hidden = join(conversationFolder, 'withdrawn')
  }

  /** Adds messages. If they can't be written, the record goes without them. */
  add(messages: readonly LLMMessage[]): void {
    const text = maskKeys(messages.map(recorded).join(''))
    try {
      if (text) appendPrivately(this.latestFile(), text)
    } catch (error) {
      console.warn('[Agent] 保存对话记录失败:', error)
    }
  }

  files(): RecordFile[] {
    try {
      const paths = readdirSync(this.folder).map((name) => join(this.folder, name))
      return paths.map((path) => ({ path, text: readFileSync(path, 'utf8') }))
    } catch (error) {
      if (!isMissing(error)) console.warn('[Agent] 读取对话记录失败:', error)
      return []
    }
  }

  /**
   * Shortens the result of a call if it takes more than `room` tokens. The model can read the rest in the record.
   */
  fit(result: string, room: number): string {
    const size = estimateTokens(result)
    if (size <= room) return result
    const text = inLines(result)
    const length = Math.max(minResultLength, Math.floor((text.length * room) / size))
    this.add([{ role: 'tool', content: result }])
    return cutText(text, length, this.files())
  }

  /** Hides the files of turns that the user has withdrawn, and shows them again once the turns are restored. */
  async showOnly(taskIds: readonly string[]): Promise<void> {
    const names = taskIds.map(fileNameOf)
    const isShown = (file: string) => names.some((name) => file.startsWith(`${name}.`))
    const move = async (from: string, to: string, isMoved: (file: string) => boolean) => {
      const files = ((await readdir(from).catch(ignoreMissing)) ?? []).filter(isMoved)
      if (files.length > 0) await mkdir(to, { recursive: true, mode: 0o700 })
      await Promise.all(files.map((file) => rename(join(from, file), join(to, file))))
    }
    await move(this.folder, this.hidden, (file) => !isShown(file))
    await move(this.hidden, this.folder, isShown)
  }

  private latestFile(): string {
    const fileAt = (part: number) => join(this.folder, `${fileNameOf(this.taskId)}.${part}.md`)
    let part = 1
    while ((statSync(fileAt(part), { throwIfNoEntry: false })?.size ?? 0) > maxFileBytes) part++
    return fileAt(part)
  }
}

/** Short enough that many cut results, each with the place of its rest, take little room. */
const minResultLength = 200

/** Leaves out summaries, because their texts are already in the record. */
function recorded(message: LLMMessage): string {
  const { role, said, summary, tool_calls: calls = [] } = message
  const text = role === 'user' ? (said ?? '') : inLines(textOf(message))
  const made = calls.map((call) => `\n→ ${call.function.name} ${call.function.arguments}`).join('')
  return summary || !(text + made).trim() ? '' : `【${titles[role]}】\n${text}${made}\n\n`
}

const titles = { system: '规则', user: '用户', assistant: '你', tool: '结果' }

/** Writes the fields of a result with real line breaks, so that it can be searched and read by lines. */
function inLines(result: string): string {
  const fields = Object.entries(parseRecord(result) ?? {})
  const lines = fields.map(([name, value]) =>
    typeof value === 'string' ? `${name}: ${value}` : `${name}: ${JSON.stringify(value)}`,
  )
  return lines.length > 0 ? lines.join('\n') : result
}

/** Shortens a text, and says where in the record the rest of it begins. */
export function cutText(text: string, length: number, record: readonly RecordFile[] = []): string {
  if (text.length <= length + 20) return text
  const start = text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '') // some services reject half an emoji
  for (const file of record) {
    const at = file.text.lastIndexOf(text)
    if (at < 0) continue
    const line = file.text.slice(0, at + length).split('\n').length
    const cut = `${start}…（太长，后面省略，从 ${file.path} 的第 ${line} 行接着读）`
    return cut.length < text.length ? cut : text
  }
  return `${start}…（太长，后面省略）`
}
