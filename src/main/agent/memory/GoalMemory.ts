/*
 * Keeps the unfinished goals of conversations in a persistent list and turns them into reminder
 * text for the model. Saving replaces the conversation's open record and puts it at the end, so
 * the list's order is that of the last save; the reminder relies on this to pick the latest goals.
 * Finished goals stay stored with status `done` until they are forgotten or pushed out by the
 * limit. Entries read from the file pass through `readGoal`, which repairs the plan.
 */
import type { PlanStep } from '../../../shared/agent/work'
import { isRecord } from '../../../shared/record'
import { runningTasks } from '../task/runningTasks'
import { MemoryList, newMemoryId } from './MemoryList'

interface GoalPlanEntry {
  description: string
  status: 'pending' | 'done' | 'failed'
  reason?: string
}

interface GoalRecord {
  id: string
  goal: string
  conversationId: string
  /** The owner; undefined in records of earlier versions. */
  userId?: string
  workspacePath?: string
  status: 'active' | 'done'
  plan: GoalPlanEntry[]
  /** Why the goal is still open, or the question that waits for the user. */
  lastError?: string
  /** An ISO time, like `updatedAt`. */
  createdAt: string
  updatedAt: string
}

interface OpenGoal extends Pick<
  GoalRecord,
  'goal' | 'conversationId' | 'userId' | 'workspacePath' | 'lastError'
> {
  plan: PlanStep[]
}

/**
 * One day: goals of other conversations must have been updated more recently than this to be
 * mentioned.
 */
const dayMs = 86_400_000
const maxOtherGoals = 2

/** Stores the unfinished goals of conversations, so that later messages can continue them. */
export class GoalMemory {
  private readonly goals: MemoryList<GoalRecord>

  constructor(file?: string) {
    // The limit of 50 counts per `userId` and includes finished goals; records without a user
    // share one count.
    this.goals = new MemoryList(
      { name: 'goals.json', read: readGoal, failure: '[GoalMemory] 写入目标记忆失败:', limit: 50 },
      file,
    )
  }

  /**
   * Stores the conversation's open goal. A conversation has only one: later messages update it, but its text stays that
   * of the first.
   */
  async saveOpenGoal({ plan: steps, ...work }: OpenGoal): Promise<void> {
    const updatedAt = new Date().toISOString()
    const plan = steps.map(planEntryOf)
    await this.goals.change((goals) => {
      const known = goals.find(isOpenIn(work.conversationId))
      // If the first message was 写一个记账本 and a later one is 人民币, the record keeps 写一个记账本, its id
      // and its creation time.
      const { goal, createdAt, id } = known ?? { goal: work.goal, createdAt: updatedAt, id: newMemoryId() }
      // `goal` must follow `...work` to override the newer text. The other fields come from the
      // new call, so an omitted `lastError` clears the old one.
      const record: GoalRecord = { id, ...work, goal, status: 'active', plan, createdAt, updatedAt }
      return [...goals.filter((one) => one !== known), record]
    })
  }

  async finish(conversationId: string): Promise<void> {
    const isOpenHere = isOpenIn(conversationId)
    const updatedAt = new Date().toISOString()
    // Returning the same array tells `MemoryList` that nothing changed.
    await this.goals.change((goals) =>
      goals.some(isOpenHere)
        ? goals.map((goal) => (isOpenHere(goal) ? { ...goal, status: 'done', updatedAt } : goal))
        : goals,
    )
  }

  async forget(conversationId: string): Promise<void> {
    // Finished goals of the conversation are removed too.
    const isOther = (known: GoalRecord) => known.conversationId !== conversationId
    await this.goals.change((goals) => (goals.every(isOther) ? goals : goals.filter(isOther)))
  }

  /**
   * Unlike saving and finishing, this rejects if the file can't be written.
   */
  forgetUser(userId: string): Promise<void> {
    return this.goals.forgetUser(userId)
  }

  /** Returns the conversation's open goal. */
  async openGoalOf(conversationId: string): Promise<GoalRecord | undefined> {
    return (await this.goals.all()).find(isOpenIn(conversationId))
  }

  /**
   * Describes open goals for the model: that of the conversation, and the user's latest ones from other conversations
   * in the same folder.
   */
  async buildRecoveryContext({
    conversationId,
    userId,
    workspacePath,
  }: Pick<GoalRecord, 'conversationId' | 'userId' | 'workspacePath'>): Promise<string> {
    if (!conversationId) return ''
    const own = await this.openGoalOf(conversationId)
    // An `updatedAt` that can't be parsed yields NaN, which fails the age comparison and drops the
    // goal. The conversation's own goal has no age limit.
    const others = (await this.goals.all()).filter(
      (known) =>
        known.status === 'active' &&
        known.conversationId !== conversationId &&
        known.userId === userId &&
        known.workspacePath === workspacePath &&
        Date.now() - Date.parse(known.updatedAt) < dayMs &&
        !isInProgress(known),
    )
    const lines = [
      ...(own ? [ownHeading, describeGoal(own)] : []),
      ...(others.length > 0
        ? [othersHeading, ...others.toReversed().slice(0, maxOtherGoals).map(describeGoal)]
        : []),
    ]
    return lines.length > 0 ? ['## 未完成任务提醒', ...lines].join('\n') : ''
  }
}

export const goalMemory = new GoalMemory()

const ownHeading = '这段对话里还没有做完的目标。用户的新消息若是对它的回答或补充，就接着做：'
const othersHeading = '别的对话在这个文件夹里没有做完的，只在用户要求时接着做：'

function describeGoal({ goal, plan, lastError }: GoalRecord): string {
  // Collapsing whitespace keeps a goal with line breaks on its single list line.
  const inShort = (text: string, length: number) => text.replace(/\s+/g, ' ').slice(0, length)
  // Failed steps count as not done. A step that repeats the goal would add nothing.
  const steps = plan
    .filter(({ status, description }) => status !== 'done' && description !== goal)
    .map(({ description }) => inShort(description, 80))
  const facts = [
    `- 「${inShort(goal, 200)}」`,
    steps.length > 0 && `尚未完成：${steps.join('；')}`,
    lastError && `当时的说明：${inShort(lastError, 200)}`,
  ]
  return facts.filter(Boolean).join('，')
}

const planEntryOf = ({ description, status, reason }: PlanStep): GoalPlanEntry => ({
  description,
  status: status === 'done' || status === 'failed' ? status : 'pending',
  ...(reason && { reason }),
})

const isOpenIn = (conversationId: string) => (goal: GoalRecord) =>
  goal.status === 'active' && goal.conversationId === conversationId

/** Whether a running task is working on the goal. */
function isInProgress({ conversationId }: GoalRecord): boolean {
  return runningTasks().some(({ state }) => state?.conversationId === conversationId)
}

/**
 * Requires just the goal and conversation texts. A missing plan becomes an empty one and plan
 * entries without a description are dropped; the remaining fields are passed on unchecked.
 */
function readGoal(stored: unknown): GoalRecord | undefined {
  if (!isRecord(stored) || typeof stored.goal !== 'string' || typeof stored.conversationId !== 'string')
    return undefined
  const plan = Array.isArray(stored.plan) ? stored.plan.filter(isPlanEntry) : []
  return { ...(stored as unknown as GoalRecord), plan }
}

function isPlanEntry(value: unknown): value is GoalPlanEntry {
  return isRecord(value) && typeof value.description === 'string'
}
