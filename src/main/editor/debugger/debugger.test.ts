/*
 * Runs the `debug.*` operations end to end against real child processes. The tests write small
 * programs or configuration files into a temporary folder, call the operations through a test
 * window, and compare the answers and the events that the window collects. A debugged program
 * first pauses at its start; breakpoints are set there, and `continue` lets it go on. Since states
 * and output arrive as events, the helpers poll the latest state instead of trusting that a call
 * has already taken effect. The folder, window and end function are made anew for each test.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import ts from 'typescript'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DebugApi, DebugOutputEvent, DebugStateEvent, LaunchConfig } from '../../../shared/hostApi/debug'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { registerDebugOperations } from './registerDebugOperations'

let folder: string
let window: TestWindow
let end: () => Promise<unknown>

beforeEach(() => {
  // The temporary directory is resolved first, because paths that the debugger reports are
  // compared with paths built from `folder`, and a symbolic link in between would make them
  // differ. The last part has a space and non-ASCII letters, which a file URL must encode, so the
  // tests also cover that conversion.
  folder = join(realpathSync(mkdtempSync(join(tmpdir(), 'debug-'))), '我的 项目')
  mkdirSync(folder)
  const bridge = new Bridge()
  window = new TestWindow(bridge)
  end = registerDebugOperations(bridge)
})

afterEach(async () => {
  // Programs are ended before their working folder is deleted. The folder itself is one level
  // inside the directory that `mkdtempSync` made, so its parent is what has to go.
  await end()
  rmSync(join(folder, '..'), { recursive: true, force: true })
})

/**
 * Both the arguments and the awaited result are typed from `DebugApi` by the name of the
 * operation, so a changed signature shows up here as a type error.
 */
const call = <Name extends keyof DebugApi>(name: Name, ...args: Parameters<DebugApi[Name]>) =>
  window.call<Awaited<ReturnType<DebugApi[Name]>>>(`debug.${name}`, ...args)

const write = (name: string, text: string) => writeFileSync(join(folder, name), text)
const valuesOf = (event: string) =>
  window.events.filter(({ name }) => name === event).map(({ value }) => value)
const states = () => valuesOf('debug.onStateChange') as unknown as DebugStateEvent[]
/**
 * Output arrives in pieces of no fixed size, so the pieces of one type are joined before a test
 * compares them.
 */
const printed = (type: DebugOutputEvent['type']) =>
  (valuesOf('debug.onOutput') as unknown as DebugOutputEvent[])
    .filter((output) => output.type === type)
    .map(({ text }) => text)
    .join('')

/**
 * Port 0 lets the system pick an unused port. The server is closed before the number is returned,
 * because the debugged program has to listen on that port itself.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  await new Promise((resolve) => server.close(resolve))
  return port
}

/**
 * Fields in `config` override the defaults, so `{ type: 'shell' }` replaces the Node type. A
 * refused start throws its error; tests that expect a refusal use `call('start', …)` directly.
 */
async function start(config: Partial<LaunchConfig>) {
  const started = await call('start', folder, { name: 'test', type: 'node', ...config })
  if (!started.success) throw new Error(started.error)
  return started
}

/**
 * Waits until the newest state is a pause whose top frame is at `line`, counted from 1. Earlier
 * pauses don't count, and on a timeout the error contains the last state seen.
 */
const paused = (line: number) =>
  vi.waitFor(
    () => {
      const last = states().at(-1)
      if (last?.state !== 'paused' || last.callFrames[0]?.line !== line) throw new Error(JSON.stringify(last))
      return last
    },
    { timeout: 10_000 },
  )
const stopped = () =>
  vi.waitFor(
    () => {
      const last = states().at(-1)
      if (last?.state !== 'stopped') throw new Error('still running')
      return last
    },
    { timeout: 10_000 },
  )

/**
 * With the prices 3 and 4, the sum is 7 and the program ends with code 3. The `NaN` is there
 * because JSON writes it as `null` inside an object, while on its own it must still be shown as
 * `NaN`.
 */
