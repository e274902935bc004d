import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { runProgram, startProgram } from './childProcess'
import { isProcessAlive, killProcessTree } from './processTree'
import { extendSearchPath } from './searchPath'
import { loginSearchPath } from './loginSearchPath'
import { startTestProcess } from './testProcess'
import { batchCommand } from './windowsCommand'

const node = (script: string, options = {}) => runProgram(process.execPath, ['-e', script], options)

it('passes input, folder and environment, and returns output and exit code', async () => {
  const script = `process.stdin.on('data', (text) => console.log(String(text), process.cwd(), process.env.EXTRA));
    console.error(process.env.HOME); process.exitCode = 3`
  const texts: string[] = []
  const result = await node(script, {
    input: '$(whoami) "你好"',
    cwd: '/',
    env: { EXTRA: 'yes', HOME: undefined },
    onOutput: (text: string, from: string) => texts.push(`${from}:${text}`),
  })
  expect(result).toMatchObject({
    exitCode: 3,
    stdout: '$(whoami) "你好" / yes\n',
    stderr: 'undefined\n',
    ended: 'exit',
  })
  expect(texts.toSorted()).toEqual(['stderr:undefined\n', 'stdout:$(whoami) "你好" / yes\n'])
})

it('passes the key of the user only to commands, and keys of the program to nobody', async () => {
  const own = { OPENAI_API_KEY: 'users', QUORVEL_IMAGE_API_KEY: 'own', QUORVEL_CLIENT_KEY: 'own' }
  for (const [name, key] of Object.entries(own)) vi.stubEnv(name, key)
  const print = `console.log(${JSON.stringify(Object.keys(own))}.map((name) => process.env[name] ?? '-').join(' '))`
  const printed = async (options = {}) => (await node(print, options)).stdout.trim()
  expect(await printed()).toBe('- - -')
  expect(await printed({ isCommand: true })).toBe('users - -')
  expect(await printed({ env: { OPENAI_API_KEY: 'chosen' } })).toBe('chosen - -')
  vi.unstubAllEnvs()
})

it('rejects for a missing program and names a missing folder', async () => {
  await expect(runProgram('no-such-program', [])).rejects.toMatchObject({ code: 'ENOENT' })
  await expect(node('', { cwd: '/no/such/folder' })).rejects.toThrow('工作目录不存在: /no/such/folder')
})

it('ends the whole process tree, including children that ignore SIGTERM or have left the group', async () => {
  const stubborn = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); console.log(process.pid)`
  const parent = `for (const detached of [false, true])
    require('child_process').spawn(process.execPath, ['-e', ${JSON.stringify(stubborn)}], { stdio: 'inherit', detached })
    setInterval(() => {}, 1000)`
  const abort = new AbortController()
  let printed = ''
  const onOutput = (text: string) => {
    printed += text
    if (/\d\n\d+\n/.test(printed)) abort.abort()
  }
  expect(await node(parent, { signal: abort.signal, onOutput })).toMatchObject({
    ended: 'abort',
    exitCode: -1,
  })
  const pids = printed.trim().split('\n').map(Number)
  expect(pids).toHaveLength(2)
  await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]))
})

it('ends a program at its time limit', async () => {
  expect(await node('setInterval(() => {}, 1000)', { timeoutMs: 100 })).toMatchObject({ ended: 'timeout' })
  expect(await node('', { timeoutMs: 1e12 })).toMatchObject({ ended: 'exit' })
})

it('ends a program on abort or too much output, and keeps the output so far', async () => {
  const abort = new AbortController()
  const running = node(`console.log('here'); setInterval(() => {}, 1000)`, {
    signal: abort.signal,
    onOutput: () => abort.abort(),
  })
  expect(await running).toMatchObject({ ended: 'abort', stdout: 'here\n' })
  expect(await node('', { signal: abort.signal })).toMatchObject({ ended: 'abort' })

  const flood = await node(`setInterval(() => process.stdout.write('x'.repeat(5000)), 1)`, {
    maxOutput: 12_000,
  })
  expect(flood).toMatchObject({ ended: 'output', stdout: 'x'.repeat(12_000) })
})

it('does not wait for background processes of a command', async () => {
  const started = Date.now()
  const result = await runProgram('/bin/sh', ['-c', 'sleep 20 & echo $!'])
  expect(Date.now() - started).toBeLessThan(15_000)
  expect(result).toMatchObject({ ended: 'exit', exitCode: 0 })
  process.kill(Number(result.stdout))
})

it('leaves no child process when the program exits', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'child-'))
  const file = join(folder, 'pid')
  const program = startTestProcess(`
    const { startProgram } = await load('base/processes/childProcess')
    startProgram('/bin/sh', ['-c', 'sleep 30 & echo $! > ${file}; wait'])
    const { statSync } = await import('node:fs')
    setInterval(() => statSync('${file}', { throwIfNoEntry: false })?.size && process.exit(), 50)`)
  await new Promise((resolve) => program.once('close', resolve))
  const pid = Number(readFileSync(file, 'utf8'))
  rmSync(folder, { recursive: true })
  expect(pid).toBeGreaterThan(1)
  await vi.waitFor(() => expect(isProcessAlive(pid)).toBe(false))
})

it('never sends a signal to anything but one living process', async () => {
  const bystander = startProgram('sleep', ['20'])
  const kill = vi.spyOn(process, 'kill')
  for (const pid of [-1, 0, 1, 1.5, Number.NaN, undefined, process.pid]) {
    if (pid !== process.pid) expect(isProcessAlive(pid)).toBe(false)
    await killProcessTree(pid)
  }
  expect(kill).not.toHaveBeenCalled()
  kill.mockRestore()
  expect(isProcessAlive(bystander.pid)).toBe(true)
  await killProcessTree(bystander.pid)
  await vi.waitFor(() => expect(isProcessAlive(bystander.pid)).toBe(false))
})

it('adds the usual folders to a search path once', () => {
  const path = ['/own/bin', '/usr/bin'].join(delimiter)
  const folders = [
    '/own/bin',
    '/usr/bin',
    '/usr/local/bin',
    '/opt/homebrew/bin',
    '/bin',
    '/usr/sbin',
    '/sbin',
  ]
  expect(extendSearchPath(path)).toBe([...folders, '/usr/local/share/npm/bin'].join(delimiter))
})

it('reads the search path from the login shell', async () => {
  const home = mkdtempSync(join(tmpdir(), 'login-'))
  writeFileSync(join(home, '.profile'), 'echo welcome; PATH="$PATH:/from/profile"')
  const before = process.env.HOME
  process.env.HOME = home
  expect(await loginSearchPath('/bin/bash')).toMatch(/^\/.*:\/from\/profile$/)
  process.env.HOME = before
  rmSync(home, { recursive: true })
  expect(await loginSearchPath('/no/such/shell')).toBeUndefined()
})

it('escapes arguments of Windows batch files for both times they are parsed', () => {
  const { args, verbatim } = batchCommand('C:\\npm.cmd', ['a&b "c"', 'x\\'])
  expect(verbatim).toBe(true)
  expect(args.at(-1)).toBe('"C:\\npm.cmd ^^^"a^^^&b^^^ \\^^^"c\\^^^"^^^" ^^^"x\\\\^^^""')
  expect(() => batchCommand('npm.cmd', ['a\ndel x'])).toThrow('换行')
})
