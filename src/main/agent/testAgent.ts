/*
 * Builds what a test needs to run agent tasks without a real model or real tools. startTask opens
 * a task, records its events and runs it in a slot with the given services; scriptedServices makes
 * these from nodes such as those of scriptedNodes, and endEvents reduces the recorded events to
 * short lines. contextOf serves tests that call a single node directly. The arrays asked, visited,
 * log, events and lines fill up while the code runs, so read them after awaiting the work.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TurnEnding } from '../../shared/agent/ending'
import type { AgentEvent } from '../../shared/agent/events'
import type { ChatResult, LLMProvider } from '../models/request/types'
import { currentTask } from '../base/program/taskContext'
import { runCommand } from '../tools/commands/runCommand'
import type { TaskToolRegistry } from './toolset/registryView'
import { type AcceptedRequest, emptyRequest } from './task/AcceptedRequest'
import type { AgentNodes, NodeContext } from './task/nodes'
import { executeTaskWithSettle, inSlot } from './run/executeTask'
import type { AgentServices, TaskRun } from './task/TaskRun'
import { runInTask } from './task/runningTasks'
import { HumanDecisionManager } from './task/questions/HumanDecisionManager'
import { StreamingManager } from './task/stream/StreamingManager'
import type { Task } from './task/Task'
import { TurnFiles } from './task/turn/TurnFiles'
import { TurnWriter } from './task/turn/TurnWriter'

/** Test doubles for the agent: a model with fixed answers, nodes and services. */

export function scriptedProvider(...answers: (string | Error)[]): LLMProvider & { asked: unknown[] } {
  const asked: unknown[] = []
  return {
    asked,
    name: 'scripted',
    config: {
      apiKey: 'sk-secret-key',
      baseUrl: 'http://model.test',
      model: 'scripted',
      maxRetries: 0,
      timeoutMs: 1000,
      visionTransport: 'content-array',
    },
    testConnection: async () => {},
    async chat(messages, options) {
      // Recorded before the answer is chosen, so calls that throw are listed too. The array is
      // kept by reference: messages that the caller adds to it later show up here as well.
      asked.push(messages)
      // Takes the answers in order, one for each call. Once they are used up, further calls get
      // "fine" instead of failing.
      const answer = answers.shift() ?? 'fine'
      if (answer instanceof Error) throw answer
      // Streams pieces of up to three characters: "abcdefgh" arrives as "abc", "def", "gh". The s
      // flag lets the dot match line breaks, which would otherwise be lost from the stream.
      for (const piece of answer.match(/.{1,3}/gs) ?? []) options?.onStream?.(piece)
      return { ...emptyAnswer, content: answer }
    },
  }
}

const emptyAnswer: ChatResult = {
  content: '',
  toolCalls: [],
  tokenUsage: { prompt: 10, completion: 5, total: 15 },
  modelName: 'scripted',
  finishReason: 'stop',
}

/**
 * Offers no tools, but executeTool still answers "done" for whatever name it is given.
 */
export const noTools: TaskToolRegistry = {
  getTool: () => undefined,
  getToolDefinitions: () => [],
  normalizeArgs: (_name, args) => args,
  checkArgs: () => undefined,
  executeTool: async () => 'done',
}

/** Nodes that finish any task immediately; `visited` lists those that ran. */
export function scriptedNodes(changed: Partial<AgentNodes> = {}): { nodes: AgentNodes; visited: string[] } {
  const visited: string[] = []
  const nodes: AgentNodes = {
    analyze: async () => ({ understanding: 'understood' }),
    async execute(state) {
      // Changes the steps of the plan in place, so they are missing from the returned update.
      // Requirements are left as they are: a state that has some ends as unfinished unless another
      // node marks them done.
      for (const step of state.plan) step.status = 'done'
      return { iterationCount: state.iterationCount + 1 }
    },
    verify: async () => ({}),
    completionCheck: async () => ({ mustRepair: false }),
    async finalize(state, { stream }) {
      const items = state.requirements.length > 0 ? state.requirements : state.plan
      // Requirements count before the plan. With neither, every() is true for the empty list and
      // the task ends as done.
      const isDone = items.every((item) => item.status === 'done')
      stream.emitStatus(isDone ? 'completed' : 'error')
      const ending: TurnEnding = isDone ? { kind: 'done' } : { kind: 'unfinished', reasons: [] }
      stream.emitComplete({ result: 'the result', files: [], ending })
      return { finalResult: 'the result', ending }
    },
    reflect: async () => ({}),
    ...changed,
  }
  // Wraps the nodes after `changed` has been merged, so replaced ones are recorded too. The name
  // is added before the node runs, which keeps a node that throws in the list.
  const watched = Object.entries(nodes).map(([name, run]) => [
    name,
    (...args: unknown[]) => {
      visited.push(name)
      return (run as (...given: unknown[]) => unknown)(...args)
    },
  ])
  return { nodes: Object.fromEntries(watched) as AgentNodes, visited }
}

