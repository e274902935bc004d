import { expect, it } from 'vitest'
import type { AgentStep, AgentStepMetadata } from '../../../../../shared/agent/events'
import { browsedPages } from './browsedPages'

const globe = { icon: 'Globe', label: '请求' } as const
const answered = (metadata: AgentStepMetadata): AgentStep => ({
  ...{ id: 'x', type: 'tool_result', content: '', timestamp: 0 },
  metadata: { status: 'success', ...metadata },
})

it('pages of the web are listed once, and nothing that the user’s own files link to', () => {
  const page = { toolName: 'http-client', display: globe, args: { url: 'https://www.example.com/a' } }
  const steps = [
    answered({ ...page, result: '{"success": true, "headers": {"date": "Mon' }),
    answered({ ...page, result: '{"body": "<title>Twice</title>"}' }),
    answered({ ...page, args: { url: 'https://api.example.com', method: 'POST' } }),
    answered({ ...page, args: { url: 'https://gone.example.com' }, status: 'error' }),
    answered({
      toolName: 'web-search',
      result: '1. [One](https://one.example) 2. [Two](https://two.example)',
    }),
    answered({
      toolName: 'content-search',
      display: { icon: 'Search', label: '搜索' },
      result: '[Link](https://in-a-readme.example)',
    }),
  ]
  expect(browsedPages(steps).map(({ title, url }) => [title, url])).toEqual([
    ['example.com', 'https://www.example.com/a'],
    ['One', 'https://one.example'],
    ['Two', 'https://two.example'],
  ])
})
