import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { formatReadFileSnapshot } from '../../memory/taskFileCache'
import { chooseFiles, type Interests, isChanged, isNamed, type KeptFile, type ReadFile } from './chooseFiles'
import { isSummary, summaryOf } from './summaryOf'

interface History extends Partial<Interests> {
  messages: LLMMessage[]
  /** How many of the newest messages stay as they are. */
  keep?: number
  /** What the task has read or written, the latest last. */
  readFiles?: ReadFile[]
  /** The folder that the last `cd` has set. */
  currentFolder?: string
  /** The tokens that the messages of a request may take, where that is known. */
  room?: number
}

const contentsTitle =
  '[已读文件内容（与上方快照清单配套：快照里的 ✏️/📖 标注说明这些内容的新鲜度与可用性；超长文件已分片完整投喂未截断）]'
const snapshotTitle = '[已读文件快照'
const folderTitle = '[当前目录]'
const pieceLength = 6000
const tokensOfSnapshotLine = 80
const mostListed = 40

/**
 * A shorter form of a conversation: its rules, its goal, the files that it knows, a summary, and its newest messages.
 * An earlier such form goes up in it, so that the tenth is no longer than the second.
 */
export function compactHistory({
  messages,
  keep = 12,
  readFiles = [],
  changedPaths = [],
  wanted = '',
  currentFolder,
  room = Infinity,
}: History): { compressed: LLMMessage[]; compacted: boolean } {
  const talk = messages.filter(({ role }) => role !== 'system')
  const start = startOfRecent(talk, keep, room / 6)
  const older = talk.slice(0, start)
  const goal = older.find((message) => message.role === 'user' && textOf(message).trim() !== '')
  const summarised = older.filter((message) => message !== goal)
  const isShort = room === Infinity ? messages.length <= keep + 4 : summarised.length === 0
  if (isShort) return { compressed: messages, compacted: false }
  const interests = { changedPaths, wanted }
  const kept = chooseFiles(readFiles, interests, room / 5)
  const listed = readFiles.slice(-Math.ceil(Math.min(mostListed, room / 12 / tokensOfSnapshotLine)))
  const texts = [
    kept.length > 0 ? `${contentsTitle}\n${kept.flatMap(piecesOf).join('\n\n')}` : '',
    snapshotOf(listed, kept, interests),
    summaryOf(summarised, messages.find(isSummary), room / 12),
    currentFolder ? `${folderTitle} ${currentFolder}：命令和相对路径从这里开始` : '',
  ]
  const compressed = [
    ...standing(messages),
    ...(goal ? [goal] : []),
    ...texts.filter(Boolean).map((content): LLMMessage => ({ role: 'system', content })),
    ...talk.slice(start),
  ]
  return { compressed, compacted: true }
}

/** Calls stay together with their results, and the latest ones stay however long they are. */
function startOfRecent(talk: LLMMessage[], keep: number, room: number): number {
  const starts = talk.flatMap(({ role }, at) => (role === 'tool' ? [] : [at]))
  const latest = talk.findLastIndex(({ tool_calls: calls }) => calls && calls.length > 0)
  const first = starts.findLast((at) => at <= Math.max(0, talk.length - keep)) ?? 0
  const size = (from: number) => talk.slice(from).reduce((sum, message) => sum + tokensOf(message), 0)
  const last = latest < 0 ? talk.length - 1 : latest
  return starts.find((at) => at >= first && (at >= last || size(at) <= room)) ?? first
}

/** The standing rules and, of prompts that each run of the loop adds, the last. */
function standing(messages: LLMMessage[]): LLMMessage[] {
  const talkStart = messages.findIndex(({ role }) => role !== 'system')
  const isOwn = (message: LLMMessage) =>
    isSummary(message) ||
    [contentsTitle, snapshotTitle, folderTitle].some((title) => textOf(message).startsWith(title))
  const rules = messages.filter((message) => message.role === 'system' && !isOwn(message))
  const first = rules.filter((message) => talkStart < 0 || messages.indexOf(message) < talkStart)
  return [...first, ...rules.slice(first.length).slice(-1)]
}

function piecesOf({ path, content, isWhole }: KeptFile): string[] {
  const count = Math.max(1, Math.ceil(content.length / pieceLength))
  const pieces = Array.from({ length: count }, (_, at) => {
    const mark = count > 1 ? `（完整代码第 ${at + 1}/${count} 片，请拼接所有分片得到完整文件）` : ''
    return `--- ${path} ${mark}---\n${content.slice(at * pieceLength, (at + 1) * pieceLength)}`
  })
  return isWhole ? pieces : [...pieces, `（${path} 太长，后面的内容没有保留：需要时用 file-read 分页读取）`]
}

function snapshotOf(files: ReadFile[], kept: KeptFile[], interests: Interests): string {
  const retained = new Set(kept.filter(({ isWhole }) => isWhole).map(({ path }) => path))
  return formatReadFileSnapshot(
    files.map((file) => {
      const contentRetained = retained.has(file.path)
      const changed = contentRetained && isChanged(file, interests) // else its content would be said to follow
      return {
        path: file.path,
        changed,
        contentRetained,
        relevant: !changed && isNamed(file, interests.wanted),
      }
    }),
  )
}
