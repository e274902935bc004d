import { expect, it } from 'vitest'
import { ModelError } from '../../models/request/ModelError'
import type { ChatOptions, LLMMessage, LLMProvider } from '../../models/request/types'
import { BaseTool, NO_EFFECTS } from '../../tools/registry/BaseTool'
import { judgeEnding } from '../outcome/judgeEnding'
import { registerClosingTools } from '../../tools/registry/registerClosingTools'
import { ToolRegistry } from '../../tools/registry/ToolRegistry'
import type { SecurityLevel, ToolArgs } from '../../tools/registry/types'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { lastAnswer } from '../task/state/dialog'
import { contextOf, scriptedProvider } from '../testAgent'
import { executeReactLoop } from './executeReactLoop'

class TestTool extends BaseTool {
  readonly description = ''
  readonly inputSchema = { type: 'object', properties: {} }
  constructor(
    readonly name: string,
    readonly securityLevel: SecurityLevel,
  ) {
    super()
  }
  override effects({ path }: ToolArgs) {
    return this.securityLevel === 'high' ? { ...NO_EFFECTS, writes: [`/w/${String(path)}`] } : NO_EFFECTS
  }
  async execute({ fails, path }: ToolArgs) {
    if (fails) throw new Error('不行')
    return { success: true, path: String(path) }
  }
}

type Call = [name: string, args?: object]
/** A text, a text followed by calls, or the beginning of an answer whose connection breaks. */
type Turn =
  | string
  | [text: string, ...calls: Call[]]
  | { begun: string; call?: string }
  | { text: string; finishReason: string }

const write: Turn = ['我来写', ['file-write', { path: 'a.html', content: '<h1>' }]]
const read: Turn = ['先看看', ['file-read', { path: 'a.html' }]]
const complete: Call = ['task_complete', {}]

/**
 * A model that returns the given turns and repeats the last one. Like most services, it rejects a call without a
 * result.
 */
function model(turns: Turn[], thoughts = '') {
  const asked: LLMMessage[][] = []
  const chat = async (messages: LLMMessage[], options?: ChatOptions) => {
    expect(unpaired(messages)).toEqual([])
    asked.push(messages)
    const turn = turns[Math.min(asked.length, turns.length) - 1] ?? ''
    if (typeof turn === 'object' && 'begun' in turn) {
      options?.onStream?.(turn.begun)
      if (turn.call) options?.onToolCall?.(turn.call)
      throw Object.assign(new ModelError('broken', 'ECONNRESET'), { isMidAnswer: true })
    }
    const { finishReason = 'stop', text } = turn as { text?: string; finishReason?: string }
    const [content, ...calls]: [string, ...Call[]] = Array.isArray(turn) ? turn : [text ?? String(turn)]
    return {
      content,
      toolCalls: calls.map(([name, args = {}], at) => ({
        id: `${asked.length}-${at}`,
        type: 'function' as const,
        function: { name, arguments: JSON.stringify(args) },
      })),
      tokenUsage: { prompt: 1000, completion: 1, total: 1001 },
      modelName: 'test',
      reasoningContent: thoughts,
      finishReason,
    }
  }
  return { provider: { ...scriptedProvider(), chat } as LLMProvider, asked }
}

/** Returns calls without a result directly after them, and results without a call. */
function unpaired(messages: LLMMessage[]): string[] {
  const open = new Set<string>()
  const wrong: string[] = []
  for (const { role, tool_calls: calls = [], tool_call_id: id = '' } of messages) {
    if (role === 'tool' && !open.delete(id)) wrong.push(id)
    if (role !== 'tool') wrong.push(...open)
    if (role !== 'tool') open.clear()
    for (const call of calls) open.add(call.id)
  }
  return [...wrong, ...open]
}

async function run(goal: string, turns: Turn[], changed: Partial<AgentState> = {}, thoughts = '') {
  const toolRegistry = new ToolRegistry()
  registerClosingTools(toolRegistry)
  toolRegistry.registerTool(new TestTool('file-write', 'high'))
  toolRegistry.registerTool(new TestTool('file-read', 'low'))
  const { provider, asked } = model(turns, thoughts)
  const { context, lines } = contextOf({ llmProvider: provider, toolRegistry })
  const messages: LLMMessage[] = [
    { role: 'system', content: 'rules' },
    { role: 'user', content: goal },
  ]
  const state = { ...emptyState(), taskId: 't', goal, messages, ...changed }
  const result = await executeReactLoop({ ...context, state })
  const { toolRecords: records, stop, addedMessages } = result
  const facts = {
    requirements: [],
    faults: [],
    doubts: [],
    hasChanged: records.some(({ changedFiles }) => changedFiles),
    hasPassedChecks: false,
  }
  const ending = judgeEnding({ records, stop, ...facts }).kind
  const lastWords = lastAnswer(addedMessages)
  return { ...result, asked, lines, ending, lastWords }
}

