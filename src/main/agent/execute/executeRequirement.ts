/*
 * Handles one requirement of a plan per call and returns the state changes that follow. It picks
 * the next requirement that isn't done, checks its dependencies, runs the loop on it and turns the
 * loop's end into a status: done, failed or pending again. The index in the returned state steers
 * the next call: one further after success or a skip, unchanged for another attempt, and past the
 * end when nothing is left to start.
 */
import type { Requirement } from '../../../shared/agent/work'
import { messageOf } from '../../../shared/result'
import type { LLMMessage } from '../../models/request/types'
import type { ReactLoopResult } from '../loop/executeReactLoop'
import { requirementPrompt, stepLines } from '../prompts/requirementPrompt'
import type { AgentNode, NodeContext } from '../task/nodes'
import { reportErrorToUser } from '../task/questions/questions'
import type { AgentState, StateUpdate } from '../task/state/AgentState'
import { changeRequirement } from '../task/state/changeRequirement'
import type { StreamingManager } from '../task/stream/StreamingManager'
import { declarationOf } from '../outcome/declaration'
import { describeOpenTasks } from '../outcome/judgeEnding'
import { missingPlannedFiles } from '../verify/problems/missingPlannedFiles'
import { runLoop } from './runLoop'

/** Works on the next open requirement. If it can't be finished, it is skipped, so that the others can be. */
export const executeRequirement: AgentNode = async (state, context) => {
  const { requirements } = state
  // Entries before the current index are not looked at again, so a skipped requirement stays
  // behind.
  const at = requirements.findIndex(
    ({ status }, index) => index >= state.currentRequirementIndex && status !== 'done',
  )
  const requirement = requirements[at]
  const iterationCount = state.iterationCount + 1
  // If nothing is found, at is -1 and the lookup gives undefined. The index then moves past the
  // end.
  if (!requirement) return { currentRequirementIndex: requirements.length, iterationCount }
  // A dependency index that doesn't exist counts as unmet too, and is named by its number in the
  // reason.
  const unmet = requirement.dependencies.filter((other) => requirements[other]?.status !== 'done')
  if (unmet.length > 0) {
    const names = unmet.map((other) => requirements[other]?.title ?? `索引 ${other}`)
    const reason = `依赖的需求未完成（${names.join(', ')}）`
    // The skipped requirement becomes failed, so others that depend on it are skipped in their
    // turn.
    return { ...skipRequirement(requirements, at, { reason }, context), iterationCount }
  }
  return { ...(await workOnRequirement(state, at, requirement, context)), iterationCount }
}

async function workOnRequirement(
  state: AgentState,
  at: number,
  requirement: Requirement,
  context: NodeContext,
): Promise<StateUpdate> {
  const { stream } = context
  // The state itself keeps the old status; the changed list goes to the loop and into the results
  // below.
  const requirements = changeRequirement(state.requirements, at, { status: 'running' })
  const place = `${at + 1}/${requirements.length}`
  stream.emitStatus('executing', `📋 执行需求 ${place}：${requirement.title}`)
  announce(requirement, place, stream)
  const task = { ...state, requirements, currentRequirementIndex: at }
  const { loop, update } = await runLoop(task, promptsFor(state, requirement, place), context)
  if (loop.failure)
    return { ...update, ...(await askHowToContinue(state, at, messageOf(loop.failure), context)) }
  // The user's message didn't answer the plan's question, so the plan keeps waiting.
  if (state.isReply && state.iterationCount === 0 && declarationOf(loop.toolRecords)?.kind === 'answered')
    return { ...update, currentRequirementIndex: requirements.length }
  const left = reasonLeftOpen(loop)
  if (left) return { ...update, ...skipRequirement(requirements, at, left, context) }
  // A planned file may have been written while an earlier requirement was worked on, so the older
  // records count as well.
  const records = [...state.toolExecutions, ...loop.toolRecords]
  const missingFiles = await missingPlannedFiles([requirement], records, loop.workspacePath)
  // Missing files don't prevent the status done. They are noted on the requirement, and those that
  // depend on it may still start.
  const isWhole = missingFiles.length === 0
  const verdict = isWhole ? '做完了' : `结束了，但计划里的 ${missingFiles.join('、')} 不存在`
  stream.emitOperation(`${isWhole ? '✅' : '⚠️'} 需求 ${place}：${requirement.title} ${verdict}`)
  return {
    ...update,
    requirements: changeRequirement(requirements, at, {
      status: 'done',
      ...(!isWhole && { missingFiles }),
    }),
    currentRequirementIndex: at + 1,
  }
}

