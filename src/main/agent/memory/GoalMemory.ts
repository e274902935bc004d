import type { PlanStep } from '../../../shared/agent/work'
import { onlyGoesOn } from '../../../shared/goals/onlyGoesOn'
import { isRecord } from '../../../shared/record'
import { runningTasks } from '../task/runningTasks'
import type { AgentState } from '../task/state/AgentState'
import { MemoryList, newMemoryId } from './MemoryList'
import { extractGoalKeywords, normalizeMemoryText } from './memoryText'

interface GoalPlanEntry {
  description: string
  status: 'pending' | 'done' | 'failed'
  reason?: string
}

interface GoalRecord {
  id: string
  goal: string
  conversationId?: string
  workspacePath?: string
  status: 'active' | 'done' | 'failed' | 'abandoned'
  plan: GoalPlanEntry[]
  currentStepIndex: number
  progressSummary: string
  lastError?: string
  /** ISO times. */
  createdAt: string
  updatedAt: string
}

/** Where a goal belongs. */
type GoalPlace = Pick<GoalRecord, 'goal' | 'conversationId' | 'workspacePath'>

type Progress = GoalPlace & Pick<GoalRecord, 'plan' | 'currentStepIndex' | 'progressSummary' | 'lastError'>

const dayMs = 86_400_000

/** What the user wanted of earlier tasks and how far each came, so that a later one can take up unfinished work. */
export class GoalMemory {
  private readonly goals: MemoryList<GoalRecord>

  constructor(file?: string) {
    this.goals = new MemoryList(
      { name: 'goals.json', read: readGoal, failure: '[GoalMemory] 写入目标记忆失败:', limit: 50 },
      file,
    )
  }

  /** How far a goal has come; it stays open. */
  async upsertActiveGoal(progress: Progress): Promise<void> {
    const updatedAt = new Date().toISOString()
    await this.goals.change((goals) => {
      const known = activeGoalOf(goals, progress)
      if (!known)
        return [
          ...goals,
          { id: newMemoryId(), ...progress, status: 'active', createdAt: updatedAt, updatedAt },
        ]
      const goal = onlyGoesOn(progress.goal) ? known.goal : progress.goal
      const conversationId = known.conversationId || progress.conversationId
      return replaced(goals, known, { ...given(progress), goal, conversationId, updatedAt })
    })
  }

  async finishGoal(
    place: GoalPlace,
    status: 'done' | 'failed' | 'abandoned',
    summary?: string,
  ): Promise<void> {
    await this.goals.change((goals) => {
      const known = activeGoalOf(goals, place)
      const updatedAt = new Date().toISOString()
      return known
        ? replaced(goals, known, { status, updatedAt, ...(summary && { progressSummary: summary }) })
        : goals
    })
  }

  async forget(conversationId: string): Promise<void> {
    const isOther = (known: GoalRecord) => known.conversationId !== conversationId
    await this.goals.change((goals) => (goals.every(isOther) ? goals : goals.filter(isOther)))
  }

  /** Unfinished goals of the last day that a new one may continue, the likeliest first. */
  async getRelatedActiveGoals(place: GoalPlace, limit = 2): Promise<GoalRecord[]> {
    const wanted = normalizeMemoryText(place.goal)
    const keywords = extractGoalKeywords(place.goal).map(normalizeMemoryText)
    const scoreOf = (known: GoalRecord) => {
      const itsGoal = normalizeMemoryText(known.goal)
      const isSame = wanted !== '' && wanted === itsGoal
      if (known.workspacePath && known.workspacePath !== place.workspacePath && !isSame) return 0
      const isHere = known.workspacePath !== undefined && known.workspacePath === place.workspacePath
      return (isHere ? 3 : 0) + (isSame ? 10 : keywords.filter((keyword) => itsGoal.includes(keyword)).length)
    }
    return (await this.goals.all())
      .filter(
        (known) =>
          known.status === 'active' &&
          Date.now() - Date.parse(known.updatedAt) < dayMs &&
          !(place.conversationId && known.conversationId === place.conversationId) &&
          !isWorkedOn(known),
      )
      .map((known) => ({ known, score: scoreOf(known) }))
      .filter(({ score }) => score > 0)
      .toSorted((a, b) => b.score - a.score)
      .slice(0, limit)
      .map(({ known }) => known)
  }

