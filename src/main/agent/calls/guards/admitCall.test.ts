/*
 * Checks that step-by-step mode and the approval of a deletion don't both question the user about
 * one call. A small tool asks for consent only when its arguments say that it deletes, and a
 * mocked decision manager records the step questions. The test admits one call, answers an
 * approval if one is due, and then counts those questions.
 */
import { expect, it, vi } from 'vitest'
import { BaseTool, NO_EFFECTS } from '../../../tools/registry/BaseTool'
import { ToolRegistry } from '../../../tools/registry/ToolRegistry'
import type { ToolArgs } from '../../../tools/registry/types'
import { emptyRequest } from '../../task/AcceptedRequest'
import { answerApproval } from '../../task/questions/approvals'
import { runInTask } from '../../task/runningTasks'
import { emptyState } from '../../task/state/AgentState'
import { scriptedProvider } from '../../testAgent'
import type { CallEnvironment, PreparedCall } from '../PreparedCall'
import { admitCall } from './admitCall'

class Cleaner extends BaseTool {
  readonly name = 'clean'
  readonly description = ''
  readonly securityLevel = 'high'
  readonly inputSchema = { type: 'object' }
  override consentFor = ({ deletes }: ToolArgs) =>
    deletes ? { reason: '会删除 a.txt', subject: 'a.txt' } : undefined
  execute = async () => ''
}

// The last value is the expected number of step questions: none if the deletion is approved,
// otherwise one.
it.each([
  ['whose deletion the user has approved', { deletes: true }, 0],
  ['that deletes nothing', {}, 1],
])('in step-by-step mode, the user is asked only once about a call %s', async (_, args, steps) => {
  const toolRegistry = new ToolRegistry()
  const tool = new Cleaner()
  toolRegistry.registerTool(tool)
  const requestDecision = vi.fn(async (_asked: { question: string }) => ({
    choiceIndex: 0,
    answer: { kind: 'text' },
  }))
  const requirements = ['首页', '登录'].map((title) => ({
    title,
    description: '',
    priority: 'high' as const,
    dependencies: [],
    status: 'pending' as const,
  }))
  // The index counts from zero, so 1 selects 登录, the title in the expected question.
  const task = {
    ...emptyState(),
    taskId: 't',
    request: { ...emptyRequest, stepByStep: true },
    requirements,
    currentRequirementIndex: 1,
  }
  const call: PreparedCall = {
    ...{ id: '1', name: tool.name, args, isWhole: true, tool },
    ...{ context: {}, effects: NO_EFFECTS },
  }
  const env = { task, toolRegistry, decisionMgr: { requestDecision }, llmProvider: scriptedProvider() }
  await runInTask({ taskId: 't' }, async () => {
    // Not awaited yet, because with a deletion it stays pending until the approval below is given.
    const refusal = admitCall(call, env as unknown as CallEnvironment)
    // Retries until an open approval accepts the answer.
    if (steps === 0) await vi.waitFor(() => expect(answerApproval('t', tool.name, true)).toBe(true))
    expect(await refusal).toBeUndefined()
  })
  const questions = requestDecision.mock.calls.map(([{ question }]) => question)
  expect(questions).toEqual(Array(steps).fill('⚡ 步骤确认：需求「登录」'))
})
