/*
 * Runs the chat-completions client against a local test server with prepared answers. The first
 * tests check how streamed pieces in various dialects become one result, and how a conversation is
 * converted before it is sent. The last group has the server refuse a request, and checks what the
 * repeated request omits or changes. The server gives its answers in order and repeats the last
 * one, so the recorded requests show both the number of attempts and what was learned from each.
 * Many tests create a new client for each question, because what is learned must outlast a client.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { enterTask } from '../../base/program/taskContext'
import { OpenAIProvider } from './OpenAIProvider'
import { events, lastChunk, refusal, startTestServer, textChunk } from '../request/testServer'
import { imageProblem } from '../request/imageProblem'
import type { ModelFacts } from '../../../shared/models/models'
import type { ChatOptions, LLMMessage, OfferedTool } from '../request/types'

let server: Awaited<ReturnType<typeof startTestServer>>
// A new server for each test also starts a new list of requests, so positions in "asked" count
// from zero.
afterEach(() => server.stop())

/**
 * The address ends in a slash on purpose: the path must not contain two of them. Without retries,
 * any repeated request comes from adapting to a refusal.
 */
const client = (model = 'any', facts?: ModelFacts) =>
  new OpenAIProvider({
    facts,
    apiKey: 'test-key-0123456789',
    baseUrl: `${server.url}/v1/`,
    model,
    maxRetries: 0,
    timeoutMs: 2000,
    visionTransport: 'content-array',
  })

const ask: LLMMessage[] = [{ role: 'user', content: '列出文件' }]
/**
 * The schema has no properties, which matters to services that reject empty schemas.
 */
const tool = (name: string): OfferedTool => ({ name, description: name, input_schema: { type: 'object' } })
const callChunk = (call: object) => ({ choices: [{ delta: { tool_calls: [call] } }] })
/**
 * Refused requests count too, so position 1 is often the repetition of request 0.
 */
const sentMessages = (at: number) => server.asked[at]?.body.messages as Record<string, unknown>[]

it('passes on text, reasoning and tool calls as they arrive, and returns the token count', async () => {
  server = await startTestServer(
    events([
      { model: 'real-name', choices: [{ delta: { role: 'assistant', content: '' } }] },
      { choices: [{ delta: { reasoning_content: '先看' } }] },
      textChunk('我来'),
      textChunk('看看'),
      callChunk({ index: 0, id: 'a', function: { name: 'plugin_x_y', arguments: '{"pa' } }),
      callChunk({ index: 0, function: { arguments: 'th":"."}' } }),
      callChunk({ index: 1, id: 'a', function: { name: 'file-list', arguments: '' } }),
      { choices: [{ delta: {}, finish_reason: 'tool_calls' }] },
      { choices: [], usage: { prompt_tokens: 10, completion_tokens: 5 } },
    ]),
  )
  // Text and reasoning go into the same list, so that their order is checked too. The empty text
  // of the first chunk must not show up in it.
  const pieces: string[] = []
  // The tools are offered under their own names. The service answers with "plugin_x_y", which only
  // the offered list can turn back into "plugin:x:y".
  const result = await client().chat(ask, {
    tools: [tool('plugin:x:y'), tool('file-list')],
    onStream: (piece) => pieces.push(piece),
    onThinking: (piece) => pieces.push(`(${piece})`),
  })
  expect(pieces).toEqual(['(先看)', '我来', '看看'])
  // The usage arrives after the finish reason, in a chunk without choices, so reading must not
  // stop early. The total of 15 is the sum of both counts.
  expect(result).toMatchObject({
    content: '我来看看',
    reasoningContent: '先看',
    modelName: 'real-name',
    finishReason: 'tool_calls',
    tokenUsage: { prompt: 10, completion: 5, total: 15, lastPrompt: 10 },
  })
  // Both calls came with the id "a". The second must get another one, or their results couldn't be
  // told apart.
  const [first, second] = result.toolCalls
  expect(first).toMatchObject({ id: 'a', function: { name: 'plugin:x:y', arguments: '{"path":"."}' } })
  expect(second?.function.name).toBe('file-list')
  expect(second?.id).not.toBe('a')
  expect(server.asked[0]?.path).toBe('/v1/chat/completions')
})

