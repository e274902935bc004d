import type {
  WorkflowDefinition,
  WorkflowEdge,
  WorkflowEvent,
  WorkflowNode,
  WorkflowNodeState,
  WorkflowRun,
} from '../../shared/hostApi/workflow'
import { messageOf } from '../../shared/result'
import { yieldRegularly } from '../base/processes/yieldRegularly'
import { untilStopped } from '../base/processes/untilStopped'
import type { EarlierCall, Permissions } from '../tools/registry/types'
import { type NodeContext, nodeExecutors, type NodeResult } from './nodeExecutors'
import { groupsOf, type WorkflowSchedule } from './schedule'
import { interpolate, variablesOf } from './variables'

interface ExecutionOptions extends Pick<NodeContext, 'services' | 'model' | 'workspacePath'> {
  definition: WorkflowDefinition
  plan: WorkflowSchedule
  input: Record<string, unknown>
  onEvent: (event: WorkflowEvent) => void
}

/** One run of a workflow: group after group, in each all nodes at once that something leads to. */
export class WorkflowExecution {
  readonly run: WorkflowRun
  private readonly nodes: Map<string, WorkflowNode>
  /** How many edges into each node can still bring a run there. */
  private readonly liveEdges: Map<string, number>
  /** Answer the nodes that wait for the user's input. */
  private readonly waiting: ((input: unknown) => void)[] = []
  private readonly earlierCalls: EarlierCall[] = []
  private readonly permissions: Permissions = { reads: [], changes: [], hosts: [] }
  private readonly stop = new AbortController()
  private goOn = () => {}

  constructor(private readonly options: ExecutionOptions) {
    const { definition, plan, input } = options
    this.nodes = new Map(definition.nodes.map((node) => [node.id, node]))
    this.liveEdges = new Map([...plan.dependencies].map(([id, sources]) => [id, sources.length]))
    const nodeStates = Object.create(null) as WorkflowRun['nodeStates'] // an id may be any name
    for (const { id } of definition.nodes) nodeStates[id] = { status: 'pending', retryCount: 0 }
    this.run = {
      id: `wf-run-${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`,
      workflowId: definition.id,
      workflowName: definition.name,
      status: 'running',
      nodeStates,
      variables: variablesOf(definition.variables, input),
      input,
      startedAt: now(),
      executionQueue: [...plan.executionOrder],
      completedNodes: [],
      retryCount: 0,
      maxRetries: 3,
    }
  }

  get hasEnded(): boolean {
    return this.run.completedAt !== undefined
  }

  /** Never fails: how it went stands in the run. */
  async begin(): Promise<void> {
    try {
      this.tell('run_start')
      await this.runGroups()
      if (this.hasEnded) return
      this.end('completed')
      this.tell('run_complete', { data: { output: undefined } })
    } catch (error) {
      if (this.hasEnded) return // cancelled while its last nodes were at work
      this.run.error = messageOf(error)
      this.end('failed')
      this.tell('run_failed', { data: { error: this.run.error } })
    }
  }

  cancel(): void {
    if (this.hasEnded) return
    this.end('cancelled')
    this.goOn()
    this.waiting.length = 0
    this.stop.abort()
  }

  pause(): boolean {
    return this.change('running', 'paused')
  }

  resume(): boolean {
    const isResumed = this.change('paused', 'running')
    this.goOn()
    return isResumed
  }

  provideInput(input: unknown): boolean {
    const answer = this.waiting.shift()
    if (!answer) return false
    answer(input)
    this.tell('human_input_received', { workflowId: '', data: input })
    return true
  }

  private change(from: WorkflowRun['status'], to: WorkflowRun['status']): boolean {
    if (this.run.status !== from) return false
    this.run.status = to
    return true
  }

  private end(status: WorkflowRun['status']): void {
    this.run.status = status
    this.run.completedAt = now()
  }

  private async runGroups(): Promise<void> {
    const yieldToOthers = yieldRegularly()
    for (const group of groupsOf(this.options.plan)) {
      await this.runGroup(group)
      await yieldToOthers()
      while (this.run.status === 'paused') await new Promise<void>((resume) => (this.goOn = resume))
      if (this.hasEnded) return
    }
  }