const shop = `const shelf = new Map([['乌龙', 3]])
function total(prices) {
  let sum = 0
  for (const price of prices) sum += price
  const order = { sum, at: NaN }
  shelf.delete('红茶')
  return order.sum
}
console.log('总价', total([3, 4]))
console.error('小心')
process.exitCode = 3
`

it('pauses at a breakpoint in a function, shows its variables, and ends with the program', async () => {
  write('shop.js', shop)
  const { sessionId, pid } = await start({ program: 'shop.js', inspect: true, inspectPort: await freePort() })
  // The program waits at its first line before running anything, which leaves time to set
  // breakpoints.
  await paused(1)
  const file = join(folder, 'shop.js')
  const set = await call('setBreakpoints', sessionId, file, [
    { line: 7 },
    { line: 4, condition: 'price > 100' },
  ])
  expect(set).toMatchObject([
    { line: 7, enabled: true },
    { line: 4, enabled: true },
  ])
  await call('continue', sessionId)
  const { callFrames } = await paused(7)
  const [frame] = callFrames
  expect(frame).toMatchObject({ name: 'total', source: { name: 'shop.js', path: file } })

  // `shelf` lives in the function that Node wraps around a CommonJS module, and so does `require`.
  // The first belongs to the user's code and must be listed, the second must not.
  const variables = await call('getVariables', sessionId, frame!.id)
  const values = Object.fromEntries(variables.map(({ name, value }) => [name, value]))
  expect(values).toMatchObject({ sum: '7', prices: 'Array(2)', order: 'Object', shelf: 'Map(1)' })
  expect(values).not.toHaveProperty('require')
  // Evaluated at the same time; `Promise.all` keeps the answers in the order of the texts. The
  // template literal is evaluated in the program, where the number 7 becomes a string and is
  // therefore shown in quotation marks. An expression that throws answers with its error text.
  const evaluated = ['order', 'order.at', 'shelf', '`${sum}`', 'missing'].map((text) =>
    call('evaluate', sessionId, frame!.id, text),
  )
  expect(await Promise.all(evaluated)).toEqual([
    '{"sum":7,"at":null}',
    'NaN',
    'Map(1)',
    '"7"',
    'ReferenceError: missing is not defined',
  ])

  await call('stepOut', sessionId)
  await paused(9)
  await call('continue', sessionId)
  expect(await stopped()).toMatchObject({ exitCode: 3 })
  expect(printed('stdout')).toBe('总价 7\n')
  expect(printed('stderr')).toBe('小心\n')
  expect(printed('system')).toContain('进程已退出，退出码: 3')
  // Signal 0 only tests whether the process exists, so the throw shows that it is gone.
  expect(() => process.kill(pid, 0)).toThrow()
})

it('steps only through user code until the program ends', async () => {
  write(
    'steps.js',
    "const { sep } = require('node:path')\nconst twice = (x) => {\n  return x + x\n}\ntwice(sep)\n",
  )
  const { sessionId } = await start({
    program: 'steps.js',
    inspect: true,
    inspectPort: await freePort(),
  })
  for (const line of [1, 2, 5, 3]) {
    await paused(line)
    await call('stepInto', sessionId)
  }
  // How many steps remain until the end isn't fixed, so a few more than needed are made. Each
  // waits until the program no longer runs; once it has stopped, its session is forgotten and a
  // step just answers false.
  for (let steps = 0; steps < 5; steps++) {
    await vi.waitFor(() => expect(states().at(-1)?.state).not.toBe('running'), 5000)
    await call('stepInto', sessionId)
  }
  expect(await stopped()).toMatchObject({ exitCode: 0 })
})

