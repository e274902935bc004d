import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { deployment } from '../../../shared/deployment'
import { isProcessAlive } from '../../base/processes/processTree'
import { withToolTimeout } from '../registry/withToolTimeout'
import { cleanTerminalOutput } from './launch/cleanTerminalOutput'
import { DevServers } from './devServers/DevServers'
import { ShellExecutionTool } from './ShellExecutionTool'

const top = mkdtempSync(join(tmpdir(), 'shell-'))
const workspace = join(top, 'My App')
const servers = new DevServers(join(top, 'servers.json'))
const tool = new ShellExecutionTool(servers)
/** The live output of the last command. */
let watched = ''
const run = (command: string, args: { cwd?: string; timeout?: number } = {}, signal?: AbortSignal) => {
  watched = ''
  const onOutput = (text: string) => void (watched += text)
  return tool.execute({ command, ...args }, { workspacePath: workspace, signal, onOutput })
}

/** Fake package managers that print their arguments. */
beforeAll(() => {
  mkdirSync(join(top, 'bin'))
  for (const name of ['npm', 'yarn', 'pnpm']) {
    const script = `#!/bin/sh\n[ -n "$FAIL" ] && echo "$FAIL" >&2 && sleep 20\necho ran ${name} "$@"\n`
    writeFileSync(join(top, 'bin', name), script, { mode: 0o755 })
  }
  vi.stubEnv('PATH', `${join(top, 'bin')}${delimiter}${process.env.PATH}`)
  // The test doesn't depend on the registry configured on this machine.
  vi.stubEnv('HOME', top)
  vi.stubEnv('npm_config_registry', '')
  deployment.mirrorRegistryUrl = 'https://mirror.example/'
})
beforeEach(() => {
  rmSync(workspace, { recursive: true, force: true })
  mkdirSync(join(workspace, 'web'), { recursive: true })
})
afterAll(() => {
  vi.unstubAllEnvs()
  deployment.mirrorRegistryUrl = ''
  rmSync(top, { recursive: true })
})

it('returns the output and the exit code', async () => {
  expect(await run('pwd; echo warning >&2')).toEqual({
    success: true,
    stdout: `${workspace}\n`,
    stderr: 'warning\n',
    exitCode: 0,
    cwd: workspace,
  })
  expect(await run('echo a; echo b >&2; exit 3', { cwd: 'web' })).toEqual({
    success: false,
    stdout: 'a\n',
    stderr: 'b\n',
    exitCode: 3,
    cwd: join(workspace, 'web'),
  })
})

it.each([
  ['rm -rf /', {}, '命令被安全策略拦截: 禁止删除根目录 /'],
  ["echo ':(){ :|:& };:'", {}, '命令被安全策略拦截: 禁止 Fork 炸弹'],
  ['bash -c "rm -rf ~/"', {}, '命令被安全策略拦截: 禁止删除用户主目录'],
  ['npm create tauri-app@latest app', {}, '脚手架 tauri-app 使用交互式 UI'],
  ['ls', { cwd: '../x' }, '最终工作目录'],
  ['ls', { cwd: 'missing' }, '工作目录不存在'],
  ['cd /etc && ls', {}, 'cd 目标 /etc 超出工作区范围'],
  ['cd ~ && touch x', {}, 'cd 目标'],
  ['cd ../../.. && ls; cd -', {}, '最终工作目录'],
  ['pwd', { cwd: '/opt' }, '最终工作目录 /opt 超出工作区范围'],
  ['echo x > /opt/x', {}, '重定向写入目标 /opt/x'],
  ["sqlite3 a.db 'DROP TABLE t'", {}, '命令被安全策略拦截（高危 SQL）: '],
])('refuses %s in %o', async (command, args, text) => {
  const answer = await run(command, args)
  expect(answer.success).toBe(false)
  expect(answer.error).toContain(text)
})

it('enters a temporary folder without a question', async () => {
  const { stdout } = await run('cd "$(mktemp -d)" && touch a && ls && rm -r "$PWD"')
  expect(stdout).toBe('a\n')
  expect(await run('d=$(mktemp -d) && npm install --prefix "$d" a; rm -r "$d"')).toMatchObject({
    success: true,
  })
})

it('runs in an allowed folder outside the workspace', async () => {
  const allowed = { workspacePath: workspace, allowedPaths: [top] }
  expect(await tool.execute({ command: 'pwd', cwd: top }, allowed)).toMatchObject({ stdout: `${top}\n` })
})