  /** What a model is told of unfinished goals; empty when there are none. */
  async buildRecoveryContext(place: GoalPlace, enabled = true, limit = 2): Promise<string> {
    const goals = enabled ? await this.getRelatedActiveGoals(place, limit) : []
    return goals.length > 0 ? [recoveryRules, ...goals.map(describeGoal)].join('\n') : ''
  }
}

export const goalMemory = new GoalMemory()

/** What is kept of a task, beside how far it has come. */
export function goalOf(
  { goal, conversationId, workspacePath }: AgentState,
  plan: PlanStep[],
): Omit<Progress, 'currentStepIndex' | 'progressSummary'> {
  return { goal, conversationId, workspacePath, plan: toGoalPlan(plan) }
}

function toGoalPlan(plan: PlanStep[]): GoalPlanEntry[] {
  return plan.map(({ description, status, reason }) => ({
    description,
    status: status === 'done' || status === 'failed' ? status : 'pending',
    ...(reason && { reason }),
  }))
}

const recoveryRules = `## 未完成任务提醒
存在尚未完成的历史任务。**请先判断本次请求与历史任务是否属于同一项目、同一目标**：
- 若确实想续作（同一项目 + 同一目标）：请先读取相关文件确认现状，接着上次进度继续完成，不要从零重做；
- 若本次是**新任务**（如再次创建/新建另一个官网或项目）：请**忽略本提醒**，不要复用历史任务的目录，应新建独立项目目录；
- 历史任务在其他目录且目标不同时，本提醒不适用，请忽略。`

function describeGoal({ goal, plan, progressSummary, lastError }: GoalRecord): string {
  const open = plan.filter(({ status }) => status !== 'done')
  const inShort = (text: string, length: number) => text.replace(/\s+/g, ' ').slice(0, length)
  const steps = open
    .filter(({ description }) => description !== goal)
    .map((step) => inShort(step.description, 80))
  const facts = [
    `- 目标「${inShort(goal, 80)}」进行中：已完成 ${plan.length - open.length}/${plan.length} 步`,
    progressSummary && `最近进度：${progressSummary.slice(0, 120)}`,
    steps.length > 0 && `尚未完成：${steps.join('；')}`,
    lastError && `上次卡点：${lastError.slice(0, 120)}`,
  ]
  return facts.filter(Boolean).join('，')
}

/** What another task is at right now is no work left over. */
function isWorkedOn({ conversationId }: GoalRecord): boolean {
  return (
    Boolean(conversationId) && runningTasks().some(({ state }) => state?.conversationId === conversationId)
  )
}

/** A conversation has one open goal; without a conversation its words and folder tell. */
function activeGoalOf(goals: GoalRecord[], place: GoalPlace): GoalRecord | undefined {
  const wanted = normalizeMemoryText(place.goal)
  return goals.find((known) => {
    if (known.status !== 'active') return false
    if (place.conversationId) return known.conversationId === place.conversationId
    const isHere = !place.workspacePath || known.workspacePath === place.workspacePath
    return isHere && normalizeMemoryText(known.goal) === wanted
  })
}

function replaced(goals: GoalRecord[], known: GoalRecord, change: Partial<GoalRecord>): GoalRecord[] {
  return goals.map((goal) => (goal === known ? { ...goal, ...change } : goal))
}

/** Only what is said counts: an absent field takes nothing back. */
function given(progress: Progress): Partial<GoalRecord> {
  const { plan, currentStepIndex, progressSummary, lastError } = progress
  return {
    plan,
    currentStepIndex,
    progressSummary,
    ...(lastError && { lastError }),
  }
}

function readGoal(stored: unknown): GoalRecord | undefined {
  if (!isRecord(stored) || typeof stored.goal !== 'string' || !stored.goal) return undefined
  const plan = Array.isArray(stored.plan) ? stored.plan.filter(isPlanEntry) : []
  const { progressSummary: summary } = stored
  return {
    ...(stored as unknown as GoalRecord),
    plan,
    progressSummary: typeof summary === 'string' ? summary : '',
  }
}

function isPlanEntry(value: unknown): value is GoalPlanEntry {
  return isRecord(value) && typeof value.description === 'string'
}
