import { afterAll, beforeAll, expect, test } from 'vitest'
import type { WorkflowEvent } from '../src/shared/hostApi/workflow'
import { Program } from './program'

/** What a page can ask for while none of the program's own offers it. */
let program: Program
beforeAll(async () => {
  program = await Program.start()
})
afterAll(() => program?.discard())

test('a workflow asks, is answered, and goes the way that the answer decides', async () => {
  const { types, run } = await program.page.evaluate(async () => {
    const types: string[] = []
    const ended = new Promise<void>((resolve) => {
      hostApi.workflow.onEvent((event: WorkflowEvent) => {
        types.push(event.type)
        if (event.type === 'human_input_request') void hostApi.workflow.provideInput(event.runId, false)
        if (event.type === 'run_complete') resolve()
      })
    })
    const answer = await hostApi.workflow.execute({
      id: 'release',
      name: '发布',
      entryNodeId: 'start',
      nodes: [
        { id: 'start', type: 'start', label: '开始' },
        { id: 'ask', type: 'human_input', label: '询问', config: { prompt: '发布吗？' }, outputKey: 'said' },
        { id: 'choose', type: 'condition', label: '选择', config: { expression: '${said.input}' } },
        { id: 'publish', type: 'notify', label: '发布', config: { message: '已发布' } },
        { id: 'end', type: 'end', label: '结束' },
      ],
      edges: [
        { id: '1', source: 'start', target: 'ask' },
        { id: '2', source: 'ask', target: 'choose' },
        { id: '3', source: 'choose', target: 'publish', label: 'true' },
        { id: '4', source: 'choose', target: 'end', label: 'false' },
        { id: '5', source: 'publish', target: 'end' },
      ],
    })
    if (!answer.success) throw new Error(answer.error)
    await ended
    return { types, run: await hostApi.workflow.getRun(answer.runId) }
  })
  expect(types).toContain('human_input_received')
  expect(run).toMatchObject({
    success: true,
    run: {
      status: 'completed',
      variables: { said: { input: false } },
      nodeStates: { choose: { status: 'completed' }, publish: { status: 'skipped' } },
    },
  })
})
