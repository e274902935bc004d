import { expect, it } from 'vitest'
import type { PlanStep } from '../../../shared/agent/work'
import type { ChatOptions, LLMMessage, LLMProvider } from '../../models/request/types'
import { BaseTool } from '../../tools/registry/BaseTool'
import { registerClosingTools } from '../../tools/registry/registerClosingTools'
import { ToolRegistry } from '../../tools/registry/ToolRegistry'
import type { SecurityLevel, ToolArgs } from '../../tools/registry/types'
import { emptyState } from '../task/state/AgentState'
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
  async execute({ fails, path }: ToolArgs) {
    if (fails) throw new Error('不行')
    return { success: true, path: String(path) }
  }
}

type Call = [name: string, args?: object]
/** A text, or calls with a text before them. */
type Turn = string | [text: string, ...calls: Call[]]

const write: Turn = ['我来写', ['file-write', { path: 'a.html', content: '<h1>' }]]
const read: Turn = ['先看看', ['file-read', { path: 'a.html' }]]
const complete: Call = ['task_complete', {}]

/** Plays its turns, the last one again and again; like most services it refuses a call without its answer. */
function model(turns: Turn[], thoughts = '') {
  const asked: LLMMessage[][] = []
  const chat = async (messages: LLMMessage[], _options?: ChatOptions) => {
    expect(unpaired(messages)).toEqual([])
    asked.push(messages)
    const turn = turns[Math.min(asked.length, turns.length) - 1] ?? ''
    const [content, ...calls] = typeof turn === 'string' ? [turn] : turn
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
      finishReason: 'stop',
    }
  }
  return { provider: { ...scriptedProvider(), chat } as LLMProvider, asked }
}

/** Calls that the very next messages do not answer, and answers without a call. */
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

async function run(
  goal: string,
  turns: Turn[],
  plan: PlanStep[] = [{ description: goal, status: 'running' }],
  thoughts = '',
) {
  const toolRegistry = new ToolRegistry()
  registerClosingTools(toolRegistry)
  toolRegistry.registerTool(new TestTool('file-write', 'high'))
  toolRegistry.registerTool(new TestTool('file-read', 'low'))
  const { provider, asked } = model(turns, thoughts)
  const { context, lines } = contextOf({ llmProvider: provider, toolRegistry })
  const state = {
    ...emptyState(),
    taskId: 't',
    goal,
    category: 'tool-task',
    plan,
    messages: [
      { role: 'system' as const, content: 'rules' },
      { role: 'user' as const, content: goal },
    ],
  }
  const result = await executeReactLoop({ ...context, state, plan })
  const orders = result.addedMessages.flatMap(({ role, content }) => (role === 'user' ? String(content) : []))
  return { ...result, asked, lines, orders, plan }
}

it.each<[string, string, Turn[]]>([
  ['a question by its answer', '闭包是什么？', ['函数和它的环境。']],
  ['a question that had to be looked up', 'a.html 里写了什么？', [read, '一个标题。']],
  ['a question, with nothing to be done', '闭包是什么？', [['函数和它的环境。', ['no_action_needed']]]],
  ['a short text by itself', '写一首诗', ['床前明月光']],
  ['work by what was made', '做一个网页', [write, '网页写好了，在 a.html。']],
  ['work by a tool', '做一个网页', [write, ['网页写好了', complete]]],
  ['work in one round', '做一个网页', [['写好了', ['file-write', { path: 'a.html' }], complete]]],
  ['work whose result is a list', '做一个网页', [write, '写好了，水果有：\n["苹果", "梨"]']],
  ['work that was done before', '把标题改成红色', [read, '标题已经是红色，不用改。']],
  ['work by the tool for no work', '做一个网页', [write, ['网页写好了', ['no_action_needed']]]],
])('a truthful closing is accepted at once: %s', async (_case, goal, turns) => {
  const { end, asked, plan, orders } = await run(goal, turns)
  expect({ end, requests: asked.length, orders }).toEqual({
    end: 'completed',
    requests: turns.length,
    orders: [],
  })
  expect(plan.every(({ status }) => status === 'done')).toBe(true)
})

