/*
 * Checks with one mixed list of tool results which steps count as web reading, where titles come
 * from, and that repeated addresses are merged.
 */
import { expect, it } from 'vitest'
import type { AgentStep, AgentStepMetadata } from '../../../../../shared/agent/events'
import { browsedPages } from './browsedPages'

const globe = { icon: 'Globe', label: '请求' } as const
/**
 * The given metadata is spread after the default status, so a case can replace `success` with
 * `error`.
 */
const resultStep = (metadata: AgentStepMetadata): AgentStep => ({
  ...{ id: 'x', type: 'tool_result', content: '', timestamp: 0 },
  metadata: { status: 'success', ...metadata },
})

it('lists each web page once, and no links from the user’s own files', () => {
  // The first two steps share this address, and the first result is JSON cut off in the middle.
  // The POST and the failed request must be dropped, as must the link found by a tool whose icon
  // isn't a globe.
  const page = { toolName: 'http-client', display: globe, args: { url: 'https://www.example.com/a' } }
  const steps = [
    resultStep({ ...page, result: '{"success": true, "headers": {"date": "Mon' }),
    resultStep({ ...page, result: '{"body": "<title>Twice</title>"}' }),
    resultStep({ ...page, args: { url: 'https://api.example.com', method: 'POST' } }),
    resultStep({ ...page, args: { url: 'https://gone.example.com' }, status: 'error' }),
    resultStep({
      toolName: 'web-search',
      result: '1. [One](https://one.example) 2. [Two](https://two.example)',
    }),
    resultStep({
      toolName: 'content-search',
      display: { icon: 'Search', label: '搜索' },
      result: '[Link](https://in-a-readme.example)',
    }),
  ]
  // The first page has no title in its result, so its domain is used. `Twice` is missing because
  // the earlier entry for an address wins.
  expect(browsedPages(steps).map(({ title, url }) => [title, url])).toEqual([
    ['example.com', 'https://www.example.com/a'],
    ['One', 'https://one.example'],
    ['Two', 'https://two.example'],
  ])
})