  private async runGroup(group: string[]): Promise<void> {
    const nodes = group
      .filter((id) => this.run.nodeStates[id]!.status !== 'skipped')
      .map((id) => this.nodes.get(id)!)
    const results = await Promise.allSettled(nodes.map((node) => this.runNode(node)))
    for (const [index, { id }] of nodes.entries()) {
      const result = results[index]!
      this.run.completedNodes.push(id)
      if (result.status === 'rejected') throw result.reason
      if (result.value?.branch) this.follow(id, result.value.branch)
    }
  }

  private async runNode(node: WorkflowNode): Promise<NodeResult | undefined> {
    const { id: nodeId, type, label } = node
    if (type === 'start' || type === 'end') return undefined
    const state: WorkflowNodeState = { status: 'running', retryCount: 0, startedAt: now() }
    this.run.nodeStates[nodeId] = state
    this.tell('node_start', { nodeId })
    const result = await this.resultOf(node)
    const { success, output, error } = result
    const status = success ? 'completed' : 'failed'
    Object.assign(state, { status, result: output, error, completedAt: now() })
    if (success) this.keepOutput(node, output)
    this.tell(success ? 'node_complete' : 'node_failed', { nodeId, data: result })
    if (!success) throw new Error(`节点 ${label} 执行失败: ${error}`)
    return result
  }

  /** Never fails. A node whose run is cancelled is told to stop, and not waited for. */
  private async resultOf(node: WorkflowNode): Promise<NodeResult> {
    const { signal } = this.stop
    const cancelled = { success: false, output: undefined, error: '工作流已取消' }
    try {
      const result = this.execute(node)
      return result instanceof Promise ? ((await untilStopped(result, signal)) ?? cancelled) : result
    } catch (problem) {
      return { success: false, output: undefined, error: messageOf(problem) || 'Unknown error' }
    }
  }

  private execute({ id, type, config = {}, inputMapping = {} }: WorkflowNode) {
    const { variables } = this.run
    for (const [name, template] of Object.entries(inputMapping))
      variables[`${id}.${name}`] = interpolate(template, variables)
    const executor = nodeExecutors.get(type)
    if (!executor) throw new Error(`未注册的节点类型: ${type}`)
    const { services, model, workspacePath } = this.options
    return executor(config, {
      ...{ variables, services, model, workspacePath },
      ...{ runId: this.run.id, nodeId: id, signal: this.stop.signal },
      ...{ earlierCalls: this.earlierCalls, permissions: this.permissions },
      waitForHumanInput: (prompt) => this.waitForHumanInput(id, prompt),
    })
  }

  private keepOutput({ id: nodeId, outputKey: key }: WorkflowNode, value: unknown): void {
    if (!key || !value) return
    this.run.variables[key] = value
    this.tell('variable_changed', { nodeId, data: { key, value } })
  }

  private waitForHumanInput(nodeId: string, prompt: string): Promise<unknown> {
    return new Promise((answer) => {
      this.waiting.push(answer)
      this.tell('human_input_request', { nodeId, data: { prompt } })
    })
  }

  private follow(nodeId: string, branch: string): void {
    const edges = this.options.plan.outgoing.get(nodeId)!
    const chosen = edges.find(({ label, condition }) => label === branch || condition === branch)
    this.skipBehind(edges.filter((edge) => edge !== chosen))
  }

  /** A node is skipped once no edge into it is left that a run can come over. */
  private skipBehind(deadEdges: WorkflowEdge[]): void {
    for (const { target } of deadEdges) {
      const left = this.liveEdges.get(target)! - 1
      this.liveEdges.set(target, left)
      if (left > 0) continue
      this.run.nodeStates[target] = { status: 'skipped', retryCount: 0 }
      this.run.completedNodes.push(target)
      for (const edge of this.options.plan.outgoing.get(target)!) deadEdges.push(edge) // and come to it later
    }
  }

  private tell(type: WorkflowEvent['type'], more?: Partial<WorkflowEvent>): void {
    const { id: runId, workflowId } = this.run
    this.options.onEvent({ type, runId, workflowId, timestamp: now(), ...more })
  }
}

const now = () => new Date().toISOString()
