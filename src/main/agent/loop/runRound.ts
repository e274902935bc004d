import { askModel } from './askModel'
import { closeByAnswer } from './closing/closeByAnswer'
import { hearAnswer } from './hearAnswer'
import type { LoopRun } from './LoopRun'
import { type LoopState, withMessage } from './LoopState'
import { orient, withOpenFolders } from './orientation/orient'
import { repetitionWarning } from './repetition/repetitionHints'
import { requestOf } from './requestOf'
import { runCalls } from './runCalls'
import { stopAfterRound } from './stopRules'
import { streamGroups } from './streamGroups'

/** One request to the model, and what follows from its answer. */
export async function runRound(before: LoopState, given: LoopRun): Promise<LoopState> {
  const warned = warnOfRepetition({ ...before, idleRounds: before.idleRounds + 1 }, given)
  const ready = await orient(warned, given)
  const run = withOpenFolders(given, ready)
  const answer = await askModel({
    ...run,
    conversation: requestOf(ready, run),
    tools: run.toolRegistry.getToolDefinitions(),
    groups: streamGroups(ready, run),
    isReply: ready.awaitsClosing,
  })
  const heard = hearAnswer(ready, answer, run)
  const respond = answer.calls.length > 0 ? runCalls : closeByAnswer
  return stopAfterRound(await respond(heard.state, heard.answer, run), run)
}

function warnOfRepetition(state: LoopState, { stream }: LoopRun): LoopState {
  if (state.continuations > 0) return state // a text that was cut off goes on first
  const warning = repetitionWarning(state.memory.recentToolCalls)
  if (!warning) return state
  stream.emitOperation(warning.notice)
  return withMessage(state, { role: 'system', content: warning.order })
}
