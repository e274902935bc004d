import type { EarlierMessage } from '../../../shared/agent/taskRequest'
import type { LLMMessage } from '../../models/request/types'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'
import { howDoesItEnd } from '../prompts/closingMessages'
import type { FileTimes, StoredTurn } from '../task/turn/TurnFiles'

export interface History {
  messages: LLMMessage[]
  /** The files that the model knows, as they were when it last worked. */
  files: FileTimes
  /** Where its last command has ended, unless in the workspace. */
  folder?: string
  /** The workspaces and other folders that the user has opened to the conversation. */
  openFolders: string[]
  /** When it last ended its work; unknown after a turn that was cut off. */
  endedAt?: number
  /** Its last turn was stopped, or failed. */
  isBrokenOff: boolean
}

const unknownOutcome =
  '任务在这个操作进行时中断了：它可能没有执行，也可能只完成了一部分。先核对现状，再决定是否重做。'

/**
 * What the model has seen of a conversation, put together from the messages that stand in it now. Where no turn is
 * stored, the message's own words do. A compaction holds as long as all messages that it covers are still there.
 */
export async function readHistory(
  said: readonly EarlierMessage[],
  readTurn: (taskId: string) => Promise<StoredTurn | undefined>,
): Promise<History> {
  const parts: LLMMessage[][] = []
  let files: FileTimes = {}
  const openFolders = new Set<string>()
  let folder: string | undefined
  let endedAt: number | undefined
  let isBrokenOff = false
  for (let at = said.length - 1; at >= 0; at--) {
    const { taskId, role, content } = said[at]!
    const turn = taskId ? withoutQuestion(await readTurn(taskId)) : undefined
    if (!turn || turn.messages.length === 0) {
      if (content.trim()) parts.push([role === 'user' ? { role, content, said: content } : { role, content }])
      continue
    }
    if (parts.length === 0) {
      ;({ folder, endedAt } = turn)
      isBrokenOff = lacksEnd(turn.messages)
    }
    files = { ...turn.files, ...files }
    for (const open of turn.openFolders ?? []) openFolders.add(open)
    if (said[at - 1]?.role === 'user') at-- // the turn begins with what the user said
    if (isAskedAgain(turn.messages, parts.at(-1))) continue
    const { compaction, messages } = turn
    if (compaction && isAllOf(said.slice(0, at), compaction.covers)) {
      parts.push(withOutcomes([...compaction.messages, ...messages.slice(compaction.ownMessages)]))
      break
    }
    parts.push(withOutcomes(messages))
  }
  const messages = parts.toReversed().flat()
  return { messages, files, folder, openFolders: [...openFolders], endedAt, isBrokenOff }
}

/** A turn that was stopped while the program asked how it ends has its answer all the same. */
function withoutQuestion(turn?: StoredTurn): StoredTurn | undefined {
  const isAsked = turn?.messages.at(-1)?.content === howDoesItEnd
  return isAsked ? { ...turn, messages: turn.messages.slice(0, -1) } : turn
}

/** Whether a turn got no answer at all, and the turn after it repeats its question. */
const isAskedAgain = ([first, ...rest]: LLMMessage[], next: LLMMessage[] = []): boolean =>
  rest.length === 0 && first?.said !== undefined && first.said === next[0]?.said

/** Neither an answer nor a closing call ends the turn. */
function lacksEnd(turn: LLMMessage[]): boolean {
  const last = turn.at(-1)
  if (last?.role === 'assistant' && !last.tool_calls?.length) return last.isBrokenOff === true
  const calls = turn.findLast(({ tool_calls: calls }) => calls?.length)?.tool_calls ?? []
  return !calls.some((call) => CLOSING_TOOLS.has(call.function.name))
}

const isAllOf = (said: readonly EarlierMessage[], ids: string[]): boolean =>
  said.length === ids.length && said.every(({ id }, at) => id === ids[at])

/** Nobody saw how the calls ended that ran when the program was cut off. */
function withOutcomes(messages: LLMMessage[]): LLMMessage[] {
  const last = messages.findLastIndex(({ tool_calls: calls = [] }) => calls.length > 0)
  const answered = new Set(messages.slice(last + 1).map(({ tool_call_id: id }) => id))
  const open = messages[last]?.tool_calls?.filter(({ id }) => !answered.has(id)) ?? []
  const outcomes = open.map(({ id }): LLMMessage => ({
    role: 'tool',
    tool_call_id: id,
    content: unknownOutcome,
  }))
  return [...messages, ...outcomes]
}
