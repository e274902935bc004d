import type { EarlierMessage } from '../../../shared/agent/taskRequest'
import type { LLMMessage } from '../../models/request/types'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'
import { askHowTurnEnds } from '../prompts/closingMessages'
import type { FileTimes, StoredTurn } from '../task/turn/TurnFiles'

export interface History {
  messages: LLMMessage[]
  /** The files that the model knows, with their modification times at its last turn. */
  files: FileTimes
  /** The working directory after the last command, if it isn't the workspace. */
  folder?: string
  /** The workspaces and other folders that the user has allowed in the conversation. */
  openFolders: string[]
  /** When the last turn ended; undefined if it was interrupted. */
  endedAt?: number
  /** The model was told of the changes until then. */
  toldAt?: number
  /** The last turns, if they were stopped or have failed. */
  stoppedTasks: string[]
}

type Question = Pick<LLMMessage, 'said' | 'images'>

const unknownOutcome =
  '任务在这个操作进行时中断了：它可能没有执行，也可能只完成了一部分。先核对现状，再决定是否重做。'

/**
 * Rebuilds the model's view of a conversation from its current messages. If a turn isn't stored, the visible text of
 * the message is used. A summary is used only if all messages that it covers still exist. An unanswered turn is left
 * out if `next`, the user's new message, or the turn after it repeats its question. So whatever it told is told again.
 */
export async function readHistory(
  said: readonly EarlierMessage[],
  readTurn: (taskId: string) => Promise<StoredTurn | undefined>,
  next: Question,
): Promise<History> {
  const parts: LLMMessage[][] = []
  let files: FileTimes = {}
  const openFolders = new Set<string>()
  let folder: string | undefined
  let endedAt: number | undefined
  let toldAt: number | undefined
  const stoppedTasks: string[] = []
  for (let at = said.length - 1; at >= 0; at--) {
    const { taskId, role, content } = said[at]!
    const turn = taskId ? withoutQuestion(await readTurn(taskId)) : undefined
    if (!turn || turn.messages.length === 0) {
      if (content.trim()) parts.push([role === 'user' ? { role, content, said: content } : { role, content }])
      continue
    }
    for (const open of turn.openFolders ?? []) openFolders.add(open)
    if (said[at - 1]?.role === 'user') at-- // the stored turn already contains the user's message
    const isRepeated = isAskedAgain(turn.messages, parts.length > 0 ? parts.at(-1)![0] : next)
    if (isRepeated && !turn.compaction) continue // a summary costs a request, so it is kept
    if (parts.length === 0) ({ folder, endedAt } = turn)
    // Each part so far is a stopped turn.
    if (parts.length === stoppedTasks.length && isUnfinished(turn.messages)) stoppedTasks.push(taskId!)
    toldAt ??= turn.beganAt ?? turn.endedAt
    files = { ...turn.files, ...files }
    const { compaction, messages } = turn
    if (compaction && hasExactlyIds(said.slice(0, at), compaction.covers)) {
      parts.push(withOutcomes([...compaction.messages, ...messages.slice(compaction.ownMessages)]))
      break
    }
    parts.push(withOutcomes(messages))
  }
  const messages = parts.toReversed().flat()
  return { messages, files, folder, openFolders: [...openFolders], endedAt, toldAt, stoppedTasks }
}

/** Removes an unanswered question how the turn ends. The turn has an answer all the same. */
function withoutQuestion(turn?: StoredTurn): StoredTurn | undefined {
  const isAsked = turn?.messages.at(-1)?.content === askHowTurnEnds
  return isAsked ? { ...turn, messages: turn.messages.slice(0, -1) } : turn
}

/** Whether a turn got no answer at all, and the turn after it repeats its question with the same images. */
const isAskedAgain = ([first, ...rest]: LLMMessage[], next?: Question): boolean =>
  rest.length === 0 &&
  first?.said !== undefined &&
  first.said === next?.said &&
  first.images?.length === next.images?.length

/** Whether the turn has neither an answer nor a closing call at its end. */
function isUnfinished(turn: LLMMessage[]): boolean {
  const last = turn.at(-1)
  if (last?.role === 'assistant' && !last.tool_calls?.length) return last.isBrokenOff === true
  const calls = turn.findLast(({ tool_calls: calls }) => calls?.length)?.tool_calls ?? []
  return !calls.some((call) => CLOSING_TOOLS.has(call.function.name))
}

const hasExactlyIds = (said: readonly EarlierMessage[], ids: string[]): boolean =>
  said.length === ids.length && said.every(({ id }, at) => id === ids[at])

/** Adds results for calls that were running when the program was interrupted, saying that their outcome is unknown. */
export function withOutcomes(messages: LLMMessage[]): LLMMessage[] {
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
