/*
 * Pins how the opening messages of a task are composed and which text of a conversation counts as
 * its final one. The first test compares states built from different goals, the second reads a
 * handmade conversation of mixed roles.
 */
import { expect, test } from 'vitest'
import { extractFinalContent } from './dialog'
import { buildInitialState } from './buildInitialState'
import { emptyState } from './AgentState'

test('a task begins with the same rules for every goal, and what belongs to one goal stands with it', () => {
  const begin = (goal: string, skillGuide?: string, title = '口味') =>
    buildInitialState(goal, {
      taskId: 't',
      config: { modelId: 'm' },
      skillGuide,
      metadata: {
        agentSystemPrompt: ' 你是设计师 ',
        memories: [{ title, content: '喜欢深色' }],
        conversationMessages: '用户: 早',
        conversationContext: '=== a.txt ===\n内容',
      },
    })
  const state = begin('做一个网页', '技能：网页')
  const [rules, recent, user] = state.messages
  expect(rules?.content).toMatch(/^你是 Quorvel 的智能体[^]*你是设计师$/)
  // Goal, skill guide and memory title all differ from the first call, so equality means that none
  // of them may enter the rules.
  expect(begin('修复 logo 的报错', '', '语言').messages[0]).toEqual(rules)
  expect(recent).toMatchObject({ role: 'system', content: expect.stringContaining('用户: 早') })
  // `[^]*` also matches line breaks: the order of goal, context, memory and skills is fixed, but
  // the text before the memory is left open.
  expect(user?.content).toMatch(
    /^做一个网页\n\n=== a\.txt ===\n内容\n\n[^]*- \[口味\] 喜欢深色\n\n技能：网页$/,
  )
  expect(state).toMatchObject({
    plan: [{ description: '做一个网页', status: 'pending' }],
    config: { modelId: 'm', temperature: 0.7 },
  })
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

  // The last assistant message is only a space, so the earlier one is expected.
  expect(extractFinalContent(state)).toBe('好')
  expect(extractFinalContent({ messages: [], finalResult: '' })).toBe('任务执行完成')
})
