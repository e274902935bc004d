import { askModel, type ModelAnswer } from './askModel'
import { closeByAnswer, mayAskAgain } from './closing/closeByAnswer'
import { explainUnrunCalls, mustExplainUnrunCalls } from './closing/explainUnrunCalls'
import { countUsage } from './countUsage'
import { type LoopRun, withOpenFolders } from './LoopRun'
import { type LoopState, withMessage } from './LoopState'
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
  const counted = countUsage(ready, answer, run)
  const isExplained = mustExplainUnrunCalls(ready, answer)
  if (answer.calls.length === 0)
    return stopAfterRound(
      isExplained ? explainUnrunCalls(withText(counted, answer)) : await closeByAnswer(counted, answer, run),
    )
  const state = await runCalls(counted, answer, run)
  return stopAfterRound(isExplained && !state.isClosed ? explainUnrunCalls(state) : state)
}

const withText = (state: LoopState, { text }: ModelAnswer) =>
  text.trim() ? withMessage(state, { role: 'assistant', content: text }) : state