/** Runs a command and returns its output, the note about a changed folder, and the folder for the next command. */
async function inFolder(currentCwd: string, command: string, cwd?: string) {
  let next = ''
  const context = {
    workspacePath: workspace,
    currentCwd,
    onFolderChange: (folder: string) => void (next = folder),
  }
  const { stdout, note } = await tool.execute({ command, ...(cwd && { cwd }) }, context)
  return { stdout: stdout?.trim(), note, next }
}

it('keeps the folder set by `cd`, and reports each change of it', async () => {
  const [web, api] = ['web', 'api'].map((name) => join(workspace, name)) as [string, string]
  mkdirSync(api)
  const moved = (folder: string) => `后续命令和相对路径从 ${folder} 开始`
  expect(await inFolder(workspace, 'cd web && exit 1')).toMatchObject({ next: web, note: moved(web) })
  expect(await inFolder(web, 'pwd')).toEqual({ stdout: web, note: undefined, next: web })
  // Many models begin each command with a `cd` from the workspace.
  for (const given of [undefined, '.', web])
    expect(await inFolder(web, 'cd web && pwd', given)).toEqual({ stdout: web, note: undefined, next: web })
  expect(await inFolder(web, 'cd api && pwd')).toEqual({ stdout: api, note: moved(api), next: api })
  // The `cwd` argument only applies to one command.
  for (const given of [api, 'api', '../api'])
    expect(await inFolder(web, 'pwd', given)).toEqual({ stdout: api, note: undefined, next: web })
  expect(await inFolder(web, 'cd .. && pwd', api)).toMatchObject({ stdout: workspace, next: workspace })
  expect(await inFolder(web, 'cd /etc && ls')).toMatchObject({ next: web })
})

it('keeps a folder with a name in any letters', async () => {
  mkdirSync(join(workspace, '资料 é'))
  expect(await inFolder(workspace, 'cd "资料 é" && echo 1')).toMatchObject({
    next: join(workspace, '资料 é'),
  })
})

it('reports a new folder in addition to the server started there', async () => {
  const server = `require('http').createServer((_, answer) => answer.end('ok')).listen(0, '127.0.0.1', function () { console.log('http://localhost:' + this.address().port) })`
  writeFileSync(join(workspace, 'web/server.js'), server)
  const { note, next } = await inFolder(workspace, 'cd web && node server.js')
  expect([next, note]).toEqual([join(workspace, 'web'), expect.stringContaining(join(workspace, 'web 开始'))])
  await servers.cleanupAllDevServers()
})

it('doesn’t wait for input or for processes in the background', async () => {
  const answer = await run('printf "package name: (x) "; exit 1')
  expect(answer.stderr).toContain('命令在等待输入')
  const commit = 'git init -q && git -c user.name=a -c user.email=a commit --allow-empty'
  expect((await run(commit)).stderr).toContain('empty commit message')
})

it.each(['timeout', 'abort'])('stops a command with all its child processes: %s', async (reason) => {
  const stop = new AbortController()
  const command = 'echo 开始; sh -c "echo \\$\\$ > pid; sleep 60" ; echo after'
  const answer = run(command, reason === 'timeout' ? { timeout: 3000 } : {}, stop.signal)
  await vi.waitFor(() => expect(readFileSync(join(workspace, 'pid'), 'utf8')).toMatch(/\d\n/), 10_000)
  if (reason === 'abort') stop.abort()
  const why = reason === 'timeout' ? '命令执行超时（3000ms）' : '命令已被中止'
  expect(await answer).toMatchObject({ success: false, exitCode: -1, stderr: expect.stringContaining(why) })
  expect(watched).toMatch(new RegExp(`^开始\\n+${why}`))
  expect(isProcessAlive(Number(readFileSync(join(workspace, 'pid'), 'utf8')))).toBe(false)
})

it('gives a command the time that it asks for, and otherwise returns its output at the usual limit', async () => {
  vi.stubEnv('QUORVEL_SHELL_TIMEOUT_MS', '1000')
  const hurried = new ShellExecutionTool(servers)
  const { signal } = new AbortController()
  const call = (timeout?: number) =>
    withToolTimeout(hurried, signal, () =>
      hurried.execute({ command: 'echo first; sleep 1.5; echo last', timeout }, { workspacePath: workspace }),
    )
  const [long, usual] = await Promise.all([call(30_000), call()])
  expect(long).toMatchObject({ success: true, stdout: 'first\nlast\n' })
  expect(usual).toMatchObject({ success: false, stdout: 'first\n', stderr: expect.stringContaining('后台') })
})

