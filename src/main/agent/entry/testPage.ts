/*
 * Connects the agent's operations to a fake window and to services that live in memory, so that
 * tests can drive them through a real bridge. Requests go in through `start` or `call`, and
 * whatever the program sends back lands in one shared list, which the query functions filter.
 * Checkpoints and deleted keys are kept for inspection.
 */
import type { AgentEvent } from '../../../shared/agent/events'
import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { TaskRequest } from '../../../shared/agent/taskRequest'
import type { UsageEntry, UsageRecord } from '../../../shared/hostApi/account'
import type { TaskResult } from '../../../shared/agent/taskResult'
import { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { AgentNodes } from '../task/nodes'
import { noTools, scriptedNodes, scriptedProvider, scriptedServices } from '../testAgent'
import { registerAgentOperations } from './agentOperations'

/** Starts the agent's operations with a simulated page, which records all events and can be disconnected. */
export function startTestProgram(workspace: string, changed: Partial<AgentNodes> = {}) {
  const sent: { event: string; value: unknown }[] = []
  const page = { isConnected: true }
  const window = {
    id: 1,
    isClosed: false,
    onClosed: () => () => {},
    // While the page is disconnected, events are dropped, not queued, and the sender gets false.
    send(event: string, value: unknown) {
      if (page.isConnected) sent.push({ event, value })
      return page.isConnected
    },
  } as unknown as ShellWindow
  const provider = scriptedProvider()
  const kept = new Map<string, TaskCheckpoint>()
  const cleared: string[] = []
  const services = {
    ...scriptedServices(scriptedNodes(changed).nodes),
    toolRegistry: noTools,
    createProvider: () => provider,
    watchFolders: () => {},
    recoverChanges: async () => {},
    releaseChanges: async () => {},
    checkpoints: {
      // The JSON round trip stores a snapshot, so later changes to the record don't reach the kept
      // one. Properties that are undefined get lost.
      create: async (record: Record<string, unknown>) =>
        kept.set(String(record.id), JSON.parse(JSON.stringify(record)) as TaskCheckpoint),
      // Notes the key even if no checkpoint has it.
      delete: async (key: string) => {
        cleared.push(key)
        return kept.delete(key)
      },
      findAll: async () => ({ items: [...kept.keys()].map((id) => ({ id })) }),
    },
    recentFolders: async () => [{ path: workspace, name: 'project' }],
    // Cached tokens aren't added: 100 prompt and 20 completion tokens give 120, whatever
    // `cacheReadTokens` is.
    recordUsage: async (usage: UsageEntry) =>
      ({ ...usage, totalTokens: usage.promptTokens + usage.completionTokens }) as UsageRecord,
    exit: () => {},
  }
  const bridge = new Bridge()
  registerAgentOperations(bridge, () => [window], services)
  // Filters anew at each call, so a result obtained earlier lacks the events sent since. The
  // value's type is asserted, not checked.
  const of = <Value>(event: string) =>
    sent.filter((one) => one.event === event).map((one) => one.value as Value)
  return {
    page,
    services,
    provider,
    kept,
    cleared,
    call: (operation: string, ...args: unknown[]) => bridge.dispatch(window, `agent.${operation}`, args),
    // The merge is shallow: a test that passes its own `context` replaces the default one whole,
    // including `workspacePath` and `conversationId`.
    start: (request: Partial<TaskRequest>) =>
      bridge.dispatch(window, 'agent.execute', [{ ...defaultRequest(workspace), ...request }]) as Promise<{
        success: boolean
        data: TaskResult
      }>,
    of,
    events: (taskId: string) => of<AgentEvent>('agent.onEvent').filter((event) => event.taskId === taskId),
    questions: () =>
      of<AgentEvent>('agent.onEvent').flatMap((event) => (event.type === 'user_prompt' ? event.data : [])),
  }
}

function defaultRequest(workspace: string): TaskRequest {
  const context = { workspacePath: workspace, conversationId: 'conv-1' }
  return {
    taskId: 'task-1',
    goal: '整理文件',
    provider: 'openai',
    model: 'm',
    apiKey: 'sk-secret-key',
    context,
  }
}
