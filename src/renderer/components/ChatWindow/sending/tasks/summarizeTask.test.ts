/*
 * Checks when summarizeTask asks a model, what it sends and what it stores, with a scripted chat
 * in place of the host's. The summarize helper creates a task, gives it steps and a status, and
 * returns it as it is afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createTestPage } from '../../../../services/testPage'
import type { AgentStep } from '../../../../../shared/agent/events'

const asked: unknown[] = []
let answer: object
beforeEach(() => {
  // Emptied in place, since the stub and the tests share this one array.
  asked.length = 0
  answer = {
    success: true,
    data: { content: '两件事都做好了。', tokenUsage: { prompt: 5, completion: 2, total: 7 } },
  }
  vi.stubGlobal('hostApi', {
    ...createTestPage().hostApi,
    chat: {
      onPiece: () => () => {},
      sendStream: async (request: object) => {
        asked.push(request)
        return answer
      },
    },
    database: { create: async () => true, update: async () => true },
    billing: { recordUsage: async () => true },
  })
  vi.stubGlobal('navigator', { locks: { request: async () => {} } })
})
afterEach(() => vi.unstubAllGlobals())

const model = { provider: 'openai', model: 'qwen3', baseUrl: 'https://own.test/v1' }
const step = (streamGroupId: string, content: string): AgentStep => ({
  ...{ id: content, type: 'stream', content, timestamp: 1, metadata: { streamGroupId } },
})
const requirement = (at: number) => step('execute', `\n## 📋 需求 ${at}/2：页面\n`)

async function summarize(steps: AgentStep[], status = 'completed') {
  const { useTaskStore, taskById } = await import('../../../../stores/tasks/useTaskStore')
  const { summarizeTask } = await import('./summarizeTask')
  const { createTask, changeTask } = useTaskStore.getState()
  const id = createTask({ title: '', goal: '做两件事', modelId: 'qwen3', conversationId: 'c' })
  changeTask(id, (task) => ({ ...task, steps, status }))
  await summarizeTask(id, model)
  return taskById(id)!
}

it('a task of several requirements is summed up by its own model, and what that used is told', async () => {
  // 2002 characters, so the prompt has the first 1500, which end in 很长, and an ellipsis.
  const said = step('graph-thought-1', `结论${'很长'.repeat(1000)}`)
  const task = await summarize([requirement(1), said, requirement(2), step('graph-thought-2', '写好了。')])
  expect(task).toMatchObject({ summary: '两件事都做好了。', tokenUsage: { total: 7 } })
  expect(asked).toMatchObject([model])
  // The newest output comes first, so 写好了。 precedes the older, shortened text. JSON escapes the
  // line breaks, which lets the dots match across them.
  expect(JSON.stringify(asked)).toMatch(/做两件事.*写好了。.*很长…/)
})

it('no model is asked where the last words tell it all, or the task has not been done', async () => {
  // One requirement is below the two that a summary needs. The second task has two but was
  // cancelled.
  await summarize([requirement(1), step('graph-thought-1', '写好了。')])
  await summarize([requirement(1), requirement(2)], 'cancelled')
  expect(asked).toEqual([])
})

it('without an answer the task stays as it was', async () => {
  answer = { success: false, error: '余额不足' }
  // The blank summary set before the request must not remain after a failure.
  expect((await summarize([requirement(1), requirement(2)])).summary).toBeUndefined()
})