it('separates reasoning between tags, even if a tag is split', async () => {
  // Both tags are split between chunks. The line breaks around the reasoning are dropped, but a
  // tag after the beginning of the answer is ordinary text.
  const pieces = ['\n<th', 'ink>想', '一想</thi', 'nk>\n\n答', '案 <think>']
  server = await startTestServer(events([...pieces.map(textChunk), lastChunk]))
  const result = await client().chat(ask)
  expect(result).toMatchObject({ content: '答案 <think>', reasoningContent: '想一想' })
  // The service has sent no token count, so the result marks its own as an estimate.
  expect(result.tokenUsage?.estimated).toBe(true)
})

it('separates calls that have the same number', async () => {
  // The number is 0 in both calls, so only the new id shows that another call begins.
  const call = (id: string) => callChunk({ index: 0, id, function: { name: 'file-read', arguments: '{}' } })
  server = await startTestServer(events([call('one'), call('two'), lastChunk]))
  expect((await client().chat(ask)).toolCalls.map(({ id }) => id)).toEqual(['one', 'two'])
})

/** Different formats for the same two calls of "file-read" and "file-list". */
it.each<[string, object[]]>([
  [
    'without numbers and ids',
    [
      { function: { name: 'file-read', arguments: '{"path":' } },
      { function: { arguments: '"a"}' } },
      { function: { name: 'file-list', arguments: '{}' } },
    ],
  ],
  [
    'with the name in every piece',
    [
      { index: 0, function: { name: 'file-read', arguments: '{"path":' } },
      { index: 0, function: { name: 'file-read', arguments: '"a"}' } },
      { index: 1, function: { name: 'file-list', arguments: '{}' } },
    ],
  ],
  [
    'with ids alone',
    [
      { id: 'x', function: { name: 'file-read', arguments: '' } },
      { id: 'y', function: { name: 'file-list', arguments: '{}' } },
      { id: 'x', function: { arguments: '{"path":"a"}' } },
    ],
  ],
  [
    'under names of their own',
    [
      { index: 0, function: { name: 'functions.file-read', arguments: { path: 'a' } } },
      { index: 1, function: { name: 'file_list', arguments: {} } },
    ],
  ],
])('reads calls %s', async (_, calls) => {
  // Without numbers and ids, a name begins a new call and a piece without one continues the last.
  // With numbers, a repeated name must neither begin a call nor be appended to the name. With ids
  // alone, a late piece must find its way back to the call "x" after "y" has begun. In the last
  // case, names with a prefix or an underscore are matched to the offered tools, and arguments
  // that arrive as objects become text.
  server = await startTestServer(events([...calls.map(callChunk), lastChunk]))
  const { toolCalls } = await client().chat(ask, { tools: [tool('file-read'), tool('file-list')] })
  expect(toolCalls.map((call) => call.function)).toEqual([
    { name: 'file-read', arguments: '{"path":"a"}' },
    { name: 'file-list', arguments: '{}' },
  ])
  // Some of these formats contain no ids at all, yet results need one to refer to.
  expect(new Set(toolCalls.map(({ id }) => id)).size).toBe(2)
})

it('gives each call a unique id, even if a service starts counting again in each conversation', async () => {
  // The server repeats this answer, so the same id arrives twice.
  const call = { id: 'file-read:0', index: 0, function: { name: 'file-read', arguments: '{}' } }
  server = await startTestServer(events([callChunk(call), lastChunk]))
  const provider = client()
  // The questions are asked one after the other with the same client, as in one conversation.
  const answers = [await provider.chat(ask), await provider.chat(ask)]
  expect(new Set(answers.flatMap(({ toolCalls }) => toolCalls.map(({ id }) => id))).size).toBe(2)
})

