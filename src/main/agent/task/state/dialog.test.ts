import { expect, test } from 'vitest'
import { extractFinalContent } from './dialog'
import { emptyState } from './AgentState'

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

  expect(extractFinalContent(state)).toBe('好')
  expect(extractFinalContent({ messages: [], finalResult: '' })).toBe('任务执行完成')
})
