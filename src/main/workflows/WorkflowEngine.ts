import type { ModelChoice } from '../../shared/hostApi/models'
import type {
  WorkflowDefinition,
  WorkflowEvent,
  WorkflowRun,
  WorkflowContext,
} from '../../shared/hostApi/workflow'
import { getDefaultWorkspacePath } from '../workspace/folders/defaultWorkspace'
import type { NodeServices } from './nodeExecutors'
import { schedule, validate } from './schedule'
import { WorkflowExecution } from './WorkflowExecution'

const endedRunsKept = 200
/** Whichever the cloud service answers with: the one inside the program asks the model that was connected last. */
const connectedModel: ModelChoice = { provider: 'auto', model: 'auto' }

/** Runs workflows, and remembers those under way and the latest that have ended. */
export class WorkflowEngine {
  /** In the order in which they began. */
  private readonly executions = new Map<string, WorkflowExecution>()

  constructor(
    private readonly services: NodeServices,
    private readonly onEvent: (event: WorkflowEvent) => void,
  ) {}

  /** Returns as soon as the run has begun. */
  execute(
    definition: WorkflowDefinition,
    input: Record<string, unknown> = {},
    { model = connectedModel, workspacePath = getDefaultWorkspacePath() }: WorkflowContext = {},
  ): WorkflowRun {
    const problems = validate(definition)
    if (problems.length > 0) throw new Error(`工作流验证失败:\n${problems.join('\n')}`)
    const plan = schedule(definition)
    if (plan.error !== undefined) throw new Error(plan.error)
    const execution = new WorkflowExecution({
      ...{ definition, plan, input, model, workspacePath },
      ...{ services: this.services, onEvent: this.onEvent },
    })
    this.executions.set(execution.run.id, execution)
    void execution.begin().finally(() => this.forgetOldest())
    return execution.run
  }

  find(runId: string): WorkflowExecution | undefined {
    return this.executions.get(runId)
  }

  listRuns(workflowId?: string): WorkflowRun[] {
    const runs = [...this.executions.values()].map(({ run }) => run)
    return workflowId ? runs.filter((run) => run.workflowId === workflowId) : runs
  }

  private forgetOldest(): void {
    const ended = [...this.executions.values()].filter(({ hasEnded }) => hasEnded)
    for (const { run } of ended.slice(0, -endedRunsKept)) this.executions.delete(run.id)
  }
}
