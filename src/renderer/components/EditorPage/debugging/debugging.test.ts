/*
 * Tests the debug session logic against a fake debugger whose answers and events the tests release
 * by hand. `listenToDebugger` hands its listeners to the fake, and `sendState` and `sendBound`
 * then call them as the host would. A start stays pending until a test resolves its entry in
 * `starts`, which makes it possible to send events before the session id is known. The store is
 * reset before each test, since the modules are loaded once and share it.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { DebugApi, DebugStateEvent, LaunchConfig } from '../../../../shared/hostApi/debug'
import { useFolder } from '../folder/useFolder'

// These modules would import the whole code editor.
vi.mock('../tabs/openFile', () => ({ openPathInTab: vi.fn() }))
vi.mock('../tabs/saveTab', () => ({ saveSilently: async () => {} }))
const toasts: string[] = []
// The array is read when a toast is shown, not when the mock is set up, so the hoisted mock can
// refer to it.
vi.mock('../../controls/overlays/Toast', () => ({ showToast: (text: string) => toasts.push(text) }))

type Start = Awaited<ReturnType<DebugApi['start']>>

let sendState: (event: DebugStateEvent) => void
let sendBound: (event: { sessionId: string; filePath: string; line: number }) => void
/**
 * The resolvers of the pending starts, in the order of the calls.
 */
const starts: ((resolve: Start) => void)[] = []
const debug = {
  start: vi.fn(() => new Promise<Start>((resolve) => starts.push(resolve))),
  stop: vi.fn(async () => ({ success: true })),
  setBreakpoints: vi.fn<(...args: Parameters<DebugApi['setBreakpoints']>) => Promise<{ isBound: boolean }[]>>(
    async () => [],
  ),
  getVariables: vi.fn(async () => [{ name: 'sum', value: '7', type: 'number' }]),
  onStateChange: (listener: typeof sendState) => (sendState = listener),
  onOutput: () => {},
  onBreakpointBound: (listener: typeof sendBound) => (sendBound = listener),
}
vi.stubGlobal('hostApi', { debug })
/**
 * Loaded dynamically because static imports would run before `hostApi` is stubbed.
 */
const { listenToDebugger, restartDebugging, startDebugging, stopDebugging } = await import('./debugging')
const { updateBreakpointPaths, toggleBreakpoint } = await import('./breakpoints')
const { useDebugConsole } = await import('./console/consoleLines')
const { useDebug } = await import('./useDebug')

const config: LaunchConfig = { name: '店', type: 'node', program: 'shop.js' }
const callFrames = [
  { id: '1.0', name: 'total', source: { name: 'shop.js', path: '/w/shop.js' }, line: 4, column: 1 },
]
/**
 * With the reason `other` the store becomes paused directly; `Break on start` first waits for the
 * breakpoints.
 */
const paused = (sessionId: string): DebugStateEvent => ({
  sessionId,
  state: 'paused',
  reason: 'other',
  callFrames,
})
const stopped = (sessionId: string): DebugStateEvent => ({ sessionId, state: 'stopped', exitCode: 0 })
const started = (sessionId: string): Start => ({ success: true, sessionId, pid: 1 })

beforeEach(() => {
  // Without an open folder `startDebugging` returns before it calls the debugger.
  useFolder.setState({ folder: { path: '/w', name: 'w' } })
  useDebug.setState(useDebug.getInitialState())
  starts.length = 0
  vi.clearAllMocks()
  listenToDebugger()
})

// In the third case the pause is still waiting for the breakpoints when the end is handled. The
// pause must then notice that its session is gone, or it would set the state back to paused.
it.each([
  ['a pause', [paused('1')], { state: 'paused', sessionId: '1', callStack: callFrames }],
  ['an end', [paused('1'), stopped('1')], { state: 'idle', sessionId: null, callStack: [] }],
  [
    'an end at the first line',
    [{ ...paused('1'), reason: 'Break on start' }, stopped('1')],
    { state: 'idle', sessionId: null, callStack: [] },
  ],
  ['the end of another session', [stopped('0')], { state: 'running', sessionId: '1' }],
])('handles %s whose event arrives before the session id', async (_, events, expected) => {
  const starting = startDebugging(config)
  // The files are saved before `debug.start` is called, so the resolver isn't there at once. The
  // state is already `starting`, so the events sent next are kept until the id arrives.
  await vi.waitFor(() => expect(starts).toHaveLength(1))
  events.forEach(sendState)
  starts[0]!(started('1'))
  await starting
  await new Promise((resolve) => setTimeout(resolve)) // all events have been handled then
  expect(useDebug.getState()).toMatchObject(expected)
})

