/*
 * Calls the workflow and knowledge operations through `hostApi` from within the page, as there is
 * nothing to click. One model service runs throughout and supplies the embeddings, while the
 * program is replaced at each restart. The restarts reuse the home folder, so whatever is found
 * afterwards must have come from disk.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { WorkflowEvent } from '../src/shared/hostApi/workflow'
import { ModelService } from './modelService'
import { Program } from './program'

/** Tests operations that the main process offers, but that no page of the program uses. */
let program: Program
let service: ModelService

/**
 * Without `home`, the program gets a new temporary folder. The service must already be listening,
 * because its port is part of the address.
 */
const start = async (home?: string) => {
  const environment = { QUORVEL_EMBEDDING_BASE_URL: service.baseUrl }
  program = await Program.start({ home, environment })
}
beforeAll(async () => {
  service = await ModelService.start()
  await start()
})
afterAll(async () => {
  await program?.discard()
  await service?.stop()
})

test('a workflow asks for input, and follows the branch that the input selects', async () => {
  const { types, run } = await program.page.evaluate(async () => {
    const types: string[] = []
    // Listens before the workflow starts, so that no early event is missed, above all the request
    // for input, without whose answer the run would not go on.
    const ended = new Promise<void>((resolve) => {
      hostApi.workflow.onEvent((event: WorkflowEvent) => {
        types.push(event.type)
        if (event.type === 'human_input_request') void hostApi.workflow.provideInput(event.runId, false)
        if (event.type === 'run_complete') resolve()
      })
    })
    // The input `false` is stored as `said.input`, the condition evaluates to it, and the edge
    // labelled `false` leads straight to `end`. That is why `publish` is expected as skipped.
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

const index = (id: string, content: string) =>
  program.page.evaluate((document) => hostApi.knowledge.index(document), { id, name: id, content })
const search = (query: string) => program.page.evaluate((query) => hostApi.knowledge.search({ query }), query)

test('documents are found after a restart and after a kill, but not after they were removed', async () => {
  expect(await index('休假', '每年有十五天年假')).toMatchObject({ success: true, data: { chunks: 1 } })
  await index('差旅', '火车票可以报销')
  await program.quit()
  await start(program.home)
  // 火车票可以报销 has no character in common with the query, so just one of the two documents is found.
  expect(await search('年假')).toMatchObject({ success: true, data: [{ source: '休假' }] })

  await program.page.evaluate(() => hostApi.knowledge.remove('差旅'))
  await index('报销', '出租车要有发票')
  // The kill leaves no time for saving on exit, so the removal and the new document must already
  // be on disk.
  await program.kill()
  await start(program.home)
  expect(await search('出租车')).toMatchObject({ success: true, data: [{ content: '出租车要有发票' }] })
  // The remaining document shares 车 and 票 with this query, a cosine similarity of 2 / √21 ≈ 0.44
  // between their embeddings, and still must not be returned.
  expect(await search('火车票')).toEqual({ success: true, data: [] })
})