// `place` is the function and line expected on top when paused. The two idle programs have none:
// they only wait for events, so no user code is on the stack.
it.each([
  {
    does: 'works',
    code: 'function work() {\n  for (let sum = 1; ; sum++);\n}\nsetTimeout(work, 1)',
    place: 'work:2',
  },
  {
    does: 'works with others',
    code: "const { readFile } = require('node:fs/promises')\nconst read = async () => {\n  while (true) await readFile(__filename)\n}\nread()",
    place: 'read:3',
  },
  { does: 'waits for others', code: "require('node:http').createServer(() => {}).listen(0)" },
  { does: 'waits for its time', code: 'setInterval(() => {}, 1000)' },
])('pauses a program that $does, and continues it, repeatedly', async ({ code, place }) => {
  write('runs.js', `${code}\nconsole.log('begun')`)
  const { sessionId } = await start({ program: 'runs.js', inspect: true, inspectPort: await freePort() })
  // `getPauseData` answers null while there is no pause, so this polls until there is one.
  const pause = () => vi.waitUntil(() => call('getPauseData', sessionId), 5000)
  await pause()
  for (let time = 0; time < 2; time++) {
    expect(await call('continue', sessionId)).toBe(true)
    // `begun` is printed by the last line, so from then on the top-level code has run and only the
    // loop, server or timer is left to be interrupted.
    await vi.waitFor(() => expect(printed('stdout')).toBe('begun\n'))
    // The continue must have been reported before the next pause is requested, or the pause just
    // left could be taken for the new one.
    await vi.waitFor(() => expect(states().at(-1)?.state).toBe('running'))
    expect(await call('pause', sessionId)).toBe(true)
    const [frame] = (await pause()).callFrames
    // With no frame, the left side is undefined, which equals the absent `place` of the idle
    // programs.
    expect(frame && `${frame.name}:${frame.line}`).toBe(place)
  }
})

// A timer callback has no user code as its caller, so stepping out of it ends in Node's own code.
// The program must then run freely: if it paused again in a later tick, the counter wouldn't reach
// 200 and `done` wouldn't be printed.
it('continues normally after stepping out of an event handler', async () => {
  const code = "if (++ticks === 200) console.log('done')"
  write('ticks.js', `let ticks = 0\nfunction tick() {\n  ${code}\n}\nsetInterval(tick, 1)\n`)
  const { sessionId } = await start({ program: 'ticks.js', inspect: true, inspectPort: await freePort() })
  await paused(1)
  const set = (lines: { line: number }[]) =>
    call('setBreakpoints', sessionId, join(folder, 'ticks.js'), lines)
  await set([{ line: 3 }])
  await call('continue', sessionId)
  await paused(3)
  await set([])
  await call('stepOut', sessionId)
  await vi.waitFor(() => expect(printed('stdout')).toBe('done\n'), 5000)
})

it('reports that its port is in use, and never debugs another program on it', async () => {
  write('wait.js', 'setInterval(() => {}, 1000)')
  const config = { name: 'a', type: 'node', program: 'wait.js', inspect: true, inspectPort: await freePort() }
  const first = await start(config)
  await paused(1)
  const second = await call('start', folder, { ...config, name: 'b' })
  expect(second).toMatchObject({ success: false, error: expect.stringContaining('已被占用') })
  // The first program still obeys, so the refused start has neither taken over its debugger nor
  // ended it.
  expect(await call('continue', first.sessionId)).toBe(true)
  expect(await call('stop', first.sessionId)).toEqual({ success: true })
  // Checked without waiting: by the time `stop` answers, the stopped state must already have been
  // sent.
  expect(states().at(-1)).toMatchObject({ sessionId: first.sessionId, state: 'stopped' })
  await start(config) // the port is free again
})

const priceSource = `/** 总价 */
export interface Price {
  sum: number
}

export function total(prices: number[]): Price {
  const sum = prices.reduce((a, b) => a + b)
  return { sum }
}
`

