import { noUsage } from '../../../shared/agent/usage'
import { classifyTask } from '../classify/classifyTask'
import { buildRoleGoal } from '../prompts/roleGoal'
import type { TeamRole } from './teamRoles'
import { executeTaskWithSettle } from '../run/executeTask'
import type { TaskRun } from '../task/TaskRun'
import { chooseSkills } from '../skills/chooseSkills'
import type { TaskRunOptions } from '../task/TaskRunOptions'
import { runInTask } from '../task/runningTasks'
import { untilStopped } from '../task/untilStopped'
import { TokenBudget } from './TokenBudget'

/** Those who do what the others only plan. */
const IMPLEMENTATION_ROLE_IDS = ['frontend-engineer', 'backend-engineer', 'devops-engineer']
const longestTitle = 200
/** Each role after it reads it, and so does the conversation's next team. */
const longestConclusion = 20_000

/** Has several roles work on one goal in the same folder, each on what those before it have made and concluded. */
export class TeamOrchestrator {
  readonly budget = new TokenBudget()
  private conclusions = ''
  private skillGuide = ''
  private readonly succeeded: TeamRole[] = []
  private pauseRequested = false
  private resumeResolver?: () => void

  constructor(
    private readonly run: TaskRun,
    private readonly priorTaskContext = '',
  ) {}

  /** Answers all that the roles have concluded; nothing when none of them has succeeded, or after a stop. */
  async execute(chosen: TeamRole[]): Promise<string | undefined> {
    const { goal, task } = this.run
    const { stream, signal } = task
    const roles = rolesFor(goal, chosen)
    const names = roles.map(labelOf).join(' ')
    if (roles.length < chosen.length)
      stream.emitOperation(`🎯 按任务类型精简参与角色：${names}（跳过无关角色，直接进入实施）`)
    stream.emitStatus('running', `🏢 团队开始执行任务：${names}`)
    stream.emitOperation(`任务目标：${goal}`)
    this.skillGuide = await chooseSkills(this.run)
    this.budget.record({ tokenUsage: stream.getAccumulatedTokenUsage() ?? noUsage })
    for (const [at, role] of roles.entries()) {
      await this.pauseIfRequested()
      if (signal.aborted) return undefined
      await this.runRole(role, at, roles.length)
    }
    return signal.aborted || !this.hasDone(roles) ? undefined : this.conclusions.trim()
  }

  /** What those say who only plan is no work while those who were to do it have failed, and left nothing. */
  private hasDone(roles: TeamRole[]): boolean {
    const { succeeded } = this
    if (succeeded.length === 0) return false
    return succeeded.some(doesWork) || !roles.some(doesWork) || this.run.task.filesSoFar.length > 0
  }

  /** The role at work comes to its end first. */
  pause(): void {
    this.pauseRequested = true
  }

  resume(): void {
    this.pauseRequested = false
    this.resumeResolver?.()
  }

  private async pauseIfRequested(): Promise<void> {
    const { stream, signal } = this.run.task
    if (!this.pauseRequested || signal.aborted) return
    stream.emitStatus('paused', '⏸️ 已暂停，点击「继续」后下一个角色将开始；或点击「停止」取消')
    await untilStopped(new Promise<void>((resolve) => (this.resumeResolver = resolve)), signal)
  }

  private async runRole(role: TeamRole, at: number, count: number): Promise<void> {
    const { run } = this
    const { stream, taskId } = run.task
    const { id, name, emoji } = role
    const label = labelOf(role)
    const place = `${nameableId(id)}-${at}`
    const part = { group: `team-${place}`, id, name, emoji }
    stream.emitStatus('running', `${label} 执行中…`)
    stream.emitOperation(`🔧 ${label} 开始执行（第 ${at + 1}/${count} 个角色）`, { role: part })
    const parts = { taskId: `${taskId}-${place}`, streamGroup: part.group }
    const { success, result, tokenUsage } = await runInTask(parts, (task) =>
      executeTaskWithSettle({
        ...run,
        task,
        title: run.goal.slice(0, longestTitle),
        checkpoint: undefined,
        options: this.optionsOf(role),
      }),
    )
    this.budget.record({ tokenUsage: tokenUsage ?? noUsage })
    this.conclusions += `## ${label} 的结论\n${cut(result)}\n`
    if (success) this.succeeded.push(role)
    const end = success ? 'completed' : 'failed'
    stream.emitOperation(success ? `${label} 完成` : `❌ ${label} 失败`, { role: { ...part, end } })
  }

  /** All that the request says holds for each role, too. */
  private optionsOf(role: TeamRole): TaskRunOptions {
    const { conclusions, priorTaskContext, skillGuide } = this
    const { goal, options } = this.run
    const { workspacePath = '', metadata } = options
    const classification = classifyTask(goal)
    const work = { goal, workspacePath, conclusions, priorTaskContext, classification }
    const prompts = [role.systemPrompt, role.deliverablePrompt, metadata?.agentSystemPrompt]
    return {
      ...options,
      assignment: { order: buildRoleGoal(role, work), mayEndInWords: !doesWork(role), skillGuide },
      metadata: { ...metadata, mode: 'craft', agentSystemPrompt: prompts.filter(Boolean).join('\n\n') },
    }
  }
}

const doesWork = ({ id }: TeamRole): boolean => IMPLEMENTATION_ROLE_IDS.includes(id)
const cut = (text: string): string =>
  text.length > longestConclusion ? `${text.slice(0, longestConclusion)}…（后面还有，已省略）` : text
const labelOf = ({ emoji, name }: TeamRole): string => `${emoji} ${name}`.trim()

/** That of a user's own role may be any text. */
const nameableId = (id: string): string => id.replace(/[^\w-]+/g, '-').slice(0, 60)

/** Small work needs nobody who plans it, as long as somebody is there to do it. */
function rolesFor(goal: string, roles: TeamRole[]): TeamRole[] {
  const doing = roles.filter(doesWork)
  return classifyTask(goal).path === 'full' || doing.length === 0 ? roles : doing
}