const answered: Call = ['no_action_needed']
const sentence = '网页写好了，在 a.html。'

it.each<[string, Turn[], string]>([
  ['an answer', [['函数和它的环境。', answered]], 'answered'],
  ['an answer that had to be looked up', [read, ['一个标题。', answered]], 'answered'],
  ['a change', [write, [sentence, complete]], 'done'],
  ['a change in one answer', [[sentence, ['file-write', { path: 'a.html' }], complete]], 'done'],
  ['a question to the user', [['用什么颜色？', ['task_incomplete', { need: '用什么颜色？' }]]], 'waiting'],
  ['unfinished work', [write, ['没有网络。', ['task_incomplete', { tasks: ['发布'] }]]], 'unfinished'],
])('a closing call ends the turn immediately: %s', async (_case, turns, ending) => {
  const { asked, ...end } = await run('做一个网页', turns)
  expect({ requests: asked.length, ending: end.ending }).toEqual({ requests: turns.length, ending })
})

it.each<[string, Turn, string]>([
  ['a call', ['好的，都做完了。', complete], 'done'],
  ['a mark', '【评估】YES', 'done'],
  ['a list of open tasks', '[{"task": "样式"}]', 'unfinished'],
  ['words', '是的。', 'answered'],
])(
  'an answer without a closing call is followed by one question, answered by %s',
  async (_case, reply, ending) => {
    const end = await run('做一个网页', [write, sentence, reply])
    expect(end.asked).toHaveLength(3)
    expect(end.asked[2]?.at(-1)?.content).toContain('程序自动发出')
    expect(end).toMatchObject({ ending, lastWords: sentence })
    expect(end.lines.join('')).not.toContain('都做完了')
  },
)

it('hides calls that a model writes as text after regular ones, and tells it once that they were not run', async () => {
  const markup = '<invoke name="file-write"><parameter name="path">b.html</parameter></invoke>'
  const turns: Turn[] = [write, `再写一页。\n${markup}`, `再试一次。\n${markup}`, ['', complete]]
  const { asked, addedMessages, toolRecords } = await run('做两个网页', turns)
  expect(asked[2]?.at(-1)?.content).toContain('写成了文字')
  expect(asked[3]?.at(-1)?.content).toContain('程序自动发出')
  expect(toolRecords.filter(({ name }) => name === 'file-write')).toHaveLength(1)
  const texts = addedMessages.map(({ content }) => content)
  expect(texts).toContain('再试一次。')
  expect(texts.join('')).not.toContain('invoke')
})

it('asks only once, and continues if the model works on', async () => {
  const turns: Turn[] = ['我先看看。', ['现在写', ['file-write', { path: 'a.html' }]], sentence]
  const { asked, lastWords, lines, ending } = await run('做一个网页', turns)
  expect({ requests: asked.length, lastWords, ending }).toEqual({
    requests: 3,
    lastWords: sentence,
    ending: 'answered',
  })
  expect(lines).toContain('现在写')
})

it('a role that may end with an answer is asked only after it has changed something', async () => {
  const role = { mayOnlyAnswer: true }
  expect((await run('做一个网页', ['用蓝色。'], role)).asked).toHaveLength(1)
  expect((await run('做一个网页', [write, '写好了。', ['', complete]], role)).asked).toHaveLength(3)
})

it('a list or "true" at the end of a normal answer is not read as a closing call', async () => {
  for (const answer of ['三个城市：\n["北京", "上海"]', '结果是：\ntrue', '都写好了。【评估】YES']) {
    const { lastWords, asked } = await run('闭包是什么？', [answer, ['', answered]])
    expect({ lastWords, requests: asked.length }).toEqual({ lastWords: answer, requests: 2 })
  }
})

