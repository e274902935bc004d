import { readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { estimateTokens } from '../../../shared/models/estimateTokens'
import { parseRecord } from '../../../shared/record'
import { ownOutputFolder } from '../../base/program/appFolders'
import { maskKeys } from '../../base/program/maskSecrets'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage } from '../../models/request/types'
import { fileNameOf } from '../../storage/records/recordFiles'
import { appendPrivately } from '../task/appendPrivately'

/** A file with everything that a conversation has lost by compaction. The model can search and read it. */
export interface ConversationRecord {
  path: string
  text: string
}

const pathOf = (conversationId: string): string =>
  join(ownOutputFolder(), 'conversations', `${fileNameOf(conversationId)}.md`)

/** Adds messages to the conversation's record. Returns undefined if it can't be written. */
export function addToRecord(conversationId: string, messages: LLMMessage[]): ConversationRecord | undefined {
  if (!conversationId) return undefined
  const path = pathOf(conversationId)
  try {
    appendPrivately(path, maskKeys(messages.map(recorded).join('')))
    return { path, text: readFileSync(path, 'utf8') }
  } catch (error) {
    console.warn('[Agent] 保存对话记录失败:', error)
    return undefined
  }
}

export async function deleteRecord(conversationId: string): Promise<void> {
  await rm(pathOf(conversationId), { force: true })
}

/** A summary is left out, because its texts are already in the record. */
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
export function cutText(text: string, length: number, record?: ConversationRecord): string {
  if (text.length <= length + 20) return text
  const start = text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '') // some services reject half an emoji
  const at = record?.text.lastIndexOf(text) ?? -1
  if (!record || at < 0) return `${start}…（太长，后面省略）`
  const line = record.text.slice(0, at + length).split('\n').length
  return `${start}…（太长，后面省略，从 ${record.path} 的第 ${line} 行接着读）`
}

/**
 * Shortens the result of a call if it takes more than `room` tokens. The model can read the rest in the conversation's
 * record.
 */
export function fitResult(result: string, room: number, conversationId: string): string {
  const size = estimateTokens(result)
  if (size <= room) return result
  const text = inLines(result)
  const length = Math.max(minResultLength, Math.floor((text.length * room) / size))
  return cutText(text, length, addToRecord(conversationId, [{ role: 'tool', content: result }]))
}

/** Short enough that many cut results, each with the place of its rest, take little room. */
const minResultLength = 200
