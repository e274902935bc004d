import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { ModelService } from '../../../test/modelService'
import type { ChatRequestMessage, ChatApi } from '../../shared/hostApi/chat'
import type { Handlers } from '../../shared/hostApi/hostApi'
import { Bridge } from '../bridge/bridge'
import { TestWindow } from '../bridge/testWindow'
import { events, startTestServer, textChunk } from '../models/request/testServer'
import { ChatStreams } from './ChatStreams'

let service: ModelService
beforeAll(async () => void (service = await ModelService.start()))
afterAll(() => service.stop())

const bridge = new Bridge()
bridge.handle('chat', new ChatStreams(bridge).handlers as Handlers<ChatApi>)

const picture = { name: 'dog.png', base64: 'data:image/png;base64,AAAA' }
const question: ChatRequestMessage = { role: 'user', content: '你好' }

const ask = (
  window: TestWindow,
  messages = [question],
  { model = 'scripted', baseUrl = service.baseUrl } = {},
) =>
  window.call('chat.sendStream', {
    streamId: 's1',
    provider: 'openai',
    model,
    apiKey: 'sk-1',
    baseUrl,
    messages,
  })
const piecesOf = (window: TestWindow, kind: string) =>
  window.events.map(({ value }) => value[kind] ?? '').join('')

it('forwards each part of an answer, then returns the whole answer with its token usage', async () => {
  service.play([{ reasoning: '打个招呼。', text: '你好，有什么可以帮忙？' }])
  const window = new TestWindow(bridge)
  const answer = await ask(window)
  expect(answer).toMatchObject({
    success: true,
    data: { content: '你好，有什么可以帮忙？', tokenUsage: { prompt: 100 } },
  })
  expect(piecesOf(window, 'thinking')).toBe('打个招呼。')
  expect(piecesOf(window, 'content')).toBe('你好，有什么可以帮忙？')
})

it('combines parts that arrive quickly', async () => {
  const text = '很长的回答。'.repeat(500)
  service.play([{ text, pieceLength: 1 }])
  const window = new TestWindow(bridge)
  await ask(window)
  expect(piecesOf(window, 'content')).toBe(text)
  expect(window.events.length).toBeLessThan(text.length / 10)
})

it('stops an answer when its own page closes or stops it, not another one', async () => {
  service.play([{ text: '数数：一', stall: true }])
  const [first, second] = [new TestWindow(bridge, 1), new TestWindow(bridge, 2)]
  const ends: string[] = []
  for (const window of [first, second]) void ask(window).then(() => ends.push(`ended ${window.id}`))
  await vi.waitFor(() => expect(piecesOf(first, 'content') + piecesOf(second, 'content')).toHaveLength(8))
  await first.call('chat.stopStream', 's1')
  await vi.waitFor(() => expect(ends).toEqual(['ended 1']))
  second.userCloses()
  await vi.waitFor(() => expect(ends).toEqual(['ended 1', 'ended 2']))
})

it('reports that a model doesn’t support images, but ignores earlier images', async () => {
  service.play([{ text: '好' }])
  const [asked, later] = [
    { ...question, files: [picture] },
    { ...question, content: '继续' },
  ]
  const blind = { model: 'deepseek-chat' }
  expect(await ask(new TestWindow(bridge), [asked], blind)).toMatchObject({
    error: expect.stringContaining('看不了图片'),
  })
  expect(await ask(new TestWindow(bridge), [asked, later], blind)).toMatchObject({ success: true })
  expect(service.asked[0]!.body.messages.map(({ content }) => content)).toEqual([
    expect.stringMatching(/^你好\n.*没有看到/),
    '继续',
  ])
  await ask(new TestWindow(bridge), [asked])
  expect(JSON.stringify(service.asked[1]!.body.messages)).toContain(picture.base64)
})

it('reports an image that the service rejects, and leaves it out of later requests', async () => {
  service.play(({ body }) =>
    JSON.stringify(body.messages).includes('image_url')
      ? { status: 400, error: 'unknown variant `image_url`, expected `text`' }
      : { text: '好' },
  )
  const asked = { ...question, files: [picture] }
  expect(await ask(new TestWindow(bridge), [asked])).toMatchObject({
    error: expect.stringContaining('没有接受图片'),
  })
  expect(service.asked).toHaveLength(1)
  expect(await ask(new TestWindow(bridge), [asked, question])).toMatchObject({ success: true })
})

it('explains errors of the model service', async () => {
  service.play([{ status: 401 }])
  expect(await ask(new TestWindow(bridge))).toMatchObject({ error: expect.stringContaining('「API 设置」') })
})

it('drops the older messages if a conversation is too long for the model', async () => {
  const longest = 3000
  service.play(({ body }) =>
    JSON.stringify(body.messages).length > longest
      ? { status: 400, error: 'maximum context length exceeded' }
      : { text: '好' },
  )
  const system: ChatRequestMessage = { role: 'system', content: '简短回答' }
  const earlier = Array.from({ length: 20 }, (_, at) => ({ ...question, content: `${at}`.repeat(300) }))
  expect(await ask(new TestWindow(bridge), [system, ...earlier, question])).toMatchObject({ success: true })
  const said = service.asked.at(-1)!.body.messages
  expect([said[0], said.at(-1)]).toEqual([system, question])
  expect(said.length).toBeGreaterThan(3)
})

it('does not begin again after an answer that has failed in the middle', async () => {
  const failure = { error: { code: 400, message: 'Context size has been exceeded' } }
  const server = await startTestServer(events([textChunk('一半'), failure]))
  const window = new TestWindow(bridge)
  const answer = await ask(window, Array(8).fill(question), { baseUrl: `${server.url}/v1` })
  expect(answer).toMatchObject({ error: expect.stringContaining('内容太长') })
  expect(piecesOf(window, 'content')).toBe('一半')
  await server.stop()
})