it('the model is told about a failed change once, and may then close the turn', async () => {
  const failing: Turn = ['我来写', ['file-write', { path: 'a.html', content: '1', fails: true }]]
  const { asked, toolRecords } = await run('做一个网页', [failing, ['写好了。', complete]])
  expect(asked).toHaveLength(3)
  expect(asked[2]?.at(-1)?.content).toContain('a.html 没有改成')
  expect(toolRecords.map(({ name }) => name)).toEqual(['file-write', 'task_complete'])
})

it('a call that failed beside the closing call keeps the turn open', async () => {
  const blind: Turn = ['写好了。', ['file-write', { path: 'a.html', fails: true }], complete]
  const { asked, ending } = await run('做一个网页', [blind, write, [sentence, complete]])
  expect({ requests: asked.length, ending }).toEqual({ requests: 3, ending: 'done' })
})

it('a closing call without any answer or change is rejected once', async () => {
  const { asked, lastWords } = await run('闭包是什么？', [
    ['', answered],
    ['函数和它的环境。', answered],
  ])
  expect({ requests: asked.length, lastWords }).toEqual({ requests: 2, lastWords: '函数和它的环境。' })
})

it('long work is not limited, and each request contains a result for each call', async () => {
  const roundsOf = (part: number): Turn[] => [
    ['先看看', ['file-read', { path: `${part}.ts` }]],
    ['两个', ['file-write', { path: 'b', fails: true }], ['file-write', { path: `${part}.css` }]],
    ['写完了', ['file-write', { path: 'b', fails: true }], complete, answered],
    ['不存在的工具', ['make-coffee', {}]],
    ['再写一个', ['file-write', { path: `${part}.html` }]],
  ]
  const turns = Array.from({ length: 30 }, (_, at) => roundsOf(at + 1)).flat()
  const end: Turn = ['', ['task_incomplete', {}]]
  expect((await run('做一个网站', [...turns, end])).asked).toHaveLength(151)
})

it('the run ends after rounds without progress and at the round limit', async () => {
  const failing: Turn = ['我来写', ['file-write', { fails: true }]]
  const { stop, asked } = await run('做一个网页', [failing])
  expect({ stop, requests: asked.length }).toEqual({ stop: expect.stringContaining('6 轮'), requests: 6 })
  const config = { ...emptyState().config, maxIterations: 2 }
  expect((await run('做一个网页', [write, read, read], { config })).stop).toBe('已达到 2 轮的上限')
})

it('a call in the reasoning is run if the answer is empty', async () => {
  const thoughts = '{"tool_calls":[{"function":{"name":"file-write","arguments":{"path":"a"}}}]}'
  const { toolRecords } = await run('做一个网页', ['', ['好了', complete]], {}, thoughts)
  expect(toolRecords.map(({ name }) => name)).toEqual(['file-write', 'task_complete'])
})

it('an answer whose connection breaks is continued, or requested again if nothing of it was shown', async () => {
  const turns: Turn[] = [{ begun: '' }, write, { begun: '网页写' }, ['好了。', complete]]
  const { asked, lastWords, ending } = await run('做一个网页', turns)
  expect({ lastWords, ending }).toEqual({ lastWords: '网页写好了。', ending: 'done' })
  expect(asked[1]).toEqual(asked[0])
  expect(asked[3]?.slice(-2).map(({ content }) => content)).toEqual([
    '网页写',
    expect.stringContaining('断开'),
  ])
})

it('an answer that the service has cut off ends the turn with its reason', async () => {
  const { asked, stop, addedMessages } = await run('讲讲这件事', [
    { text: '首先', finishReason: 'content_filter' },
  ])
  expect({ requests: asked.length, stop }).toEqual({ requests: 1, stop: expect.stringContaining('内容审查') })
  expect(addedMessages).toMatchObject([{ content: '首先', isBrokenOff: true }])
})

it('a call that was cut off by the connection is requested again', async () => {
  const turns: Turn[] = [{ begun: '我来写', call: 'file-write' }, write, [sentence, complete]]
  const { asked, ending } = await run('做一个网页', turns)
  expect(asked[1]?.at(-1)?.content).toContain('分几次写入文件')
  expect(ending).toBe('done')
})

it('the run ends if the connection breaks again and again', async () => {
  for (const [begun, requests] of [
    ['', 3],
    ['网页', 9],
  ] as const) {
    const { asked, failure } = await run('做一个网页', [{ begun }])
    expect({ requests: asked.length, failure }).toEqual({ requests, failure: expect.any(ModelError) })
  }
})
