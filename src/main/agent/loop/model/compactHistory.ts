import { basename } from 'node:path'
import { estimateTokens } from '../../../../shared/models/estimateTokens'
import type { Exchange, LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { type ConversationRecord, cutText } from '../../task/turn/ConversationRecord'
import { nameFiles } from '../../history/nameFiles'
import { exchangesOf } from './exchangesOf'

export interface ReadFile {
  path: string
  content: string
}

interface History {
  /** The messages that are replaced, and the latest ones, which stay unchanged. */
  older: LLMMessage[]
  recent: LLMMessage[]
  /** The maximum number of tokens for the messages of a request. */
  room: number
  workspacePath: string
  /** The instructions of the user and of the current step. They are kept whole. */
  instructions: string[]
  /** Other facts about the task, the most important first. */
  facts: string[]
  /** The files that were read or written, the latest last. */
  files: ReadFile[]
  /** What the model has written down for itself; empty if it wasn't asked or gave no answer. */
  notes: string
  /** Contains the replaced messages. */
  record?: ConversationRecord
}

/**
 * The share of the available tokens for each part. Most of it remains free for later rounds. `talk` includes `said`,
 * the words of the user.
 */
const shares = { recent: 0.1, said: 0.25, talk: 0.35, facts: 0.07, files: 0.07 }
const maxFileNames = 30
const maxChangedNames = 8

/** Splits a conversation into the messages to be replaced and the latest ones. The system prompt is in neither. */
export function splitHistory(messages: LLMMessage[], room: number): Pick<History, 'older' | 'recent'> {
  const talk = messages.slice(1)
  const start = startOfRecent(talk, room * shares.recent)
  return { older: talk.slice(0, start), recent: talk.slice(start) }
}

/**
 * Returns the message that replaces the older part of a conversation: what the user has said, what came of it, the
 * model's notes, current facts, and recently used files.
 */
export function compactHistory(given: History): LLMMessage {
  const { older, recent, instructions, facts, files, record } = given
  const sizeOfRecent = recent.reduce((sum, message) => sum + tokensOf(message), 0)
  const left = Math.max(0, given.room - sizeOfRecent - tokensIn(instructions))
  const room = Math.min(given.room, left * 1.6) // the shares add up to less than 1 / 1.6
  const history = { ...given, room }
  const notes = history.notes || (older.findLast(({ notes }) => notes)?.notes ?? '')
  const exchanges = exchangesOf(older, recent[0])
  const sections = [
    '【前面的对话太长，已经整理成下面的内容。工具的结果不在这里了，需要时重新读取。】',
    record && `完整的记录可以用 content-search 搜索，也可以按行读取，都在这个目录：${record.folder}`,
    '## 到现在为止的对话，最早的在前。用户说的都仍然有效，除非后来改了主意',
    ...talkFor(exchanges, notes, history),
    notes && `## 你给自己写的笔记\n${notes}`,
    ...instructions,
    ...fitting(facts, room * shares.facts),
    filesFor(files, recent, room * shares.files),
  ]
  const content = sections.filter(Boolean).join('\n\n')
  const summary = {
    said: exchanges.flatMap(({ said }) => said),
    done: exchanges.flatMap(({ done }) => done),
  }
  return { role: 'user', content, summary, exchanges, ...(notes && { notes }) }
}

/**
 * Returns the index of the first message that is kept unchanged. Calls stay together with their results, and the latest
 * ones are always kept.
 */
function startOfRecent(talk: LLMMessage[], room: number): number {
  const latestCalls = talk.findLastIndex(({ tool_calls: calls = [] }) => calls.length > 0)
  let start = latestCalls < 0 ? Math.max(0, talk.length - 1) : latestCalls
  let left = room - talk.slice(start).reduce((sum, message) => sum + tokensOf(message), 0)
  for (const [at, message] of [...talk.slice(0, start).entries()].toReversed()) {
    left -= tokensOf(message)
    if (left < 0) break
    if (message.role !== 'tool') start = at
  }
  return start
}

/**
 * Returns a text for each exchange. All of them are whole if there is room. Otherwise, steps of the work are dropped
 * first, and then the longest texts are cut.
 */
function talkFor(exchanges: Exchange[], notes: string, { room, record, workspacePath }: History): string[] {
  const files = record?.files()
  const cutter = (texts: string[], room: number) => {
    const length = commonLength(texts, room)
    return (text: string) => cutText(text, length, files)
  }
  const allSaid = exchanges.flatMap(({ said }) => said)
  const cutSaid = cutter(allSaid, room * shares.said)
  const left = room * shares.talk - tokensIn([...allSaid.map(cutSaid), notes])
  const shown = withoutOldSteps(exchanges, left)
  const cutDone = cutter(
    shown.flatMap(({ done }) => done),
    left,
  )
  const isTight = shown !== exchanges
  const texts = shown.map(({ said, done, changed = [] }) => {
    const words = said.length > 0 ? `【用户】${said.map(cutSaid).join('\n')}` : ''
    const parts = [
      words,
      done.length > 0 && `【你】${done.map(cutDone).join('\n')}`,
      changed.length > 0 && !isTight && `（改动：${nameFiles(changed, workspacePath, maxChangedNames)}）`,
    ]
    return { words, whole: parts.filter(Boolean).join('\n') }
  })
  return fittingTalk(texts, room * (shares.talk + 0.1))
}

/** Drops the oldest steps of unfinished work until the rest fits. Answers are kept. */
function withoutOldSteps(exchanges: Exchange[], room: number): Exchange[] {
  let excess = tokensIn(exchanges.flatMap(({ done }) => done)) - room
  if (excess <= 0) return exchanges
  const isKept = (step: string) => {
    if (excess <= 0) return true
    excess -= estimateTokens(step)
    return false
  }
  return exchanges.map((one) => (one.done.length > 1 ? { ...one, done: one.done.filter(isKept) } : one))
}

const minLength = 40

/** Returns the length to which the longest texts must be cut so that all of them fit. */
function commonLength(texts: string[], room: number): number {
  let length = Math.max(0, ...texts.map((text) => text.length))
  while (length > minLength && tokensIn(texts.map((text) => text.slice(0, length))) > room) length *= 0.9
  return Math.floor(length)
}

const tokensIn = (texts: string[]) => texts.reduce((sum, text) => sum + estimateTokens(text), 0)

interface ExchangeText {
  /** What the user has said. */
  words: string
  whole: string
}

/** Leaves out the oldest results until the exchanges fit, and only then words of the user. */
function fittingTalk(exchanges: ExchangeText[], room: number): string[] {
  let excess = tokensIn(exchanges.map(({ whole }) => whole)) - room
  let shortened = 0
  const texts = exchanges.map(({ words, whole }, at) => {
    if (excess <= 0 || at === exchanges.length - 1) return whole
    excess -= estimateTokens(whole) - estimateTokens(words)
    shortened++
    return words
  })
  return [
    ...(shortened > 0 ? [`（最早的 ${shortened} 段只列出用户的话，你的答复在记录里）`] : []),
    ...firstAndLatest(texts.filter(Boolean), room),
  ]
}

/** Returns the first text, which often contains the rules for all that follows, and the latest ones that fit. */
function firstAndLatest(texts: string[], room: number): string[] {
  let size = estimateTokens(texts[0] ?? '')
  const last = texts.length - 1
  const tooMany = texts.findLastIndex((text, at) => at > 0 && (size += estimateTokens(text)) > room)
  const dropped = Math.min(tooMany, last - 1)
  return dropped > 0
    ? [texts[0]!, `（接下来的 ${dropped} 段只在记录里）`, ...texts.slice(dropped + 1)]
    : texts
}

/** Returns the texts that fit, the first ones first. */
function fitting(texts: string[], room: number): string[] {
  let left = room
  return texts.filter((text) => {
    const size = estimateTokens(text)
    const fits = size <= left
    if (fits) left -= size
    return fits
  })
}

/**
 * Returns the current contents of the recently used files, and the names of the others, so that the model can read them
 * again.
 */
function filesFor(files: ReadFile[], recent: LLMMessage[], room: number): string {
  const calls = recent
    .flatMap(({ tool_calls: calls = [] }) => calls.map((call) => call.function.arguments))
    .join('\n')
  const others = files.filter(({ path }) => !calls.includes(basename(path))).toReversed()
  const kept = fitting(
    others.filter(({ content }) => content.trim()).map(({ path, content }) => `--- ${path} ---\n${content}`),
    room,
  )
  const isKept = ({ path }: ReadFile) => kept.some((text) => text.startsWith(`--- ${path} ---\n`))
  const names = others.filter((file) => !isKept(file)).map(({ path }) => path)
  return [
    kept.length > 0 && `## 最近用过的文件现在的内容\n${kept.join('\n\n')}`,
    names.length > 0 && `读写过的其他文件，需要时重新读取：${names.slice(0, maxFileNames).join('、')}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}
