import { spawn } from 'node:child_process'
import { chmodSync, cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

/** Replaces npm: installs a bundler that "builds" a program which only prints that it runs. */
const npm = `#!${process.execPath}
const { appendFileSync, mkdirSync, writeFileSync } = require('node:fs')
const { NPM_LOG, NPM_MS = 0, NPM_SAYS = '', NPM_STATUS = 0 } = process.env
const modules = process.cwd() + '/node_modules/'
appendFileSync(NPM_LOG, process.pid + ' ')
process.on('SIGINT', () => {})
setTimeout(() => {
  for (const [name, source] of Object.entries({
    '@vitejs/plugin-react': 'export default () => {}',
    vite: \`import { mkdirSync, writeFileSync } from 'node:fs'
      export const build = ({ name, build }) => {
        mkdirSync(build.outDir, { recursive: true })
        if (name === 'main') writeFileSync(build.outDir + '/index.js', "console.log('running'); setTimeout(() => {}, \${process.env.RUN_MS ?? 0})")
      }\`,
  })) {
    mkdirSync(modules + name, { recursive: true })
    writeFileSync(modules + name + '/package.json', '{"type": "module", "exports": "./index.js"}')
    writeFileSync(modules + name + '/index.js', source)
  }
  console.error(NPM_SAYS)
  process.exitCode = Number(NPM_STATUS)
}, NPM_MS)
`

let top: string
let project: string
const log = () => readFileSync(join(top, 'log'), 'utf8').trim().split(' ').filter(Boolean).map(Number)

beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'ready 准备-'))
  project = join(top, 'project')
  const names = 'src/main/desktop/browser/browserNames.json'
  for (const name of ['scripts', 'package.json', 'package-lock.json', '.npmrc', names])
    cpSync(name, join(project, name), { recursive: true })
  mkdirSync(join(top, 'bin'))
  writeFileSync(join(top, 'bin/npm'), npm)
  chmodSync(join(top, 'bin/npm'), 0o755)
  writeFileSync(join(top, 'log'), '')
})
afterEach(() => rmSync(top, { recursive: true, force: true, maxRetries: 20 }))

function start(env: Record<string, string> = {}) {
  const child = spawn(process.execPath, [join(project, 'scripts/start.js')], {
    env: {
      ...process.env,
      PATH: [join(top, 'bin'), dirname(process.execPath), process.env.PATH].join(delimiter),
      QUORVEL_BROWSER: 'none',
      NPM_LOG: join(top, 'log'),
      ...env,
    },
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += String(text)))
  const ended = new Promise<string>((resolve) => child.once('close', () => resolve(output)))
  return { child, ended, output: () => output }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

it.runIf(process.platform !== 'win32').each([
  ['npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write', '0', '磁盘空间不足'],
  ["npm error code EACCES\nnpm error Error: EACCES: permission denied, mkdir '/'", '243', '没有权限写入 /。'],
  ['npm error code ENOTFOUND', '1', '连接不上软件源'],
  ['npm error code EINTEGRITY', '1', '校验值不符'],
  ['npm error something new', '1', 'npm error something new'],
])(
  'explains why the installation failed, and tries again at the next start: %s',
  async (says, status, reason) => {
    const failed = await start({ NPM_SAYS: says, NPM_STATUS: status }).ended
    expect(failed).toContain(reason)
    expect(failed).not.toContain('running')
    expect(await start().ended).toContain('running')
  },
)

it.runIf(process.getuid?.() === 0)('installs a browser and the packages in parallel', async () => {
  const aptGet = `#!${process.execPath}
const { readFileSync, writeFileSync } = require('node:fs')
const finishAfterNpmStarted = () => {
  if (!readFileSync(process.env.NPM_LOG, 'utf8')) return
  writeFileSync(__dirname + '/chromium', '')
  process.exit()
}
if (process.argv[2] === 'install') setInterval(finishAfterNpmStarted, 50)
`
  writeFileSync(join(top, 'bin/apt-get'), aptGet, { mode: 0o755 })
  const { ended } = start({ PATH: join(top, 'bin'), QUORVEL_BROWSER: '' })
  expect(await ended).toContain('running')
})

it('a second start waits for the first one', async () => {
  const outputs = await Promise.all([start({ NPM_MS: '700' }).ended, start({ NPM_MS: '700' }).ended])
  expect(outputs).toEqual([expect.stringContaining('running'), expect.stringContaining('running')])
  expect(log()).toHaveLength(1)
})

it.runIf(process.platform !== 'win32').each([
  ['SIGINT', '60000'], // also ends npm
  ['SIGKILL', '1500'], // npm keeps running during the next start
] as const)('works after an installation that was ended by %s', async (signal, npmMs) => {
  const { child } = start({ NPM_MS: npmMs })
  await vi.waitFor(() => expect(log()).toHaveLength(1), 10_000)
  child.kill(signal)
  expect(await start({ NPM_MS: '100' }).ended).toContain('running')
  await vi.waitFor(() => expect(isRunning(log()[0]!)).toBe(false), 10_000)
  expect(await start().ended).toBe('running\n')
})

it('changes nothing while the program is running', async () => {
  const first = start({ RUN_MS: '60000' })
  await vi.waitFor(() => expect(first.output()).toContain('running'), 10_000)
  writeFileSync(join(project, 'package-lock.json'), '{}')
  expect(await start().ended).toContain('请先关闭它')
  first.child.kill()
  await first.ended
  expect(await start().ended).toContain('running')
  expect(log()).toHaveLength(2)
})
