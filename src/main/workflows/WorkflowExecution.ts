/*
 * Runs one workflow from the first group of its plan to the last and records the progress in
 * `run`. `begin` loops over the groups; executors share one set of variables, where a node's
 * output is kept for later nodes. A result that names a branch excludes the edges not taken, and
 * nodes without any other way in are skipped. `pause`, `resume`, `cancel` and `provideInput` act
 * from outside while that loop waits. A failed node ends the run as failed, and once `completedAt`
 * is set, the status no longer changes.
 */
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
import { repositoriesIn } from '../tools/commands/programs/git/pushes'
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

/** A single run of a workflow. Executes one group of nodes after another; the nodes of a group run in parallel. */
export class WorkflowExecution {
  readonly run: WorkflowRun
  private readonly nodes: Map<string, WorkflowNode>
  /** The number of edges into each node that aren't excluded by a condition. */
  private readonly liveEdges: Map<string, number>
  /** Callbacks of the nodes that wait for the user's input. */
  private readonly pendingInputs: ((input: unknown) => void)[] = []
  /**
   * This list and the permissions below are the same objects for every executor call of the run,
   * so what one node adds is there for the nodes after it.
   */
  private readonly earlierCalls: EarlierCall[] = []
  private readonly permissions: Permissions = { reads: [], changes: [], hosts: [] }
  private readonly said: string[]
  private readonly repositories: Promise<string[]>
  private readonly abortController = new AbortController()
  /**
   * Wakes a paused run. It does nothing until `runGroups` has waited once, so `resume` and
   * `cancel` can call it in any state.
   */
  private resumeGroups = () => {}

  constructor(private readonly options: ExecutionOptions) {
    const { definition, plan, input, workspacePath } = options
    // `JSON.stringify` returns undefined for a node without a config; the empty text keeps one
    // string per node.
    this.said = definition.nodes.map(({ config }) => JSON.stringify(config) ?? '')
    // The work starts here, but a constructor can't wait for it, so executors receive the promise.
    this.repositories = repositoriesIn(workspacePath)
    this.nodes = new Map(definition.nodes.map((node) => [node.id, node]))
    // A node that joins two branches starts with 2. Excluding one branch leaves 1, and the node
    // still runs; excluding both leaves 0, and it is skipped.
    this.liveEdges = new Map([...plan.dependencies].map(([id, sources]) => [id, sources.length]))
    const nodeStates = Object.create(null) as WorkflowRun['nodeStates'] // an id can be any name
    for (const { id } of definition.nodes) nodeStates[id] = { status: 'pending', retryCount: 0 }
    // The random part of the id always has six characters: 0.5 is "0.i" in base 36, which gives
    // "i" and is filled up to "i00000".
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

  /** Executes the workflow. Never rejects; the result is stored in `run`. */
  async begin(): Promise<void> {
    try {
      this.emit('run_start')
      await this.runGroups()
      // `runGroups` also returns normally after a cancellation, which must not be overwritten with
      // 'completed'.
      if (this.hasEnded) return
      this.end('completed')
      this.emit('run_complete', { data: { output: undefined } })
    } catch (error) {
      if (this.hasEnded) return // cancelled while the last nodes were running
      this.run.error = messageOf(error)
      this.end('failed')
      this.emit('run_failed', { data: { error: this.run.error } })
    }
  }

  /**
   * Marks the run as ended in the same step in which it wakes the loop and aborts the nodes.
   * `runGroups` and `begin` then find an ended run, so they neither start another group nor report
   * a failure.
   */
  cancel(): void {
    if (this.hasEnded) return
    this.end('cancelled')
    this.resumeGroups()
    // Nobody may answer these questions any more; `provideInput` returns false from now on. Their
    // promises never settle, but `executeSafely` stops waiting through the signal.
    this.pendingInputs.length = 0
    this.abortController.abort()
  }

  /**
   * Takes effect between groups: nodes that are already running continue to their end. Returns
   * false unless the run is running.
   */
  pause(): boolean {
    return this.changeStatus('running', 'paused')
  }

  /**
   * Waking the loop isn't enough, because it goes on only when the status is no longer 'paused'.
   */
  resume(): boolean {
    const isResumed = this.changeStatus('paused', 'running')
    this.resumeGroups()
    return isResumed
  }

  /**
   * Answers the node that has waited longest, so with two open questions the first call goes to
   * the one asked first. Returns false if no node waits.
   */
  provideInput(input: unknown): boolean {
    const answer = this.pendingInputs.shift()
    if (!answer) return false
    answer(input)
    this.emit('human_input_received', { workflowId: '', data: input })
    return true
  }

  private changeStatus(from: WorkflowRun['status'], to: WorkflowRun['status']): boolean {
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
      // This is a loop because the run can be paused again before the woken code continues. A
      // pause during the last group also holds back the completion.
      while (this.run.status === 'paused') await new Promise<void>((resume) => (this.resumeGroups = resume))
      if (this.hasEnded) return
    }
  }