it('pauses in compiled TypeScript by its source map, and reports breakpoints without code', async () => {
  mkdirSync(join(folder, 'src'))
  write('src/price.ts', priceSource)
  write(
    'src/index.ts',
    "import { total } from './price'\nconst list: number[] = [3, 4]\nconsole.log(total(list).sum)\n",
  )
  write('src/unused.ts', 'export const x = 1\n')
  const options = { outDir: join(folder, 'dist'), sourceMap: true, module: ts.ModuleKind.CommonJS }
  // Writes `dist/index.js` and `dist/price.js` with source maps. The program runs from `dist`,
  // while breakpoints and frames below refer to `src`.
  ts.createProgram([join(folder, 'src/index.ts')], options).emit()

  const { sessionId } = await start({ program: 'dist/index.js', inspect: true })
  await vi.waitFor(() => expect(states().at(-1)).toMatchObject({ state: 'paused' }))
  const set = (name: string, line: number) =>
    call('setBreakpoints', sessionId, join(folder, 'src', name), [{ line }])
  // At the first pause only `index.js` is loaded, so its breakpoint is bound at once. `price.js`
  // is loaded later by the import, and `unused.ts` isn't imported at all, so both report `isBound:
  // false`.
  expect(await set('index.ts', 3)).toMatchObject([{ line: 3, isBound: true }])
  expect(await set('price.ts', 6)).toMatchObject([{ line: 6, isBound: false }])
  expect(await set('unused.ts', 1)).toMatchObject([{ line: 1, isBound: false }])
  await call('continue', sessionId)
  expect((await paused(3)).callFrames[0]!.source).toEqual({
    name: 'index.ts',
    path: join(folder, 'src/index.ts'),
  })
  // Loading `price.js` binds its waiting breakpoint and tells the page so. No such event may come
  // for `unused.ts`.
  expect(valuesOf('debug.onBreakpointBound')).toEqual([
    { sessionId, filePath: join(folder, 'src/price.ts'), line: 6 },
  ])
  await call('continue', sessionId)
  const { callFrames } = await paused(7)
  expect(callFrames.slice(0, 2).map(({ source, line }) => `${source.name}:${line}`)).toEqual([
    'price.ts:7',
    'index.ts:3',
  ])
  await call('continue', sessionId)
  expect(await stopped()).toMatchObject({ exitCode: 0 })
})

// The last case has no open file. Its variable can't be filled, so the start must be refused with
// a request to open a file.
it.each([
  ['${file}', 'src/店.js', '店.js'],
  ['${workspaceFolder}/src/${fileBasenameNoExtension}.js', 'src/店.js', '店.js'],
  ['${workspaceFolder}/src/${fileBasename}', undefined, undefined],
])('starts %s with the open file', async (program, file, name) => {
  mkdirSync(join(folder, 'src'))
  write('src/店.js', "console.log(require('node:path').basename(__filename))")
  const config = { name: 'a', type: 'node', program }
  const started = await call('start', folder, config, file && join(folder, file))
  if (!name)
    return expect(started).toMatchObject({ success: false, error: expect.stringContaining('请先打开') })
  await stopped()
  expect(printed('stdout')).toBe(`${name}\n`)
})

it.each([
  ['stopped', (sessionId: string) => call('stop', sessionId)],
  ['left by its page', async () => window.userReloads()],
  ['ended with the workbench', () => end()],
])('runs no further line of a paused program that is %s', async (_, stop) => {
  write('precious.txt', 'x')
  write('clean.js', "const target = 'precious.txt'\nrequire('node:fs').rmSync(target)\n")
  const { sessionId } = await start({ program: 'clean.js', inspect: true })
  await paused(1)
  await call('setBreakpoints', sessionId, join(folder, 'clean.js'), [{ line: 2 }])
  await call('continue', sessionId)
  await paused(2)
  await stop(sessionId)
  await stopped()
  expect(existsSync(join(folder, 'precious.txt'))).toBe(true)
})

