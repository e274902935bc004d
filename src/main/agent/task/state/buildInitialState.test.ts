import { expect, test } from 'vitest'
import type { ClassificationResult } from '../../classify/classification'
import { extractDialog, extractFinalContent } from './dialog'
import { buildInitialState } from './buildInitialState'
import { emptyState } from './AgentState'

const classification: ClassificationResult = {
  category: 'tool-task',
  confidence: 1,
  docParams: { type: '', format: '', length: '', language: '', tone: '', audience: '', isOutline: false },
  docSubType: 'general',
  complexity: { level: 3, reason: '', estimatedPipelineSteps: 0, estimatedTimeMs: 0 },
  modification: { type: 'none', description: '', needsPreviousFile: false },
  pipeline: { stages: ['plan', 'execute'], enableQualityGate: false, enableAutoRetry: false },
  relatedToPrevious: false,
}

test('a task begins with its rules, the recent conversation, and the goal with its attachments as first user message', () => {
  const state = buildInitialState(
    '做一个网页',
    {
      taskId: 't',
      config: { modelId: 'm' },
      skillGuide: '技能：网页',
      metadata: {
        agentSystemPrompt: ' 你是设计师 ',
        memories: [{ title: '口味', content: '喜欢深色' }],
        conversationMessages: '用户: 早',
        conversationContext: '=== a.txt ===\n内容',
      },
    },
    classification,
  )
  const [rules, recent, user] = state.messages
  const text = rules!.content as string
  const order = [
    '你是设计师',
    '15. 局部修改',
    '【路径定位',
    '【工具使用纪律】',
    '【改文件前',
    '【收尾与验证',
    '- [口味] 喜欢深色',
    '技能：网页',
  ]
  const positions = order.map((part) => text.indexOf(part))
  expect(positions).toEqual([...positions].sort((a, b) => a - b))
  expect(positions[0]).toBeGreaterThan(0)
  expect(recent).toMatchObject({ role: 'system', content: expect.stringContaining('用户: 早') })
  expect(user).toEqual({ role: 'user', content: '做一个网页\n\n=== a.txt ===\n内容' })
  expect(state).toMatchObject({
    plan: [{ description: '做一个网页', status: 'pending' }],
    config: { modelId: 'm', temperature: 0.7 },
    category: 'tool-task',
    needsReflection: false,
  })
})

test.each([
  ['把这个项目里所有页面的标题改成新的产品名称，并且检查链接是否仍然有效', true],
  ['你好，把这个项目里所有页面的标题改成新的产品名称，并且检查链接是否仍然有效', false],
  ['改标题', false],
])('only a longer goal that is no greeting is worth a reflection: %s', (goal, expected) => {
  expect(buildInitialState(goal, { taskId: 't' }, classification).needsReflection).toBe(expected)
})

test('the dialog leaves out system messages and cuts tool results; the final text is the last that says something', () => {
  const state = emptyState()
  state.messages = [
    { role: 'system', content: 's' },
    {
      role: 'user',
      content: [
        { type: 'text', text: '看图' },
        { type: 'image_url', image_url: { url: 'data:' } },
      ],
    },
    { role: 'assistant', content: '好' },
    { role: 'tool', content: 'x'.repeat(300), tool_call_id: '1' },
    { role: 'assistant', content: ' ' },
  ]
  expect(extractDialog(state)).toBe(`User: 看图\nAI: 好\n[Tool Result] ${'x'.repeat(200)}`)
  expect(extractFinalContent(state)).toBe('好')
  expect(extractFinalContent({ messages: [], finalResult: '' })).toBe('任务执行完成')
})