it('reads the only call of an older server', async () => {
  const pieces = [{ name: 'file-read', arguments: '{"path":' }, { arguments: '"a"}' }]
  // The older format has a single function_call instead of a list, and only its first piece
  // contains the name.
  const chunks = pieces.map((function_call) => ({ choices: [{ delta: { function_call } }] }))
  server = await startTestServer(events([...chunks, lastChunk]))
  expect((await client().chat(ask)).toolCalls).toMatchObject([
    { function: { name: 'file-read', arguments: '{"path":"a"}' } },
  ])
})

it('keeps a call without a tool name, so that the model receives an error', async () => {
  // The arguments are there, but no piece ever names the tool. Dropping the call would leave the
  // model without a reaction to it.
  server = await startTestServer(events([callChunk({ function: { arguments: '{"path":"a"}' } }), lastChunk]))
  expect((await client().chat(ask)).toolCalls).toMatchObject([{ function: { name: '' } }])
})

it('reads texts in blocks, and a refusal', async () => {
  // The content is a list instead of a string, and the thinking block contains a further list.
  const blocks = [
    { type: 'thinking', thinking: [{ type: 'text', text: '想' }] },
    { type: 'text', text: '答案。' },
  ]
  const deltas = [{ content: blocks }, { refusal: '这个我不能做。' }]
  server = await startTestServer(events([...deltas.map((delta) => ({ choices: [{ delta }] })), lastChunk]))
  // The refusal is added to the text, so that the user can read the reason.
  expect(await client().chat(ask)).toMatchObject({ content: '答案。这个我不能做。', reasoningContent: '想' })
})

it('reads an answer that is not streamed', async () => {
  // The whole answer is one JSON body with "message" where a stream has "delta".
  const body = JSON.stringify({ choices: [{ message: { content: '好' }, finish_reason: 'stop' }] })
  // With status 200, this helper simply sends the given body.
  server = await startTestServer(refusal(200, body))
  expect((await client().chat(ask)).content).toBe('好')
})

it('sends a conversation in a form that any service accepts', async () => {
  server = await startTestServer(events([textChunk('好'), lastChunk]))
  const call = (id: string, args: string) =>
    ({ id, type: 'function', function: { name: 'plugin:x:y', arguments: args } }) as const
  // The conversation has several defects: arguments that aren't valid JSON, a user message between
  // a call and its result, a call without a result, a result without a call and an empty answer.
  await client().chat([
    ...ask,
    { role: 'assistant', content: '', tool_calls: [call('a', '{"x":1}'), call('b', '{broken')] },
    { role: 'user', content: '提示' },
    { role: 'tool', content: '结果', tool_call_id: 'a' },
    { role: 'tool', content: '没有人问', tool_call_id: 'gone' },
    { role: 'assistant', content: '' },
  ])
  // Results now follow their calls directly, and the user's message comes after them. The call "b"
  // gets empty arguments and a substitute result, while the result "gone" and the empty answer are
  // left out.
  expect(sentMessages(0)).toEqual([
    { role: 'user', content: '列出文件' },
    {
      role: 'assistant',
      content: '',
      tool_calls: [
        { id: 'a', type: 'function', function: { name: 'plugin_x_y', arguments: '{"x":1}' } },
        { id: 'b', type: 'function', function: { name: 'plugin_x_y', arguments: '{}' } },
      ],
    },
    { role: 'tool', content: '结果', tool_call_id: 'a' },
    { role: 'tool', content: '（未执行）', tool_call_id: 'b' },
    { role: 'user', content: '提示' },
  ])
})

it('requests answers up to the limit that the user has set for the model', async () => {
  server = await startTestServer(events([textChunk('好'), lastChunk]))
  await client('gpt-4o', { answerLimit: 32_000 }).chat(ask)
  // Without a limit from the user, the value known for this model applies, which is 16_384.
  await client('gpt-4o', { answerLimit: undefined }).chat(ask)
  expect(server.asked.map(({ body }) => body.max_tokens)).toEqual([32_000, 16_384])
})

