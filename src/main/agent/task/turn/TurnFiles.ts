import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, parseRecord } from '../../../../shared/record'
import { ignoreMissing } from '../../../base/files/fileEntry'
import { maskKeys } from '../../../base/program/maskSecrets'
import type { LLMMessage } from '../../../models/request/types'
import { fileNameOf } from '../../../storage/records/recordFiles'
import { appendPrivately } from '../appendPrivately'
import { ConversationRecord } from './ConversationRecord'

/** Modification times by path; null for a file that didn't exist. */
export type FileTimes = Record<string, number | null>

/** A summary that replaced the conversation during a turn. */
export interface Compaction {
  /** The ids of the conversation's earlier messages that the summary replaces. */
  covers: string[]
  /** The number of messages of this turn that the summary also replaces. */
  ownMessages: number
  messages: LLMMessage[]
}

/** The stored messages of one turn, with the model's answers and tool calls. */
export interface StoredTurn {
  messages: LLMMessage[]
  compaction?: Compaction
  /**
   * The files that the model has read or written, with their modification times at the end of the turn. Of a killed
   * turn, only those that it has changed are known.
   */
  files: FileTimes
  /** The working directory after the last command, if it isn't the workspace. */
  folder?: string
  /** The workspace and the other folders that the user had allowed in the conversation. */
  openFolders?: string[]
  endedAt?: number
  /** When the turn began: its model was told of the changes until then. Missing in turns of earlier versions. */
  beganAt?: number
}

/** The data from which the next turn detects changes since this one. */
export type TurnEnd = Pick<StoredTurn, 'files' | 'folder' | 'openFolders' | 'endedAt'>

/** One line of a turn's file. `keep` is the number of messages that remain after later ones were removed. */
type Line =
  { message: LLMMessage } | { keep: number } | { compaction: Compaction } | { beganAt: number } | TurnEnd

/**
 * Stores each turn of a conversation in a file. Each message is appended as a line, so that the cost of saving doesn't
 * grow with the turn. The file of an undone turn is kept, since the user may restore it.
 */
export class TurnFiles {
  constructor(private readonly folder: string) {}

  async read(conversationId: string, taskId: string): Promise<StoredTurn | undefined> {
    const text = await readFile(this.fileOf(conversationId, taskId), 'utf8').catch(ignoreMissing)
    if (!text) return undefined
    const turn: StoredTurn = { messages: [], files: {} }
    // Only the last line can be incomplete after a crash; it is skipped.
    for (const line of text.split('\n')) addLine(turn, parseRecord(line) as Line | undefined)
    return turn
  }

  /** Writes synchronously, so that the model doesn't repeat actions after a crash. */
  append(conversationId: string, taskId: string, lines: Line[]): void {
    const text = lines.map((line) => `${maskKeys(JSON.stringify(line))}\n`).join('')
    try {
      appendPrivately(this.fileOf(conversationId, taskId), text)
    } catch (error) {
      console.warn('[Turns] 保存对话内容失败:', error)
    }
  }

  /** Returns the record of a conversation, to which a turn adds what it drops. */
  recordFor(conversationId: string, taskId: string): ConversationRecord {
    return new ConversationRecord(this.folderOf(conversationId), taskId)
  }

  async delete(conversationId: string, taskIds: readonly string[]): Promise<void> {
    await Promise.all(taskIds.map((taskId) => rm(this.fileOf(conversationId, taskId), { force: true })))
  }

  async deleteAll(conversationId: string): Promise<void> {
    await rm(this.folderOf(conversationId), { recursive: true, force: true })
  }

  private folderOf = (conversationId: string): string => join(this.folder, `of-${fileNameOf(conversationId)}`)

  private fileOf(conversationId: string, taskId: string): string {
    return join(this.folderOf(conversationId), `${fileNameOf(taskId)}.jsonl`)
  }
}

function addLine(turn: StoredTurn, line: Line | undefined): void {
  if (!line) return
  if ('message' in line && isRecord(line.message)) turn.messages.push(line.message)
  if ('keep' in line) turn.messages.length = Math.min(line.keep, turn.messages.length)
  if ('compaction' in line) turn.compaction = line.compaction
  if ('files' in line) Object.assign(turn, line, { files: { ...turn.files, ...line.files } })
  if ('beganAt' in line) Object.assign(turn, line)
}