it('ends a program when its page is reloaded', async () => {
  write('wait.js', 'setInterval(() => {}, 1000)')
  const { pid } = await start({ program: 'wait.js' })
  window.userReloads()
  await stopped()
  expect(() => process.kill(pid, 0)).toThrow()
})

// The session holds back a program whose output the page hasn't yet acknowledged, so `yes` can't
// flood the page.
it('pauses a program that prints endlessly until the page has drawn its output', async () => {
  const { sessionId } = await start({ type: 'shell', command: 'yes' })
  const length = () => printed('stdout').length
  // Output counts as held back when at least 200,000 characters have come and none were added
  // within 100 ms. Answers the length reached.
  const waits = () =>
    vi.waitFor(
      async () => {
        const before = length()
        await new Promise((resolve) => setTimeout(resolve, 100))
        if (before < 200_000 || length() > before) throw new Error('it goes on')
        return before
      },
      { timeout: 10_000 },
    )
  const taken = await waits()
  expect(taken).toBeLessThan(500_000)
  // Reports everything received so far as drawn, which lets the program print on until it is held
  // back again.
  await call('acknowledge', sessionId, taken)
  expect(await waits()).toBeGreaterThan(taken)
})

it('shows the location in a script without a file', async () => {
  write('made.js', "eval('debugger //# sourceURL=file://shop/made.js')")
  const { sessionId } = await start({ program: 'made.js', inspect: true, inspectPort: await freePort() })
  await paused(1)
  await call('continue', sessionId)
  const named = { source: { name: 'made.js', path: 'file://shop/made.js' } }
  await vi.waitFor(() =>
    expect(states().at(-1)).toHaveProperty('callFrames.0', expect.objectContaining(named)),
  )
})

it('debugs two programs at once if no port is configured', async () => {
  write('wait.js', 'setInterval(() => {}, 1000)')
  const config = { program: 'wait.js', inspect: true }
  // Both programs are started before the loop begins, so they run at the same time, and the second
  // needs another port than the usual one. `continue` answers false until the debugger is
  // connected, hence the retries.
  for (const { sessionId } of [await start(config), await start(config)])
    await vi.waitFor(async () => expect(await call('continue', sessionId)).toBe(true))
})

// The shell starts Node in the background and waits for it, so the process to be ended is a child
// of the launched one. Its pid is read from what it prints.
it('ends everything that a stopped program has started', async () => {
  write('child.js', "console.log('child', process.pid); setInterval(() => {}, 1000)")
  write('server.sh', 'node child.js &\nwait\n')
  const { sessionId } = await start({ type: 'shell', command: 'sh server.sh' })
  const child = await vi.waitFor(
    () => {
      const [, pid] = /child (\d+)/.exec(printed('stdout')) ?? []
      if (!pid) throw new Error('not yet')
      return Number(pid)
    },
    { timeout: 10_000 },
  )
  await call('stop', sessionId)
  await vi.waitFor(() => expect(() => process.kill(child, 0)).toThrow(), 5000)
})

it('shows the error of a program, and pauses there', async () => {
  write('broken.js', "function open() {\n  throw new Error('没有钥匙')\n}\nopen()\n")
  const { sessionId } = await start({ program: 'broken.js', inspect: true, inspectPort: await freePort() })
  await paused(4)
  const toggle = (lines: { line: number }[]) =>
    call('setBreakpoints', sessionId, join(folder, 'broken.js'), lines)
  await Promise.all([toggle([{ line: 4 }]), toggle([])]) // toggled twice, so there is no breakpoint
  await call('continue', sessionId)
  // No breakpoint is left, so this pause comes from the uncaught error. Its text must be printed
  // already, before the program is continued and ends with code 1.
  await paused(2)
  expect(printed('stderr')).toBe('\n[异常] Error: 没有钥匙\n')
  await call('continue', sessionId)
  expect(await stopped()).toMatchObject({ exitCode: 1 })

  // This program can't even be parsed, so no line of it runs; the error must still reach the page.
  write('broken.js', 'const 一 = ]')
  await start({ program: 'broken.js', inspect: true, inspectPort: await freePort() })
  await vi.waitFor(() => expect(printed('stderr')).toContain("SyntaxError: Unexpected token ']'\n"))
})