  private async runGroup(group: string[]): Promise<void> {
    // A branch chosen in an earlier group may have skipped some of these nodes.
    const nodes = group
      .filter((id) => this.run.nodeStates[id]!.status !== 'skipped')
      .map((id) => this.nodes.get(id)!)
    // Waits for all nodes even if one fails, so none of the group is still running when the error
    // ends the run.
    const results = await Promise.allSettled(nodes.map((node) => this.runNode(node)))
    // Goes through the results in the order of the group, not in the order in which nodes
    // finished. After the first failure, the remaining nodes aren't listed as completed and their
    // branches aren't followed.
    for (const [index, { id }] of nodes.entries()) {
      const result = results[index]!
      this.run.completedNodes.push(id)
      if (result.status === 'rejected') throw result.reason
      if (result.value?.branch) this.followBranch(id, result.value.branch)
    }
  }

  private async runNode(node: WorkflowNode): Promise<NodeResult | undefined> {
    const { id: nodeId, type, label } = node
    // These two types need no executor and emit no events, but `runGroup` still lists them as
    // completed.
    if (type === 'start' || type === 'end') return undefined
    const state: WorkflowNodeState = { status: 'running', retryCount: 0, startedAt: now() }
    // `run` holds this very object, so the `Object.assign` below updates the visible state too.
    this.run.nodeStates[nodeId] = state
    this.emit('node_start', { nodeId })
    const result = await this.executeSafely(node)
    const { success, output, error } = result
    const status = success ? 'completed' : 'failed'
    Object.assign(state, { status, result: output, error, completedAt: now() })
    if (success) this.keepOutput(node, output)
    this.emit(success ? 'node_complete' : 'node_failed', { nodeId, data: result })
    // The failure is already stored and reported; throwing passes it through `runGroup` to
    // `begin`.
    if (!success) throw new Error(`节点 ${label} 执行失败: ${error}`)
    return result
  }

  /** Executes a node and returns its result. Never rejects. If the run is cancelled, it doesn't wait for the node. */
  private async executeSafely(node: WorkflowNode): Promise<NodeResult> {
    const { signal } = this.abortController
    const cancelled = { success: false, output: undefined, error: '工作流已取消' }
    try {
      // An executor may return a result directly or as a promise. `execute` can also throw before
      // there is a promise, for example for an unknown node type, and the `catch` covers both.
      const result = this.execute(node)
      return result instanceof Promise ? ((await untilStopped(result, signal)) ?? cancelled) : result
    } catch (problem) {
      return { success: false, output: undefined, error: messageOf(problem) || 'Unknown error' }
    }
  }

  private execute({ id, type, config = {}, inputMapping = {} }: WorkflowNode) {
    const { variables } = this.run
    // Input `q` of node `n1` becomes the variable `n1.q`. The inputs are set one by one, so a
    // template can use those listed before it.
    for (const [name, template] of Object.entries(inputMapping))
      variables[`${id}.${name}`] = interpolate(template, variables)
    const executor = nodeExecutors.get(type)
    if (!executor) throw new Error(`未注册的节点类型: ${type}`)
    const { services, model, workspacePath } = this.options
    const { earlierCalls, permissions, said, repositories } = this
    return executor(config, {
      variables,
      services,
      model,
      workspacePath,
      runId: this.run.id,
      nodeId: id,
      signal: this.abortController.signal,
      earlierCalls,
      permissions,
      said,
      repositories,
      waitForHumanInput: (prompt) => this.waitForHumanInput(id, prompt),
    })
  }

  private keepOutput({ id: nodeId, outputKey: key }: WorkflowNode, value: unknown): void {
    // Without an output key, or with a falsy output such as 0 or an empty text, the variables stay
    // as they are and no event is sent.
    if (!key || !value) return
    this.run.variables[key] = value
    this.emit('variable_changed', { nodeId, data: { key, value } })
  }

  private waitForHumanInput(nodeId: string, prompt: string): Promise<unknown> {
    return new Promise((answer) => {
      // The callback has to be in the list before the event goes out, because a listener may
      // answer at once.
      this.pendingInputs.push(answer)
      this.emit('human_input_request', { nodeId, data: { prompt } })
    })
  }

  private followBranch(nodeId: string, branch: string): void {
    const edges = this.options.plan.outgoing.get(nodeId)!
    // The first edge whose label or condition equals the branch is taken. If none matches, all
    // edges out of the node are excluded.
    const chosen = edges.find(({ label, condition }) => label === branch || condition === branch)
    // `filter` creates a new array, which `excludeEdges` can extend without changing the plan.
    this.excludeEdges(edges.filter((edge) => edge !== chosen))
  }

  /** Marks edges as excluded. A node is skipped once all edges into it are excluded. */
  private excludeEdges(deadEdges: WorkflowEdge[]): void {
    // With edges A→B and B→C, excluding the first takes B to 0 and skips it, which adds B→C to the
    // list and skips C as well. If C had another live edge, its count would only fall from 2 to 1,
    // and it would run.
    for (const { target } of deadEdges) {
      const left = this.liveEdges.get(target)! - 1
      this.liveEdges.set(target, left)
      if (left > 0) continue
      this.run.nodeStates[target] = { status: 'skipped', retryCount: 0 }
      this.run.completedNodes.push(target)
      for (const edge of this.options.plan.outgoing.get(target)!) deadEdges.push(edge) // extends this loop
    }
  }

  private emit(type: WorkflowEvent['type'], more?: Partial<WorkflowEvent>): void {
    const { id: runId, workflowId } = this.run
    this.options.onEvent({ type, runId, workflowId, timestamp: now(), ...more })
  }
}

const now = () => new Date().toISOString()
