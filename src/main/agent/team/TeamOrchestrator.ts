import { FAILED_TEXT, type TaskResult } from '../../../shared/agent/taskResult'
import type { TurnEnding } from '../../../shared/agent/ending'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { addUsage, noUsage } from '../../../shared/agent/usage'
import { executeTaskWithSettle } from '../run/executeTask'
import { listSkills } from '../skills/listSkills'
import type { Assignment, TaskRun } from '../task/TaskRun'
import { runInTask } from '../task/runningTasks'
import { workspaceOf } from '../../workspace/folders/pathRules'
import { untilStopped } from '../../base/processes/untilStopped'
import { labelOf, rolePrompt } from './rolePrompt'
import type { TeamRole } from './teamRoles'

/** The roles that must change files. The others may complete their work with an answer alone. */
const IMPLEMENTATION_ROLE_IDS = ['frontend-engineer', 'backend-engineer', 'devops-engineer']
const maxTitleLength = 200

interface RoleResult {
  role: TeamRole
  ending: TurnEnding
  /** The role's final answer; empty after an error. That of the last role includes the program's notes. */
  conclusion: string
  /** Whether the role failed because of an error, such as a request that the model service refused. */
  hasCrashed: boolean
}

/**
 * Runs several roles one after another on the same goal and folder. Each role continues the conversation of the
 * previous ones. The first role may resume from the checkpoint of the request.
 */
export class TeamOrchestrator {
  tokenUsage = noUsage
  private skillGuide = ''
  /** The calls of all roles so far. */
  calls: ToolExecutionRecord[] = []
  private readonly ends: RoleResult[] = []
  private pauseRequested = false
  private resumeResolver?: () => void

  constructor(
    private readonly run: TaskRun,
    private readonly roles: readonly TeamRole[],
  ) {}

  /** Resolves when the last role has ended, when a role waits for the user, or after a stop. */
  async execute(): Promise<void> {
    const { stream, signal, request } = this.run.task
    stream.emitStatus('running', `🏢 团队开始执行任务：${this.roles.map(labelOf).join(' ')}`)
    stream.emitOperation(`任务目标：${request.goal}`)
    this.skillGuide = await listSkills(workspaceOf(this.run), request.context)
    this.tokenUsage = stream.getAccumulatedTokenUsage() ?? noUsage
    for (const [at, role] of this.roles.entries()) {
      await this.pauseIfRequested()
      if (signal.aborted) return
      const end = await this.runRole(role, at)
      this.ends.push(end)
      if (end.ending.kind === 'waiting') return
    }
  }

  /** Whether every role has failed with an error. */
  get hasCrashed(): boolean {
    return this.ends.every(({ hasCrashed }) => hasCrashed)
  }

  /** The ending of the last role, which is judged over the work of all roles. */
  get ending(): TurnEnding {
    return this.ends.at(-1)?.ending ?? { kind: 'answered' }
  }

  /** The final answers of all roles, one after another. */
  get conclusions(): string {
    return this.ends
      .map(({ role, ending, conclusion }) => {
        const open = ending.kind === 'unfinished' ? ending.reasons.join('；') : ''
        const note = open && !conclusion.includes(open) && `（没有完成：${open}）`
        return [`## ${labelOf(role)} 的结论`, conclusion, note].filter(Boolean).join('\n\n')
      })
      .join('\n\n')
  }

  /** Pauses the team after the current role has ended. */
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

  private async runRole(role: TeamRole, at: number): Promise<RoleResult> {
    const { run, roles } = this
    const { stream, taskId, request } = run.task
    const { id, name, emoji } = role
    const label = labelOf(role)
    const place = `${safeId(id)}-${at}`
    const part = { group: `team-${place}`, id, name, emoji }
    stream.emitStatus('running', `${label} 执行中…`)
    stream.emitOperation(`🔧 ${label} 开始执行（第 ${at + 1}/${roles.length} 个角色）`, { role: part })
    const parts = {
      taskId: `${taskId}-${place}`,
      streamGroup: part.group,
      // Roles always work in `craft` mode. Only the first one can resume.
      request: {
        ...request,
        mode: 'craft',
        context: at === 0 ? request.context : { ...request.context, checkpoint: undefined },
      },
    }
    const title = request.goal.slice(0, maxTitleLength)
    const result = await runInTask(parts, async (task) => {
      const end = await executeTaskWithSettle({
        ...run,
        task,
        title,
        assignment: this.assignmentOf(role, at),
      })
      if (task.calls.length > 0) this.calls = [...task.calls]
      return end
    })
    this.tokenUsage = addUsage(this.tokenUsage, result.tokenUsage)
    const ending = endingOf(result)
    const hasCrashed = result.error !== undefined
    const hasSuccessor = at < roles.length - 1
    const isHandedOn = ending.kind === 'unfinished' && !hasCrashed && hasSuccessor
    const { end, text } = isHandedOn ? handedOn : endLabels[ending.kind]
    stream.emitOperation(`${label} ${text}`, { role: { ...part, end } })
    return {
      role,
      ending,
      conclusion: hasCrashed ? '' : (hasSuccessor && result.answer) || result.result,
      hasCrashed,
    }
  }

  private assignmentOf(role: TeamRole, at: number): Assignment {
    const { roles, skillGuide, ends } = this
    const isResumed = this.run.task.request.context.checkpoint !== undefined
    // If several roles fail one after another, none has taken over their work.
    const firstOpen = ends.findLastIndex(({ hasCrashed }) => !hasCrashed) + 1
    const idsFrom = (from: number) => roles.slice(from).map(({ id }) => id)
    const [rolesLeft, rolesAfter] = [idsFrom(firstOpen), idsFrom(at + 1)]
    return {
      roleName: role.name,
      prompt: rolePrompt(role, { roles, failed: roles.slice(firstOpen, at), isResumed }),
      // The last role is asked how the work ends, because its closing call decides that for the whole team.
      mayOnlyAnswer: rolesAfter.length > 0 && !IMPLEMENTATION_ROLE_IDS.includes(role.id),
      ...{ skillGuide, rolesLeft, rolesAfter, earlierCalls: this.calls },
    }
  }
}

const handedOn = { end: 'completed', text: '把没有做完的交给后面的角色' } as const
const endLabels = {
  done: { end: 'completed', text: '完成' },
  answered: { end: 'completed', text: '完成' },
  waiting: { end: 'waiting', text: '等你回答' },
  unfinished: { end: 'failed', text: '没有完成' },
} as const

function endingOf({ ending, error, result }: TaskResult): TurnEnding {
  return ending ?? { kind: 'unfinished', reasons: [error ?? (result || FAILED_TEXT)] }
}

/** Returns the id with only letters that are safe in names, since the ids of custom roles may be any text. */
const safeId = (id: string): string => id.replace(/[^\w-]+/g, '-').slice(0, 60)
