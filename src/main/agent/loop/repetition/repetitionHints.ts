/*
 * Looks for repetition in the latest tool calls and words a hint about it. Before a round, calls
 * are grouped by tool and then by file or signature; after a batch, by signature alone. Both ways
 * count with `mostFrequent` and return undefined when there is nothing to say. Neither changes the
 * call memory, so `stuckReported` is only read here and has to be set elsewhere.
 */
import type { CallMemory, RecentToolCall } from '../../calls/CallMemory'
import { FILE_WRITE_TOOLS, SHELL_TOOL } from '../../../tools/registry/toolNames'
import {
  getsNowhere,
  readsMissingFile,
  repeatedCommand,
  repeatsDoneWork,
  repeatsFailingCommand,
  repeatsSameCall,
  rereadsFile,
  rewritesOneFile,
} from '../../prompts/corrections/repetitionMessages'

/** What the model is told, and what the user is told of it. */
export interface Hint {
  order: string
  notice: string
}

/**
 * With `tooOften` at 3, the leading tool has to make up more than half of these five calls. They
 * need not follow one another directly.
 */
const warnedWindow = 5
const hintedWindow = 6
const fewestCalls = 4
const tooOften = 3
/** In the first rounds a model may well look at the same thing again. */
const firstHintedRound = 6
const READ_TOOL = 'file-read'

/** Before a round: the model keeps to one tool, and gets no further with it. */
export function repetitionWarning(recent: readonly RecentToolCall[]): Hint | undefined {
  if (recent.length < fewestCalls) return undefined
  const calls = recent.slice(-warnedWindow)
  const top = mostFrequent(calls.map(({ name }) => name))
  if (!top) return undefined
  const own = calls.filter(({ name }) => name === top.key)
  const isWriting = FILE_WRITE_TOOLS.has(top.key)
  const file = isWriting ? mostFrequent(own.flatMap(fileOf)) : undefined
  // Writes count by file, other tools by call. Writes to `a`, `b`, `c` and `d` give 1 and no
  // warning, and writes that name no file give 0.
  const count = isWriting ? (file?.count ?? 0) : top.count
  // For tools that don't write, this tells repetition from varied work: four different commands
  // give 1, which is below the 2 needed.
  const repeated = mostFrequent(own.map(({ signature }) => signature))
  // Three files read, or install, build and test in a row: that is work.
  if (count < tooOften || (!isWriting && (repeated?.count ?? 0) < 2)) return undefined
  // Covers every call of the tool, while `count` covers only the leading file when writing. Three
  // good writes of `a` and one of `b` give 4 against 3, so `hasSucceeded` is false.
  const succeeded = own.filter(({ success }) => success).length
  const order = warningText({
    tool: top.key,
    count,
    calls,
    file,
    repeated,
    hasSucceeded: succeeded === count,
  })
  return {
    order: order + (top.key === READ_TOOL ? rereadNote(own) : ''),
    notice: `⚠️ 检测到连续调用 "${top.key}" ${count} 次（成功 ${succeeded} 次），已注入策略切换提示`,
  }
}

interface Repetition {
  tool: string
  count: number
  calls: RecentToolCall[]
  /**
   * Set only for tools that write, which `warningText` relies on to tell rewriting from other
   * repetition.
   */
  file?: Frequent
  repeated?: Frequent
  hasSucceeded: boolean
}

function warningText({ tool, count, calls, file, repeated, hasSucceeded }: Repetition): string {
  if (hasSucceeded && file) return rewritesOneFile(file.key, file.count)
  if (hasSucceeded) return repeatsDoneWork(calls.length, tool, count)
  // From here on not all counted calls have succeeded. Only a shell command is quoted back to the
  // model; other tools get the general text.
  if (tool !== SHELL_TOOL || !repeated) return getsNowhere(calls.length, tool, count)
  // The signature is only a key for counting, so the readable command is taken from the first call
  // that has it, and cut to 100 characters.
  const command = calls.find(({ signature }) => signature === repeated.key)?.args.command
  const note = repeatedCommand(String(command).slice(0, 100), repeated.count)
  return repeatsFailingCommand(calls.length, count, note)
}

function rereadNote(reads: RecentToolCall[]): string {
  // Counts paths rather than signatures, so reads of one file add up even if their other arguments
  // differ.
  const file = mostFrequent(reads.flatMap(fileOf))
  return file && file.count >= 2 ? rereadsFile(file.key, file.count) : ''
}

/** After a batch: the model reads what isn't there, or makes the very same call again and again. */
export function repetitionHint(
  { recentToolCalls, stuckReported }: Pick<CallMemory, 'recentToolCalls' | 'stuckReported'>,
  round: number,
): Hint | undefined {
  const calls = recentToolCalls.slice(-hintedWindow)
  const reads = calls.filter(({ name }) => name === READ_TOOL)
  const failing = reads.filter(({ signature }) =>
    reads.some((read) => read.signature === signature && !read.success),
  )
  const missing = mostFrequent(failing.map(({ signature }) => signature))
  // Stands before the checks on the round and on `stuckReported`, so this hint can appear early
  // and also after the model was told that it is stuck.
  if (missing && missing.count >= 2)
    return {
      order: readsMissingFile(missing.count),
      notice: `🚫 检测到 ${missing.count} 次重复读取同一不存在文件，已注入搜索引导`,
    }
  if (stuckReported || round < firstHintedRound || recentToolCalls.length < fewestCalls) return undefined
  // The tool name is part of the key because two tools can take equal arguments, such as reading
  // and writing the same path.
  const same = mostFrequent(calls.map(({ name, signature }) => `${name}::${signature}`))
  if (!same || same.count < tooOften) return undefined
  return {
    order: repeatsSameCall(same.count),
    notice: `💡 AI 完全重复同一工具调用 ${same.count} 次，已注入策略提示`,
  }
}

/**
 * Gives a list of one path or none, so that `flatMap` leaves out calls that name no file.
 */
function fileOf({ args }: RecentToolCall): string[] {
  const file = args.path ?? args.filePath
  return typeof file === 'string' && file ? [file] : []
}

interface Frequent {
  key: string
  count: number
}

/** Of equals the first. */
function mostFrequent(keys: string[]): Frequent | undefined {
  const counts = new Map<string, number>()
  for (const key of keys) counts.set(key, (counts.get(key) ?? 0) + 1)
  let top: Frequent | undefined
  // A `Map` keeps the order of insertion, and the strict comparison lets the earlier key win a
  // tie. With `>=` the later one would win. An empty list gives undefined.
  for (const [key, count] of counts) if (!top || count > top.count) top = { key, count }
  return top
}