// Each case gives a configuration and a part of the expected message. The port with an address is
// cast, because a configuration read from JSON can hold a string there despite its type.
it.each([
  [{ type: 'chrome' }, '无法解析启动命令，请检查配置'],
  [{ type: 'shell', command: '' }, '无法解析启动命令，请检查配置'],
  [{ program: 'a.js', cwd: 'gone' }, '工作目录不存在: '],
  [{ program: 'a.js', inspect: true, inspectPort: '0.0.0.0:9229' as unknown as number }, 'inspectPort 应是'],
  [{ type: 'custom', command: 'no-such-program-here' }, '找不到程序：no-such'],
])('refuses a configuration that cannot be started: %j', async (config, error) => {
  const answer = await call('start', folder, { name: '', type: 'node', ...config })
  expect(answer).toMatchObject({ success: false, error: expect.stringContaining(error) })
  // A refused start is told only by its answer; the page gets no state for it.
  expect(states()).toEqual([])
})

it('adds to a launch.json without losing comments', async () => {
  const path = join(folder, '.vscode/launch.json')
  mkdirSync(join(folder, '.vscode'))
  // The comment, the foreign field and the trailing comma would be lost or rejected by plain JSON
  // parsing and writing.
  writeFileSync(
    path,
    '{\n  // 我的\n  "inputs": [1],\n  "configurations": [\n    { "name": "a", "type": "chrome" },\n  ],\n}\n',
  )
  const added = await call('addLaunchConfigs', folder, [{ name: 'b', type: 'shell', command: 'ls' }])
  expect(added).toEqual({ success: true, path })
  const text = readFileSync(path, 'utf8')
  expect(text).toContain('// 我的')
  expect(text).toContain('"inputs": [1]')
  expect(await call('readLaunchConfig', folder)).toMatchObject({
    configurations: [{ name: 'a' }, { name: 'b' }],
  })

  // The list isn't closed here. Even with nothing to add, the call must fail and leave the text
  // exactly as it was.
  writeFileSync(path, '{ "configurations": [ }')
  expect(await call('addLaunchConfigs', folder, [])).toMatchObject({ success: false })
  expect(readFileSync(path, 'utf8')).toBe('{ "configurations": [ }')
})

it('reads configurations of other editors, with a variable for the folder', async () => {
  mkdirSync(join(folder, '.vscode'))
  // `request: 'launch'` marks the configuration as one from another editor, which is why `inspect:
  // true` is expected in the answer.
  const config = { name: 'a', type: 'node', request: 'launch', program: '${workspaceFolder}/shop.js' }
  write('.vscode/launch.json', JSON.stringify({ configurations: [config] }))
  expect(await call('readLaunchConfig', folder)).toEqual({
    configurations: [{ ...config, program: `${folder}/shop.js`, inspect: true }],
  })
})

it('offers the scripts of a folder and the open file', async () => {
  const offered = async (file?: string) =>
    (await call('generateBuiltin', folder, file)).map(({ name }) => name)
  // Without a `package.json` there are no scripts and no main program, so only an open JavaScript
  // or Python file yields an entry.
  expect(await offered()).toEqual([])
  expect(await offered('src/a.mjs')).toEqual(['Node.js: src/a.mjs'])
  write('package.json', JSON.stringify({ scripts: { test: 'x', lint: 'x', start: 'x' } }))
  // `lint` isn't among the offered scripts. The package names no `main`, so `index.js` is assumed
  // and offered twice, with and without debugging.
  expect(await offered('a.py')).toEqual([
    'npm test',
    'npm start',
    'Python: a.py',
    'Node.js: index.js',
    'Node.js (无调试): index.js',
  ])
})
