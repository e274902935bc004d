/*
 * Checks the pieces of an export: the file name made from title and time, the text shown for a
 * message, and the Markdown section around it. The modules are imported inside the tests, so they
 * load only after the test storage and window have been set up.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { ChatMessage } from '../../../../shared/conversation'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  openTestWindow()
})

/**
 * The milliseconds must not appear in the name, which keeps 19 characters of the ISO time, up to
 * the seconds.
 */
const now = new Date('2026-01-02T03:04:05.678Z')

it.each([
  ['报告: a/b\n第二行?', '报告_ a_b_第二行_'],
  ['字'.repeat(60), '字'.repeat(50)],
  [' . ', 'untitled'],
])('the title %j becomes the file name %j with the time', async (title, name) => {
  const { exportFileName } = await import('./readForExport')
  expect(exportFileName(title, now)).toBe(`${name}_2026-01-02T03-04-05`)
})

const message = (fields: Partial<ChatMessage>) =>
  ({ id: 'm', role: 'assistant', timestamp: 1, content: '', ...fields }) as ChatMessage
/**
 * An answer that merely quotes a tool call has to be saved unchanged.
 */
const toolCallExample = '这样写：\n```json\n{"tool_calls": [{"name": "get_weather", "arguments": {}}]}\n```'
const image = { id: 'f', name: '图.png', type: 'image' as const, size: 1 }

it.each([
  [message({ role: 'user', content: '看图', files: [image] }), '附件：图.png\n\n看图'],
  [message({ content: '一半', thinking: '想', isStopped: true }), '一半\n\n> **已停止**'],
  [message({ content: toolCallExample }), toolCallExample],
  [message({ error: '没有网络' }), '> **请求失败** 没有网络'],
])('saves a message as it was shown: %#', async (message, text) => {
  const { shownText } = await import('./shownText')
  expect(shownText(message)).toBe(text)
})

it('closes an unfinished code block', async () => {
  const { toMarkdown } = await import('./readForExport')
  const text = toMarkdown({ role: 'assistant', content: '```js\nlet a' })
  expect(text).toBe('### 🤖 **Quorvel**\n\n```js\nlet a\n```')
})
