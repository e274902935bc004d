/*
 * Runs the node loop of buildAgentGraph with scripted nodes to check its order, its limits and how
 * it stops. `visited` records the nodes that ran, and a test replaces just the nodes whose
 * behaviour it needs. The updates of those nodes steer the routes, as when `mustRepair` sends the
 * task back to execute.
 */
import { expect, test } from 'vitest'
import { runCommand } from '../../tools/commands/runCommand'
import { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { StreamingManager } from '../task/stream/StreamingManager'
import { noTools, scriptedNodes, scriptedProvider } from '../testAgent'
import { buildAgentGraph } from './buildAgentGraph'
import type { AgentNodes } from '../task/nodes'

function graph(changed: Partial<AgentNodes> = {}) {
  const { nodes, visited } = scriptedNodes(changed)
  const stream = new StreamingManager('t')
  const stop = new AbortController()
  const run = buildAgentGraph({
    nodes,
    stream,
    llmProvider: scriptedProvider(),
    toolRegistry: noTools,
    decisionMgr: new HumanDecisionManager(stream, stop.signal),
    runCommand,
    signal: stop.signal,
    onNode: () => {},
    onResult: () => {},
  })
  // Starts made from one graph share `visited` and the abort signal, so a second start sees what
  // the first one left behind.
  const start = (state: Partial<AgentState> = {}) => run({ ...emptyState(), goal: '整理文件', ...state })
  return { start, visited, stop }
}

const said = (content: string) => ({ messages: [{ role: 'assistant' as const, content }] })

test('each node gets the state with all previous updates', async () => {
  const { start, visited } = graph({
    analyze: async () => said('a plan'),
    execute: async ({ messages }) => ({ ...said(`${messages.length} before me`) }),
  })
  const end = await start({ startNode: 'analyze' })
  expect(visited).toEqual(['analyze', 'execute', 'verify', 'completionCheck', 'finalize', 'reflect'])
  // Execute counted one message, so the update of analyze was merged before execute began, and its
  // own message was appended rather than replacing the first.
  expect(end.messages.map(({ content }) => content)).toEqual(['a plan', '1 before me'])
  expect(end.finalResult).toBe('the result')
})

test('an endless task is finalized after fifty nodes, with its latest state', async () => {
  let finalized: AgentState | undefined
  const { start, visited } = graph({
    execute: async ({ iterationCount }) => ({ iterationCount: iterationCount + 1 }),
    completionCheck: async () => ({ mustRepair: true }),
    async finalize(state) {
      finalized = state
      return { finalResult: 'what there is' }
    },
  })
  expect((await start()).finalResult).toBe('what there is')
  // 50 regular runs plus the forced finalize. A round is execute, verify and completionCheck, so
  // 50 runs are 16 full rounds and two more nodes, which makes 17 executions.
  expect(visited).toHaveLength(51)
  expect(finalized?.iterationCount).toBe(17)
})

test('a task without remaining rounds is finalized instead of retried', async () => {
  const { start, visited } = graph({
    execute: async ({ roundsTaken }) => ({ roundsTaken: roundsTaken + 3 }),
    completionCheck: async () => ({ mustRepair: true }),
  })
  const { config } = emptyState()
  await start({ config: { ...config, maxIterations: 5 } })
  // Three rounds are taken after the first execution and six after the second. Six exceeds the
  // limit of 5, so the third is replaced by finalize.
  expect(visited.filter((name) => name === 'execute')).toHaveLength(2)
  expect(visited.at(-1)).toBe('finalize')
})

test('after a stop the update of the running node is kept, and no other node starts', async () => {
  const { start, visited, stop } = graph({
    async execute() {
      stop.abort()
      return said('half done')
    },
  })
  // The update is merged before the signal is looked at, so the message survives the abort.
  expect((await start()).messages).toHaveLength(1)
  // The signal is still aborted, so this start ends before its first node.
  await start()
  expect(visited).toEqual(['execute'])
})