it('replaces half characters', async () => {
  server = await startTestServer(events([textChunk('好'), lastChunk]))
  // The doubled backslash makes this ordinary text that only looks like an escape. Both it and the
  // complete emoji must stay as they are.
  const text = '路径 C:\\ud83d 和 😀'
  // An emoji consists of two UTF-16 units, so this slice leaves the first half alone, as happens
  // when a text is cut at a fixed length.
  await client().chat([{ role: 'user', content: `${text}${'😀'.slice(0, 1)}` }])
  expect(sentMessages(0)[0]?.content).toBe(`${text}\ufffd`)
})

it('returns the reasoning of a model with its answers, but not to another model', async () => {
  // The signature belongs to the call, not to the reasoning, so it has to be carried along
  // separately.
  const call = callChunk({
    index: 0,
    id: 'a',
    function: { name: 'file-list', arguments: '{}' },
    extra_content: { signature: 's' },
  })
  server = await startTestServer(
    events([{ choices: [{ delta: { reasoning_content: '先看' } }] }, call, lastChunk]),
  )
  const model = client()
  const { toolCalls, thinking } = await model.chat(ask)
  const conversation: LLMMessage[] = [
    ...ask,
    { role: 'assistant', content: '', tool_calls: toolCalls, thinking },
  ]
  // The same model gets back its reasoning and the signature.
  await model.chat(conversation)
  expect(sentMessages(1)[1]).toMatchObject({
    reasoning_content: '先看',
    tool_calls: [{ extra_content: { signature: 's' } }],
  })
  // Only the name of the model differs. The call itself must still be sent, because its result
  // would otherwise refer to nothing.
  await client('another').chat(conversation)
  expect(sentMessages(2)[1]).toMatchObject({ tool_calls: [{ function: { name: 'file-list' } }] })
  expect(JSON.stringify(sentMessages(2))).not.toMatch(/先看|signature/)
})

it('returns thinking between tags in its place in the text', async () => {
  const answer = '<think>\n先写。\n</think>\n\n我来写。'
  server = await startTestServer(events([textChunk(answer), lastChunk]))
  const { content, thinking } = await client().chat(ask)
  // The user sees neither the tags nor the thinking.
  expect(content).toBe('我来写。')
  await client().chat([...ask, { role: 'assistant', content, thinking }])
  // The sent text equals the original answer, including the line breaks within the tags.
  expect(sentMessages(1)[1]?.content).toBe(answer)
})

