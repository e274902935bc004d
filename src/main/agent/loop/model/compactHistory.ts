import { basename } from 'node:path'
import { estimateTokens } from '../../../../shared/models/estimateTokens'
import { textOf } from '../../../models/request/messageContent'
import type { ConversationSummary, LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'

export interface ReadFile {
  path: string
  content: string
}

interface History {
  /** The system prompt and the whole conversation. */
  messages: LLMMessage[]
  /** The maximum number of tokens for the messages of a request. */
  room: number
  /** Facts about the task, the most important first. */
  facts: string[]
  /** The files that were read or written, the latest last. */
  files: ReadFile[]
}

/** The share of the available tokens for each part of the summary. Most of it remains free for later rounds. */
const shares = { recent: 0.1, said: 0.08, done: 0.06, facts: 0.07, files: 0.07 }
const maxFileNames = 30

/**
 * Returns a shorter version of a conversation: the user's messages, the completed work, current facts, recently used
 * files, and the latest messages unchanged. Undefined if nothing can be shortened.
 */
export function compactHistory({ messages, room, facts, files }: History): LLMMessage[] | undefined {
  const [rules, ...talk] = messages
  const start = startOfRecent(talk, room * shares.recent)
  const older = talk.slice(0, start)
  if (!rules || older.every(({ summary }) => summary)) return undefined
  const recent = talk.slice(start)
  const summary = summaryOf(older)
  const sections = [
    '【前面的对话太长，已经压缩成下面的内容】',
    section(
      '用户说过的话，最早的在前，都仍然有效，除非后来改了主意',
      shortened(summary.said, room * shares.said),
    ),
    section('你已经做过的', latest(shortened(summary.done, room * shares.done), room * shares.done)),
    ...firstFitting(facts, room * shares.facts),
    filesFor(files, recent, room * shares.files),
  ]
  return [rules, { role: 'user', content: sections.filter(Boolean).join('\n\n'), summary }, ...recent]
}

const section = (title: string, lines: string[]): string =>
  lines.length > 0 ? `## ${title}\n${lines.map((line) => `- ${line}`).join('\n')}` : ''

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

/** Summarizes messages. Messages of the program are left out, because they are obsolete. */
function summaryOf(messages: LLMMessage[]): ConversationSummary {
  const said: string[] = []
  const done: string[] = []
  for (const [at, message] of messages.entries()) {
    const { role, summary, tool_calls: calls = [] } = message
    if (summary) {
      said.push(...summary.said)
      done.push(...summary.done)
    }
    if (message.said !== undefined) said.push(...saidIn(message))
    if (role !== 'assistant') continue
    const next = messages.findIndex(({ role }, place) => place > at && role !== 'tool')
    const changed = messages.slice(at, next < 0 ? undefined : next).flatMap(({ changed = [] }) => changed)
    const isAnswer = next < 0 || messages[next]!.role === 'user'
    const text = textOf(message).trim()
    if (changed.length === 0 && !(isAnswer && text)) continue
    const names = changed.length > 0 && `（改动：${[...new Set(changed)].join('、')}）`
    done.push(
      [cut(text || calls.map((call) => call.function.name).join('、'), maxDoneLength), names]
        .filter(Boolean)
        .join(''),
    )
  }
  return { said, done }
}

/** Returns the user's text after the paths of attached images, so that the model can open them again. */
function saidIn({ said = '', images = [] }: LLMMessage): string[] {
  const places = images.length > 0 && `（附图：${images.map(({ path }) => path).join('、')}）`
  return [[places, cut(said.trim(), maxSaidLength)].filter(Boolean).join('')].filter(Boolean)
}

const maxSaidLength = 4000
const maxDoneLength = 600

const cut = (text: string, length: number): string =>
  text.length > length + 20 ? `${text.slice(0, length)}…（后面省略）` : text

const tokensIn = (texts: string[]) => texts.reduce((sum, text) => sum + estimateTokens(text), 0)

/** Shortens the longest texts until all of them fit. */
function shortened(texts: string[], room: number): string[] {
  for (let length = maxSaidLength; length > 100; length /= 2) {
    const shorter = texts.map((text) => cut(text, length))
    if (tokensIn(shorter) <= room) return shorter
  }
  return texts.map((text) => cut(text, 100))
}

function latest(lines: string[], room: number): string[] {
  let size = 0
  return lines.slice(lines.findLastIndex((line) => (size += estimateTokens(line)) > room) + 1)
}

/** Returns the texts that fit, and always the first one. */
function firstFitting(texts: string[], room: number): string[] {
  let left = room
  return texts.filter((text, at) => {
    const size = estimateTokens(text)
    const fits = at === 0 || size <= left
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
  const kept = firstFitting(
    others.filter(({ content }) => content.trim()).map(({ path, content }) => `--- ${path} ---\n${content}`),
    room,
  ).filter((text) => estimateTokens(text) <= room)
  const isKept = ({ path }: ReadFile) => kept.some((text) => text.startsWith(`--- ${path} ---\n`))
  const names = others.filter((file) => !isKept(file)).map(({ path }) => path)
  return [
    kept.length > 0 && `## 最近用过的文件现在的内容\n${kept.join('\n\n')}`,
    names.length > 0 && `读写过的其他文件，需要时重新读取：${names.slice(0, maxFileNames).join('、')}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}