it.each(['touch x', 'touch x; npm run dev', 'touch x; npm install'])(
  'runs nothing for a task that has been stopped: %s',
  async (command) => {
    expect(await run(command, {}, AbortSignal.abort())).toMatchObject({ success: false, exitCode: -1 })
    expect(existsSync(join(workspace, 'x'))).toBe(false)
  },
)

const flags = '--fetch-timeout=600000 --fetch-retries=5'
const mirror = '--registry=https://mirror.example/'

it.each([
  ['npm install', {}, `ran npm install ${mirror} ${flags}`],
  ['npm install --registry=x', {}, `ran npm install --registry=x ${flags}`],
  ['yarn add x', {}, `ran yarn add x ${mirror}`],
  ['yarn add x', { 'package.json': '{"packageManager":"yarn@4.1.0"}' }, 'ran yarn add x'],
  ['yarn add x', { '.yarnrc.yml': 'nodeLinker: node-modules' }, 'ran yarn add x'],
  ['npm i x', { '.npmrc': '@corp:registry=https://npm.corp/' }, `ran npm i x ${flags}`],
  ['npm --prefix web i', { 'web/.npmrc': 'registry=https://npm.corp/' }, `ran npm --prefix web i ${flags}`],
  ['cd web && npm install', {}, 'ran npm install'],
  ['npm install # again', {}, 'ran npm install'],
])('%s with %o', async (command, files, output) => {
  for (const [name, text] of Object.entries(files)) writeFileSync(join(workspace, name), text)
  expect(await run(command)).toMatchObject({ success: true, stdout: `${output}\n` })
})

it('stops an install that can’t succeed any more, but not for temporary network errors', async () => {
  vi.stubEnv('FAIL', 'npm error code E404')
  expect(await run('npm install nonsense')).toMatchObject({
    success: false,
    exitCode: 1,
    stderr: expect.stringContaining('检测到确定性错误（npm error code E404）'),
  })
  vi.stubEnv('FAIL', 'npm error failed to fetch: ETIMEDOUT')
  expect(await run('npm install x', { timeout: 500 })).toMatchObject({ exitCode: -1 })
  vi.stubEnv('FAIL', '')
})

it('skips an install only if all requested packages are installed', async () => {
  const write = (name: string, value: unknown) => writeFileSync(join(workspace, name), JSON.stringify(value))
  mkdirSync(join(workspace, 'node_modules/react'), { recursive: true })
  write('node_modules/.package-lock.json', {})
  write('package.json', { dependencies: { react: '^18' } })
  write('package-lock.json', { packages: { '': { dependencies: { react: '^18' } } } })
  const notice = await run('npm install')
  expect(notice).toMatchObject({ success: true, output: expect.stringContaining('package-lock.json 存在') })
  for (const command of ['npm install lodash', 'npm install # 依赖损坏'])
    expect((await run(command)).stdout).toContain('ran npm install')
  write('package.json', { dependencies: { react: '^19' } })
  expect((await run('npm install')).stdout).toContain('ran npm install')
  write('package.json', { dependencies: { react: '^18' }, devDependencies: { vite: '^8' } })
  expect((await run('npm install')).stdout).toContain('ran npm install')
})

it('answers the questions of a scaffolder', async () => {
  writeFileSync(join(top, 'bin/cargo'), '#!/bin/sh\nread answer; echo "got $answer"\n', { mode: 0o755 })
  expect(await run('cargo new app')).toMatchObject({ stdout: 'got y\n' })
  expect(await run('cargo new app && npm install')).toMatchObject({ stdout: 'got y\nran npm install\n' })
})

it('reports a scaffolder that created nothing as failed', async () => {
  const failed = await run('cd web && npm create vue@latest shop')
  expect(failed).toMatchObject({ success: false, error: expect.stringContaining('没有创建任何文件') })
  expect(failed.stdout).toContain('ran npm create')
  writeFileSync(join(top, 'bin/pnpm'), '#!/bin/sh\nmkdir shop\n', { mode: 0o755 })
  expect(await run('mkdir -p new && cd new && pnpm create vite shop')).toMatchObject({ success: true })
})

it('removes colour codes from the output', () => {
  expect(cleanTerminalOutput('\u001b[31;1mred\u001b[0m\u0007\tx\u001b[?25l')).toBe('red\tx\u001b[?25l')
})
