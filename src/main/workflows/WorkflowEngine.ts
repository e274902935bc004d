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

const maxEndedRuns = 200
/** The default model. The cloud service uses the one that the user has connected last. */
const connectedModel: ModelChoice = { provider: 'auto', model: 'auto' }

/** Runs workflows. Keeps all current runs and the latest completed ones. */
export class WorkflowEngine {
  /** All runs by id, in the order in which they started. */
  private readonly executions = new Map<string, WorkflowExecution>()

  constructor(
    private readonly services: NodeServices,
    private readonly onEvent: (event: WorkflowEvent) => void,
  ) {}

  /** Starts a workflow and returns its run without waiting for the end. */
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
      definition,
      plan,
      input,
      model,
      workspacePath,
      services: this.services,
      onEvent: this.onEvent,
    })
    this.executions.set(execution.run.id, execution)
    void execution.begin().finally(() => this.removeOldestRuns())
    return execution.run
  }

  find(runId: string): WorkflowExecution | undefined {
    return this.executions.get(runId)
  }

  listRuns(workflowId?: string): WorkflowRun[] {
    const runs = [...this.executions.values()].map(({ run }) => run)
    return workflowId ? runs.filter((run) => run.workflowId === workflowId) : runs
  }

  private removeOldestRuns(): void {
    const ended = [...this.executions.values()].filter(({ hasEnded }) => hasEnded)
    for (const { run } of ended.slice(0, -maxEndedRuns)) this.executions.delete(run.id)
  }
}
