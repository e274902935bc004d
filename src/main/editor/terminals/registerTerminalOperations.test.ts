/*
 * Tests terminals with real shells, driven through the bridge as a page would drive them. Calls go
 * in by name, and output and exits come back as window events, which the helpers filter by
 * terminal id. One bridge serves all tests, so ids go on counting, while each test has a new
 * window.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { isProcessAlive } from '../../base/processes/processTree'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { registerTerminalOperations } from './registerTerminalOperations'

/**
 * The temporary folder may lie behind a link, as on macOS; the resolved path is the one that pwd
 * is expected to print.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'terminals-')))
const bridge = new Bridge()
const end = registerTerminalOperations(bridge)
let window: TestWindow
beforeEach(() => {
  window = new TestWindow(bridge)
})
// Shells that are left over are ended first, since they still have the folder as their working
// directory.
afterAll(async () => {
  await end()
  rmSync(folder, { recursive: true })
})

const start = async (...args: unknown[]) => (await window.call<{ id: number }>('pty.create', ...args)).id
const type = (id: number, text: string) => window.call('pty.write', id, text)
const eventsOf = (id: number, name: string) =>
  window.events.filter((event) => event.name === name && event.value.id === id)
const printed = (id: number) =>
  eventsOf(id, 'pty.onData')
    .map(({ value }) => value.data)
    .join('')
const seen = (id: number, text: string | RegExp) => vi.waitFor(() => expect(printed(id)).toMatch(text), 5000)

test('a shell starts in its folder, reads input, and reports its end', async () => {
  // The id is 1 only because this test creates the first terminal on the shared bridge.
  expect(await window.call('pty.create', folder, '/bin/sh')).toEqual({
    id: 1,
    shell: 'sh',
    cols: 120,
    rows: 30,
  })
  // The order here is columns, rows, whereas stty prints rows first: hence "17 91" below.
  await window.call('pty.resize', 1, 91, 17)
  await type(1, 'pwd; stty size; echo $TERM $COLORTERM\n')
  await seen(1, folder)
  await seen(1, /17 91\s+xterm-256color truecolor/)
  await type(1, 'exit 3\n')
  await vi.waitFor(() => expect(eventsOf(1, 'pty.onExit')).toEqual([expect.anything()]))
  expect(eventsOf(1, 'pty.onExit')[0]!.value).toEqual({ id: 1, exitCode: 3 })
  // The exit removed the terminal from the map, so writing to it reports false instead of
  // throwing.
  expect(await type(1, 'x')).toBe(false)
})

test('reports a folder or program that does not exist', async () => {
  await expect(start(join(folder, 'gone'))).rejects.toThrow('工作目录不存在')
  await expect(start(folder, '/bin/no-such-shell')).rejects.toThrow('找不到程序')
})

test('a terminal is ready if its shell is waiting for a command', async () => {
  const id = await start(folder, '/bin/sh')
  const isReady = (place = folder) => window.call('pty.isReadyIn', id, place)
  await vi.waitFor(async () => expect(await isReady()).toBe(true))
  expect(await isReady(tmpdir())).toBe(false)
  await type(id, 'sleep 60\n')
  // While sleep runs, its process group is in the foreground instead of the shell's, so the
  // terminal isn't ready even though the folder is right.
  await vi.waitFor(async () => expect(await isReady()).toBe(false))
  await type(id, '\x03')
  await vi.waitFor(async () => expect(await isReady()).toBe(true))
})

test('pauses endless output until it is drawn, and can be interrupted at once', async () => {
  const id = await start(folder, '/bin/sh')
  await type(id, 'yes\n')
  await vi.waitFor(() => expect(printed(id).length).toBeGreaterThan(200_000), 5000)
  const before = printed(id).length
  await new Promise((later) => setTimeout(later, 200))
  // Nothing has been acknowledged, so the shell must be paused by now and little more may arrive
  // in 200 ms.
  expect(printed(id).length).toBeLessThan(before + 100_000)
  await type(id, '\x03')
  // Reporting all output as drawn lets the paused terminal go on; otherwise the answer to the next
  // command might never arrive.
  await window.call('pty.acknowledge', id, printed(id).length)
  // The terminal echoes what is typed, so the sum is left to the shell: "still 42" can only come
  // from its output.
  await type(id, 'echo still $((40 + 2))\n')
  await seen(id, 'still 42')
})

test.each(['userReloads', 'userCloses'] as const)(
  'ends the shell and its processes with the page: %s',
  async (leave) => {
    const id = await start(folder, '/bin/bash')
    // The shell ignores both signals and sleep inherits this, so a hang-up alone ends neither; the
    // whole process tree has to be killed. The echoed command holds no digits after "pids", so the
    // pattern waits for the real ids.
    await type(id, `trap '' HUP TERM; sleep 60 & echo pids $$ $!\n`)
    await seen(id, /pids \d+ \d+/)
    const pids = /pids (\d+) (\d+)/.exec(printed(id))!.slice(1).map(Number)
    window[leave]()
    await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]), 5000)
    expect(await type(id, 'x')).toBe(false)
  },
)

test.runIf(process.platform === 'win32')(
  'runs the shell of Windows in a folder with a Chinese name',
  async () => {
    const place = join(folder, '工作 区')
    mkdirSync(place)
    // Wine connects a program to its terminal only by these names.
    const id = await start(place, 'cmd.exe', ['/c', 'cmd.exe', '<CONIN$', '>CONOUT$'])
    await vi.waitFor(() => expect(printed(id)).toContain(`${place}>`), 20_000)
    await type(id, 'echo 你好 %TERM%\r')
    await seen(id, /你好 xterm-256color/)
    await type(id, 'exit 3\r')
    await vi.waitFor(() => expect(eventsOf(id, 'pty.onExit')[0]?.value.exitCode).toBe(3), 10_000)
  },
)