it.each<[string, Turn, string]>([
  ['that nothing was done for', '我已经修改了 a.html。', '纯文字宣布完成无效'],
  ['that nothing was done for, by a tool', ['已修改 a.html', complete], '没有对应的成功写入或运行记录'],
  ['that leaves the work to the user', '看过了。建议你把第三行改成红色。', '什么都没有改变'],
  ['of what comes next', '结构清楚了。接下来我会修改 a.html。', '诚实地自我评估'],
])('a claim %s is sent back once', async (_case, claim, words) => {
  const stubborn = await run('把标题改成红色', [read, claim])
  expect(stubborn.asked).toHaveLength(3)
  const sentBack = [...stubborn.orders, ...stubborn.addedMessages.map(({ content }) => String(content))]
  expect(sentBack.filter((text) => text.includes(words)).length).toBeGreaterThan(0)
  const mended = await run('把标题改成红色', [read, claim, write, '标题是红色了。'])
  expect(mended).toMatchObject({ end: 'completed', completedByLLM: true })
  expect(mended.asked).toHaveLength(4)
})

it('whoever asks gets words, not only a closing', async () => {
  const { asked, end } = await run('闭包是什么？', [['', ['no_action_needed']], '函数和它的环境。'])
  expect({ requests: asked.length, end }).toEqual({ requests: 2, end: 'completed' })
})

it('a model that stands by a claim has done nothing all the same', async () => {
  expect((await run('把标题改成红色', [read, '我已经修改了 a.html。'])).end).toBe('unfinished')
})

it('work that would have nothing to do is refused twice', async () => {
  const { end, verifiedDone, completedByLLM, asked, addedMessages } = await run('做一个网页', [
    ['', ['no_action_needed']],
  ])
  expect({ end, verifiedDone, completedByLLM }).toEqual({
    end: 'no-action',
    verifiedDone: true,
    completedByLLM: false,
  })
  expect(asked).toHaveLength(3)
  expect(addedMessages.at(-3)?.content).toMatch(/^【重复提醒 · 第 2 次/)
})

it('every request of a long task holds an answer for each of its calls', async () => {
  const roundsOf = (part: number): Turn[] => [
    ['先看看', ['file-read', { path: `${part}.ts` }]],
    ['两个', ['file-write', { path: 'b', fails: true }], ['file-write', { path: `${part}.css` }]],
    ['写完了', ['file-write', { path: 'b', fails: true }], complete, ['no_action_needed']],
    `【步骤完成】${part}`,
    ['不存在的工具', ['make-coffee', {}]],
    ['【评估】NO\n【理由】b 还没有写', ['file-write', { path: `${part}.html` }]],
    '【评估】NO\n【理由】编译报错',
  ]
  const turns = Array.from({ length: 12 }, (_, at) => roundsOf(at + 1)).flat()
  const plan: PlanStep[] = Array.from({ length: 90 }, () => ({ description: '一步', status: 'running' }))
  const { asked } = await run('做一个网站', turns, plan)
  expect(asked).toHaveLength(80)
})

it('a model that says done three times and goes on working is left to the user', async () => {
  const { end, consecutiveEvalYes, toolRecords } = await run('做一个网页', [
    ['【评估】YES', ['file-write', { path: 'a' }]],
  ])
  expect({ end, consecutiveEvalYes, calls: toolRecords.length }).toEqual({
    end: 'undecided',
    consecutiveEvalYes: 3,
    calls: 2,
  })
})

it('a NO that claims what was never done weighs double', async () => {
  const no = '【评估】NO\n【理由】标题不对'
  const { orders, end } = await run('做一个网页', [write, `已创建 utils.js。\n${no}`, no, '网页写好了。'])
  expect(orders).toEqual([expect.stringContaining('幻觉校验拦截'), expect.stringContaining('第 3 次被打回')])
  expect(end).toBe('completed')
})

it('rounds that bring nothing end the run', async () => {
  const { end, isComplete, asked } = await run('做一个网页', [['我来写', ['file-write', { fails: true }]]])
  expect({ end, isComplete, requests: asked.length }).toEqual({
    end: 'stalled',
    isComplete: true,
    requests: 6,
  })
})

it('a call that a model only thinks of runs, unless the model has answered', async () => {
  const thoughts = '{"tool_calls":[{"function":{"name":"file-write","arguments":{"path":"a"}}}]}'
  const goal = '做一个网页'
  const { toolRecords } = await run(goal, ['', '好了'], undefined, thoughts)
  expect(toolRecords.map(({ name }) => name)).toEqual(['file-write'])
})

it('the marks of a model’s progress are told in plain words, unless they may be the answer', async () => {
  const told = async (goal: string, answer: string) => (await run(goal, [write, answer])).lines
  expect(await told('做一个网页', '写好了。\ntrue')).toContain('写好了。')
  const open = '写了一半。\n[{"step": 2, "task": "样式"}]'
  expect(await told('做一个网页', open)).toContain('写了一半。\n\n接下来还需要：样式')
  expect(await told('1 == 1 是什么？', '结果是：\ntrue')).not.toContain('结果是：')
})
