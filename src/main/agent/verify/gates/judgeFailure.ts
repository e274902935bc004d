import type { AgentState } from '../../task/state/AgentState'
import type { CheckResult } from '../checks/CheckResult'
import { newFailures, wasKnown } from '../project/knownFailures'
import { outputBeforeChanges } from '../project/ownRuns'
import { hasChosenPackages, isInstalled, lacksPackages } from '../project/packages'
import type { ProjectScript } from '../project/projectScripts'
import { tellingPart } from '../checks/tellingPart'
import { asksToRepair } from '../goal/asksToRepair'

interface Failure {
  name: string
  result: CheckResult
  script: ProjectScript | undefined
  folder: string
  state: Pick<AgentState, 'goal' | 'toolExecutions'>
  /** What the check says of the project as it was before the task. */
  lookBefore: () => Promise<string>
}

const mostNamed = 10
const longestName = 80
const longestRest = 1000

/** A failure holds a task up for what is new in it; what was so before the task is only told. */
export async function judgeFailure(failure: Failure): Promise<CheckResult> {
  const { name, result, script, folder, state, lookBefore } = failure
  const { goal, toolExecutions: records } = state
  const { output, whole = output } = result
  if (lacksPackages(output) && !isInstalled(folder)) {
    if (hasChosenPackages(folder, records)) return result
    const note = `项目的依赖没有安装，${name}没有验证`
    return { ok: true, output: `⚠️ ${note}\n${output}`, note }
  }
  if (asksToRepair(goal)) return result
  const seen = script ? outputBeforeChanges(script, records) : ''
  const before = wasKnown(whole, seen) ? seen : await lookBefore()
  // The same check that says the very same has found nothing new, in whatever words.
  const isSame = before !== seen && before.trim() === whole.trim()
  if (isSame || wasKnown(whole, before))
    return {
      ok: true,
      output: `⚠️ 任务开始前就有的失败，不影响本次任务：\n${output}`,
      note: `${name}仍有任务开始前就存在的失败`,
    }
  const added = newFailures(whole, before).slice(0, mostNamed)
  // Without one that can be named there is nothing to tell apart.
  if (!before || added.length === 0) return result
  const names = added.map(({ name }) => `  ${name.slice(0, longestName)}`)
  const rest = whole.split('\n').slice(added[0]?.line).join('\n')
  const told = ['任务开始前没有、现在才有的（其余的以前就有，不用修复）：', ...names, '']
  return { ok: false, output: [...told, tellingPart(rest, longestRest)].join('\n') }
}
