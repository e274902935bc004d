/*
 * Tests how sessions of language servers are shared, restarted and stopped, against a stubbed
 * `hostApi`. The module under test keeps its state between tests, so each test begins by stopping
 * the folder and clearing the problems.
 */
import { beforeEach, expect, it, vi } from 'vitest'

const config = { id: 'pyright', language: 'python', extensions: ['.py'], command: 'pyright', args: [] }
const start = vi.fn<() => Promise<object>>()
// Must precede the import below, because the module calls `hostApi.lsp.configs()` while it loads.
vi.stubGlobal('hostApi', { lsp: { configs: async () => [config], start, stopWorkspace: vi.fn() } })
const { forgetProblems, serverEnded, startServer, lspStopWorkspace, useServerProblems } =
  await import('./servers')

beforeEach(async () => {
  await lspStopWorkspace('/p')
  forgetProblems()
  // Session ids start again at `session-1` for each test.
  let count = 0
  start.mockReset().mockImplementation(async () => ({ success: true, sessionId: `session-${++count}` }))
})
const run = () => startServer(config, '/p')

it('ten files that open at once share one server', async () => {
  const sessions = await Promise.all(Array.from({ length: 10 }, run))
  expect(new Set(sessions)).toEqual(new Set(['session-1']))
  expect(start).toHaveBeenCalledOnce()
})

it('a server that keeps crashing isn’t restarted until the user tries again', async () => {
  const mayStart = []
  // Each end removes the session, so the next `run` starts a new one. The third end reaches the
  // limit.
  for (let times = 0; times < 3; times++) mayStart.push(serverEnded((await run())!))
  expect(mayStart).toEqual([true, true, false])
  expect(await run()).toBeUndefined()
  expect(useServerProblems.getState()).toEqual({ pyright: '语言服务器 pyright 接连退出，已不再启动' })
  forgetProblems()
  // Three sessions were used above, and the refused run started none, so this is the fourth.
  expect(await run()).toBe('session-4')
})

it('reports a missing server, and tries again with the next file', async () => {
  // Applies to the first start; the next falls back to the counting stub.
  start.mockResolvedValueOnce({ success: false, sessionId: '', error: '未找到语言服务器' })
  expect(await run()).toBeUndefined()
  expect(useServerProblems.getState()).toEqual({ pyright: '未找到语言服务器' })
  expect(await run()).toBe('session-1')
  expect(useServerProblems.getState()).toEqual({})
})

it('ignores the end of a server that was stopped', async () => {
  const session = (await run())!
  await lspStopWorkspace('/p')
  expect(serverEnded(session)).toBe(false)
  expect(useServerProblems.getState()).toEqual({})
})
