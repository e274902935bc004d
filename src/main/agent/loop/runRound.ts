import { askModel } from './askModel'
import { closeByAnswer, mayAskAgain } from './closing/closeByAnswer'
import { countUsage } from './countUsage'
import { type LoopRun, withOpenFolders } from './LoopRun'
import type { LoopState } from './LoopState'
import { prepareRequest } from './orientation/prepareRequest'
import { runCalls } from './runCalls'
import { stopAfterRound } from './stopRules'
import { streamGroups } from './streamGroups'

/** Sends one request to the model and processes its answer. */
export async function runRound(before: LoopState, given: LoopRun): Promise<LoopState> {
  const ready = await prepareRequest({ ...before, idleRounds: before.idleRounds + 1 }, given)
  const run = withOpenFolders(given, ready)
  const answer = await askModel({
    ...run,
    conversation: [...ready.earlier, ...ready.messages],
    tools: run.toolRegistry.getToolDefinitions(),
    groups: streamGroups(ready, run),
    isReply: ready.awaitsClosing,
    mayContinue: mayAskAgain(ready),
  })
  const respond = answer.calls.length > 0 ? runCalls : closeByAnswer
  return stopAfterRound(await respond(countUsage(ready, answer, run), answer, run))
}