/**
 * Logs the slot calls in the order in which they come, for example "acquire t", then "settle t"
 * with the title. Each call creates a new temporary folder for the turns, so tests don't read each
 * other's files.
 */
export function scriptedServices(nodes: AgentNodes): AgentServices & { slots: { log: string[] } } {
  const log: string[] = []
  return {
    nodes,
    slots: {
      log,
      acquire: async (taskId) => void log.push(`acquire ${taskId}`),
      settle: async (taskId, title) => void log.push(`settle ${taskId} ${title}`),
      release: async (taskId) => void log.push(`release ${taskId}`),
    },
    turns: new TurnFiles(join(mkdtempSync(join(tmpdir(), 'turns-')), 'turns')),
    reportError: () => {},
  }
}

/** Returns a context for a node, and the lines that the node shows to the user. */
export function contextOf(changed: Partial<NodeContext> = {}): { context: NodeContext; lines: string[] } {
  const stream = new StreamingManager('t')
  const lines: string[] = []
  stream.onEvent((event) => {
    if (event.type === 'stream') lines.push(event.data.content.trimEnd())
  })
  // Nothing keeps the controller, so this signal never aborts. A test about stopping has to pass
  // its own signal.
  const { signal } = new AbortController()
  const decisionMgr = new HumanDecisionManager(stream, signal)
  const llmProvider = scriptedProvider()
  const defaults = { llmProvider, toolRegistry: noTools, stream, decisionMgr, runCommand, signal }
  // Values in `changed` replace only their own entry. With another stream, `lines` stays empty,
  // and the default decisionMgr keeps using the stream and signal created here.
  return { context: { ...defaults, ...changed }, lines }
}

/** Runs a request in a new task and records its events. */
export function startTask({
  taskId = 't',
  request,
  ...run
}: Partial<TaskRun> & Pick<TaskRun, 'services'> & { taskId?: string; request: Partial<AcceptedRequest> }) {
  const events: AgentEvent[] = []
  const defaults = { llmProvider: scriptedProvider(), toolRegistry: noTools }
  const { conversationId } = request.context ?? {}
  const turn = conversationId ? new TurnWriter(run.services.turns, conversationId, taskId) : undefined
  // Set inside the callback but returned below without waiting, so runInTask has to call the
  // callback before it returns.
  let task!: Task
  const result = runInTask({ taskId, request: { ...emptyRequest, ...request }, turn }, (begun) => {
    task = begun
    // Listens before the run starts, so that its first events are recorded as well.
    task.stream.onEvent((event) => events.push(event))
    const whole = { ...defaults, ...run, task }
    return inSlot(whole, () => executeTaskWithSettle(whole))
  })
  // The result is handed over without being awaited, which lets a test act on the task while it
  // runs.
  return { task, events, result }
}

/** Summarizes the events that end a task. */
export function endEvents(events: AgentEvent[]): string[] {
  return events.flatMap((event) => {
    if (event.type === 'status_change') return `status ${event.data.status}`
    if (event.type === 'complete') return `complete ${event.data.result}`
    return event.type === 'error' ? `error ${event.data.error}` : []
  })
}

/** Returns a promise that rejects when the task is stopped. */
export function untilTaskStops(): Promise<never> {
  return new Promise((_resolve, reject) => {
    // Read at the time of the call, so call this from code that runs inside the task. Without a
    // current task there is no signal and the promise never settles.
    const signal = currentTask()?.signal
    const stop = () => reject(new Error('aborted'))
    // A signal that has already aborted sends no further event, so waiting for one would hang.
    if (signal?.aborted) stop()
    else signal?.addEventListener('abort', stop)
  })
}