describe('a service that refuses a part of the request', () => {
  // Contains every field that the refusals below complain about, so that its absence from a later
  // request proves something.
  const full: ChatOptions = { temperature: 0.7, maxTokens: 393_216, tools: [tool('file-list')] }
  const good = events([textChunk('好'), lastChunk])

  it.each([
    ['Unrecognized request argument supplied: stream_options', 'stream_options'],
    ["Unsupported value: 'temperature' does not support 0.7 with this model", 'temperature'],
    ["Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead.", 'max_tokens'],
  ])(
    'gets requests without a rejected field from any client, and with it again after an hour: %s',
    async (complaint, field) => {
      // Only the first request is refused. The other requests all get the good answer.
      server = await startTestServer(refusal(400, JSON.stringify({ error: { message: complaint } })), good)
      await client('gpt-4o').chat(ask, full)
      await client('gpt-4o').chat(ask, full)
      // Moves the clock forward by 3_600_000 ms, which is one hour, without waiting.
      const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000)
      await client('gpt-4o').chat(ask, full)
      now.mockRestore()
      // The requests are the refused one, its repetition, that of a second client, which already
      // knows, and the one after an hour, which tries the field again.
      expect(server.asked.map(({ body }) => field in body)).toEqual([true, false, false, true])
      // Only the rejected field is omitted, while the tools are still offered.
      expect(server.asked[2]?.body.tools).toBeDefined()
    },
  )

  it('gets each of several simultaneous requests again after rejecting them', async () => {
    const noTools = refusal(400, '{"error":"gemma does not support tools"}')
    // Two refusals are needed, because both requests leave before either is answered.
    server = await startTestServer(noTools, noTools, good)
    const answers = await Promise.all([client().chat(ask, full), client().chat(ask, full)])
    expect(answers.map(({ content }) => content)).toEqual(['好', '好'])
    // Two refused requests and two repetitions. The client that is refused second must try again
    // too, although the other one may already have recorded the same refusal.
    expect(server.asked).toHaveLength(4)
  })

  it('gets requests according to what the user has set for the model', async () => {
    server = await startTestServer(good)
    // Both facts come from the user, so no refusal is needed to learn them.
    const answer = await client('any', { callsTools: false, reasons: true }).chat(ask, full)
    expect(answer).toMatchObject({ hasToolsInText: true })
    // The tools are missing from their field because they are described in the messages, and the
    // reasoning is turned on explicitly.
    const { tools, enable_thinking: reasons } = server.asked[0]!.body
    expect([tools, reasons]).toEqual([undefined, true])
    expect(JSON.stringify(sentMessages(0))).toContain('file-list')
  })

  it('gets an empty reasoning where one is missing, and otherwise a request without thinking', async () => {
    const missing = refusal(
      400,
      'The `reasoning_content` in the thinking mode must be passed back to the API.',
    )
    server = await startTestServer(missing, missing, good)
    // The assistant's message has no thinking, as if another model had written it, so there is no
    // reasoning to return.
    const said: LLMMessage[] = [...ask, { role: 'assistant', content: '两个。' }, ...ask]
    // The conversation is known only through the surrounding task, since chat has no parameter for
    // it.
    const inConversation = (conversationId: string) => {
      const task = { taskId: 't', conversationId, signal: new AbortController().signal }
      return enterTask(task, () => client().chat(said))
    }
    await inConversation('one')
    await inConversation('one')
    await inConversation('another')
    const sent = server.asked.map(({ body }, at) => [sentMessages(at)[1]?.reasoning_content, body.thinking])
    const off = [undefined, { type: 'disabled' }]
    // Request 0 lacks the field and is refused. Request 1 sends an empty one and is refused too,
    // so request 2 turns thinking off. Request 3 belongs to the same conversation and starts with
    // thinking off, while request 4 comes from another conversation and begins anew.
    expect(sent).toEqual([[undefined, undefined], ['', undefined], off, off, [undefined, undefined]])
  })

  it('gets no images of tools and earlier messages, and the model is told', async () => {
    const blind = refusal(400, 'unknown variant `image_url`, expected `text`')
    const other = refusal(400, 'no')
    // The first two answers belong to the first question, the next two to the second and the last
    // one to the third.
    server = await startTestServer(other, other, blind, good, blind)
    const { config } = client()
    // One retry is allowed here, so that the client can find out whether the picture caused an
    // unclear refusal.
    const model = new OpenAIProvider({ ...config, maxRetries: 1 })
    // Has no "said", so it doesn't count as something that the user has just written.
    const pictured = (content: string, data: string): LLMMessage => ({
      ...{ role: 'user', content, images: [{ path: `/${data}.png`, mtimeMs: 0 }] },
      contentBlocks: [{ type: 'image_url', image_url: { url: `data:image/png;base64,${data}` } }],
    })
    const said: LLMMessage = { ...ask[0]!, said: '列出文件' }
    const shown = [said, pictured('截图', 'AAAA')]
    await expect(model.chat(shown)).rejects.toThrow('no') // also without the picture, so it wasn't at fault
    await model.chat(shown)
    const hasPicture = server.asked.map(({ body }) => JSON.stringify(body).includes('base64'))
    // The picture is left out of the second attempt, but sent again with the next question,
    // because the refusal "no" remained without it. Only the explicit complaint about image_url
    // then leads to a request without the picture.
    expect(hasPicture).toEqual([true, false, true, false])
    // The model is told which file it hasn't seen, so that it doesn't answer as if it had.
    expect(sentMessages(3)[1]?.content).toContain('没有看到它们：AAAA.png')
    // The finding is available through a configuration that came from another client.
    expect(imageProblem(config)).toContain('看不了图片')
    // What the user has set takes precedence over what was learned.
    expect(imageProblem({ ...config, facts: { vision: true } })).toBeUndefined()
    // The user has sent this picture with the current question. Answering without it would be
    // misleading, so the error is passed on.
    await expect(model.chat([{ ...pictured('看看', 'BBBB'), said: '看看' }])).rejects.toThrow('image_url')
    // The last question led to a single request, although a retry was allowed.
    expect(server.asked).toHaveLength(5)
  })

  it('gets the tools as text if the model does not support tool calls', async () => {
    server = await startTestServer(refusal(400, '{"error":"gemma does not support tools"}'), good)
    expect(await client().chat(ask, full)).toMatchObject({ hasToolsInText: true })
    expect(server.asked[1]?.body.tools).toBeUndefined()
    // The first message now describes the tools, and the result says so, because calls will arrive
    // as text.
    expect(sentMessages(1)[0]?.content).toContain('file-list')
  })

  it('gets tools without arguments without a schema', async () => {
    // The complaint is about the schema's properties, and the body wraps the error in an array
    // instead of an object.
    const text = 'function_declarations[0].parameters.properties: should be non-empty for OBJECT type'
    server = await startTestServer(refusal(400, JSON.stringify([{ error: { message: text } }])), good)
    await client().chat(ask, full)
    const tools = server.asked.map(({ body }) => JSON.stringify(body.tools).includes('parameters'))
    // The tool itself is still offered the second time, only without its parameters.
    expect(tools).toEqual([true, false])
  })

  it('gets simple roles if its template supports no others', async () => {
    server = await startTestServer(refusal(400, 'System message must be at the beginning.'), good)
    const system = (content: string): LLMMessage => ({ role: 'system', content })
    // Two system messages are at the beginning and one is at the end, where this template doesn't
    // allow it.
    await client().chat([system('一'), system('二'), ...ask, system('三')])
    // The first two are joined by a blank line. The last one is appended to the user's message, so
    // its text and its place are kept.
    expect(sentMessages(1)).toEqual([
      { role: 'system', content: '一\n\n二' },
      { role: 'user', content: '列出文件\n\n三' },
    ])
  })

  it('gets no further request after a part of the answer, because the user has seen it', async () => {
    // The status was already 200 when this arrived, so the error comes as a chunk after some text.
    const failure = { error: { code: 400, message: 'Context size has been exceeded' } }
    server = await startTestServer(events([textChunk('一半'), failure]))
    // Twenty results of 5000 characters make up 100_000 characters, a conversation long enough for
    // the complaint to be plausible.
    const read: LLMMessage[] = Array.from({ length: 20 }, (_, at) => ({
      ...{ role: 'tool', tool_call_id: `${at}`, content: '长'.repeat(5000) },
    }))
    // The ids "0" to "19" match those of the results, so that each result has its call.
    const calls = read.map(({ tool_call_id: id = '' }) => ({
      ...{ id, type: 'function' as const, function: { name: 'file-read', arguments: '{}' } },
    }))
    const conversation: LLMMessage[] = [
      ...ask,
      { role: 'assistant', content: '', tool_calls: calls },
      ...read,
    ]
    await expect(client().chat(conversation)).rejects.toThrow('exceeded')
    // A second attempt would begin the answer again below the half that was already shown.
    expect(server.asked).toHaveLength(1)
  })

  it('gets no further request after any other error', async () => {
    // The complaint doesn't say which part is wrong, so there is nothing to adapt.
    server = await startTestServer(
      refusal(400, '{"error":{"message":"Invalid","type":"invalid_request_error"}}'),
    )
    await expect(client().chat(ask, full)).rejects.toThrow('Invalid')
    expect(server.asked).toHaveLength(1)
  })
})
