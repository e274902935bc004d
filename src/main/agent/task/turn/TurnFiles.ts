import { appendFileSync, mkdirSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord, parseRecord } from '../../../../shared/record'
import { ignoreMissing, isMissing } from '../../../base/files/fileEntry'
import { maskKeys } from '../../../base/program/maskSecrets'
import type { LLMMessage } from '../../../models/request/types'
import { fileNameOf } from '../../../storage/records/recordFiles'

/** When files had last changed, by their path; null for one that was gone. */
export type FileTimes = Record<string, number | null>

/** A shorter form of a conversation, which was made in the middle of a turn. */
export interface Compaction {
  /** The ids of the conversation's messages before the turn, all of which it stands for. */
  covers: string[]
  /** It stands for so many messages of the turn itself, too. */
  ownMessages: number
  messages: LLMMessage[]
}

/** What the model has been told, said and done in one turn of a conversation. */
export interface StoredTurn {
  messages: LLMMessage[]
  compaction?: Compaction
  /** The files that it has read or written, as they were at its end. */
  files: FileTimes
  /** Where its last command has ended, unless in the workspace. */
  folder?: string
  /** The workspace and the other folders that the user had opened to the conversation. */
  openFolders?: string[]
  endedAt?: number
}

/** What the next turn needs to find out what has changed meanwhile. */
export type TurnEnd = Pick<StoredTurn, 'files' | 'folder' | 'openFolders' | 'endedAt'>

/** One line of a turn's file. `keep`: all messages but the first so many were taken out again. */
type Line = { message: LLMMessage } | { keep: number } | { compaction: Compaction } | TurnEnd

/**
 * The turns of each conversation, a file each. A line is added for each message, so that a long turn takes no longer to
 * store than a short one. A turn that was taken back keeps its file, since its answer may come back.
 */
export class TurnFiles {
  constructor(private readonly folder: string) {}

  async read(conversationId: string, taskId: string): Promise<StoredTurn | undefined> {
    const text = await readFile(this.fileOf(conversationId, taskId), 'utf8').catch(ignoreMissing)
    if (!text) return undefined
    const turn: StoredTurn = { messages: [], files: {} }
    // A line that a crash has cut off is the last one.
    for (const line of text.split('\n')) addLine(turn, parseRecord(line) as Line | undefined)
    return turn
  }

  /** At once, so that a crash can't make the model do something again. */
  append(conversationId: string, taskId: string, lines: Line[]): void {
    const path = this.fileOf(conversationId, taskId)
    const text = lines.map((line) => `${maskKeys(JSON.stringify(line))}\n`).join('')
    const write = () => appendFileSync(path, text, { mode: 0o600 })
    try {
      try {
        write()
      } catch (error) {
        if (!isMissing(error)) throw error
        mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
        write()
      }
    } catch (error) {
      console.warn('[Turns] 保存对话内容失败:', error)
    }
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
  if ('files' in line) Object.assign(turn, line)
}
