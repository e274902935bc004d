import { afterAll, beforeAll, expect, test } from 'vitest'
import { ModelService } from './modelService'
import { Program } from './program'

let program: Program
let service: ModelService

const start = async (home?: string) => {
  const environment = { QUORVEL_EMBEDDING_BASE_URL: service.baseUrl }
  program = await Program.start({ ...(home && { home }), environment })
}
beforeAll(async () => {
  service = await ModelService.start()
  await start()
})
afterAll(async () => {
  await program?.discard()
  await service?.stop()
})

const index = (id: string, content: string) =>
  program.page.evaluate((document) => hostApi.knowledge.index(document), { id, name: id, content })
const search = (query: string) => program.page.evaluate((query) => hostApi.knowledge.search({ query }), query)

test('documents are found after a restart and after a kill, and gone once removed', async () => {
  expect(await index('休假', '每年有十五天年假')).toMatchObject({ success: true, data: { chunks: 1 } })
  await index('差旅', '火车票可以报销')
  await program.quit()
  await start(program.home)
  expect(await search('年假')).toMatchObject({ success: true, data: [{ source: '休假' }] })

  await program.page.evaluate(() => hostApi.knowledge.remove('差旅'))
  await index('报销', '出租车要有发票')
  await program.kill()
  await start(program.home)
  expect(await search('出租车')).toMatchObject({ success: true, data: [{ content: '出租车要有发票' }] })
  expect(await search('火车票')).toEqual({ success: true, data: [] })
})