type OpenReason = Pick<Requirement, 'reason' | 'need'>

/** Returns why the model or the program ended the loop before the requirement was done; undefined if it was done. */
function reasonLeftOpen({ stop, toolRecords }: ReactLoopResult): OpenReason | undefined {
  // A stop by the program outweighs whatever the model declared.
  if (stop) return { reason: stop }
  const declared = declarationOf(toolRecords)
  if (declared?.kind !== 'incomplete') return undefined
  const { tasks, need } = declared
  // A question to the user serves as the reason; otherwise the open tasks are joined into one
  // line.
  return { reason: need ?? describeOpenTasks(tasks).join('；'), need }
}

/** Asks the user how to continue with a requirement that failed with an error. */
async function askHowToContinue(
  { requirements }: AgentState,
  at: number,
  reason: string,
  context: NodeContext,
): Promise<StateUpdate> {
  const { stream, decisionMgr } = context
  stream.emitOperation(`❌ 需求 ${at + 1} 执行异常：${reason}`)
  const title = requirements[at]?.title ?? ''
  const answer = await reportErrorToUser(decisionMgr, reason, `需求「${title}」`)
  // Skipping moves on to the next requirement, while aborting marks this one failed and leaves the
  // index alone.
  if (answer.action === 'skip') return skipRequirement(requirements, at, { reason }, context)
  if (answer.action === 'abort')
    return {
      requirements: changeRequirement(requirements, at, { status: 'failed', reason }),
      humanInterventionAction: 'abort',
    }
  // Any other answer sets the requirement back to pending at the same index, so the next call
  // tries it again. With modify, the user's text goes along as guidance.
  return {
    requirements: changeRequirement(requirements, at, { status: 'pending' }),
    currentRequirementIndex: at,
    ...(answer.action === 'modify' && {
      humanInterventionAction: 'guide',
      humanInterventionGuidance: answer.choiceText,
    }),
  }
}

function skipRequirement(
  requirements: Requirement[],
  at: number,
  left: OpenReason,
  { stream }: NodeContext,
): StateUpdate {
  stream.emitOperation(`⏭️ 需求「${requirements[at]?.title}」先跳过：${left.reason}`)
  // An old question is cleared first and comes back only if left carries one. Otherwise a
  // requirement skipped for a missing dependency would still seem to wait for a reply.
  return {
    requirements: changeRequirement(requirements, at, { status: 'failed', need: undefined, ...left }),
    currentRequirementIndex: at + 1,
  }
}

/**
 * Returns the prompt for a requirement. It is omitted if the model already knows the text: for the goal itself, and for
 * a requirement that waited for the user's reply.
 */
function promptsFor(state: AgentState, requirement: Requirement, place: string): LLMMessage[] {
  const { goal, isReply, iterationCount } = state
  const { description, steps = [] } = requirement
  // Holds only in the first iteration after a reply, and only for a requirement that has a
  // question.
  const wasTold = isReply && iterationCount === 0 && requirement.need !== undefined
  if (wasTold || (description === goal && steps.length === 0)) return []
  return [{ role: 'user', content: requirementPrompt(requirement, place) }]
}

function announce({ title, steps = [] }: Requirement, place: string, stream: StreamingManager): void {
  // A single requirement without steps would only repeat the goal, so no heading is shown.
  if (place === '1/1' && steps.length === 0) return
  stream.emitStream(`\n## 📋 需求 ${place}：${title}\n\n${stepLines(steps).join('\n')}\n\n`, 'execute')
}