it('ignores events of other windows’ sessions', async () => {
  sendState(paused('other'))
  expect(useDebug.getState()).toMatchObject({ state: 'idle', sessionId: null })
  useDebug.setState({ state: 'running', sessionId: '1' })
  sendState(stopped('other'))
  expect(useDebug.getState()).toMatchObject({ state: 'running', sessionId: '1' })
})

it('restarts once for several requests, after the running program has ended', async () => {
  useDebug.setState({ state: 'running', sessionId: '1', config })
  // The first call sets the state to `starting` before it waits for anything, so the second one
  // returns without a start.
  const restarts = [restartDebugging(), restartDebugging()]
  await vi.waitFor(() => expect(starts).toHaveLength(1))
  expect(debug.stop).toHaveBeenCalledExactlyOnceWith('1')
  // This event is kept during the start and handled when the id is `2`. As it belongs to session
  // `1`, it must not end the new one.
  sendState(stopped('1'))
  starts[0]!(started('2'))
  await Promise.all(restarts)
  expect(debug.start).toHaveBeenCalledOnce()
  expect(useDebug.getState()).toMatchObject({ state: 'running', sessionId: '2', config })
})

it('stops a program that is still starting', async () => {
  const starting = startDebugging(config)
  // Both calls wait for the same promise. `startDebugging` waited first, so it has stored the id
  // by the time `stopDebugging` reads it.
  const stopping = stopDebugging()
  await vi.waitFor(() => expect(starts).toHaveLength(1))
  starts[0]!(started('1'))
  await Promise.all([starting, stopping])
  expect(debug.stop).toHaveBeenCalledExactlyOnceWith('1')
  // The fake sends no `stopped` event here, so `stopDebugging` has to end the session itself.
  expect(useDebug.getState().state).toBe('idle')
})

it('becomes idle and shows the error when the start fails', async () => {
  const starting = startDebugging(config)
  await vi.waitFor(() => expect(starts).toHaveLength(1))
  // A failed start resolves with an error instead of rejecting.
  starts[0]!({ success: false, error: '端口已被占用' })
  await starting
  expect(useDebug.getState()).toMatchObject({ state: 'idle', config: null })
  expect(toasts.at(-1)).toBe('❌ 启动失败: 端口已被占用')
})

it('sends all breakpoints of a file, one list after the other', async () => {
  useDebug.setState({ state: 'paused', sessionId: '1' })
  await Promise.all([toggleBreakpoint('/w/shop.js', 4), toggleBreakpoint('/w/shop.js', 9)])
  await toggleBreakpoint('/w/shop.js', 4)
  expect(debug.setBreakpoints).toHaveBeenLastCalledWith('1', '/w/shop.js', [{ line: 9 }])
  expect(useDebug.getState().breakpoints).toEqual([{ filePath: '/w/shop.js', line: 9 }])
})

it('marks breakpoints without loaded code, and lists them when the program ends', async () => {
  useDebug.setState({ state: 'running', sessionId: '1' })
  debug.setBreakpoints.mockImplementation(async (_, __, lines) => lines.map(() => ({ isBound: false })))
  await toggleBreakpoint('/w/shop.ts', 4)
  await toggleBreakpoint('/w/shop.ts', 9)
  sendBound({ sessionId: '1', filePath: '/w/shop.ts', line: 9 })
  sendBound({ sessionId: 'other', filePath: '/w/shop.ts', line: 4 })
  expect(useDebug.getState().breakpoints.map(({ isBound }) => isBound)).toEqual([false, true])
  sendState(stopped('1'))
  // Console output is shown in batches after a short delay, so the test has to poll for it.
  await expect
    .poll(() => useDebugConsole.getState().pieces.at(-1)?.text)
    .toContain('断点没有生效：shop.ts:4。')
  updateBreakpointPaths('/w/shop.ts', '/w/店.ts')
  // The end of the session has also removed the `isBound` marks, so just the path and line remain.
  expect(useDebug.getState().breakpoints).toEqual([4, 9].map((line) => ({ filePath: '/w/店.ts', line })))
})
