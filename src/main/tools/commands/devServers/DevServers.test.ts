/*
 * Runs real shell commands through `ShellExecutionTool` and checks which processes, ports and
 * registry files remain afterwards. `project` gives a test its own folder, registry and tool; the
 * test starts something with `run`, then looks from outside with `portAnswers`, `fetchPage` and
 * `isProcessAlive`. The tests run concurrently, so project names and fixed ports must not be
 * shared between them. A test that leaves servers running has to call `cleanupAllDevServers` at
 * its end, because they would otherwise outlive it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, describe, expect, it, vi } from 'vitest'
import { isProcessAlive } from '../../../base/processes/processTree'
import { ShellExecutionTool } from '../ShellExecutionTool'
import { DevServers } from './DevServers'
import { fetchPage, portAnswers } from './probes/fetchPage'

const top = mkdtempSync(join(tmpdir(), 'dev-servers-'))
const vite = fileURLToPath(new URL('../../../../../node_modules/vite/bin/vite.js', import.meta.url))
afterAll(() => rmSync(top, { recursive: true }))

/** Returns a free port, because several runs of these tests can be active at the same time. */
async function freePort(): Promise<number> {
  // Port 0 lets the system choose. The probe server is closed before the return, so that the
  // server under test can bind the port.
  const server = createServer().listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  return port
}
/**
 * These ports are for servers whose port must be known before they start. The other fixtures
 * listen on port 0 and report what they got.
 */
const [vitePort, pagePort] = [await freePort(), await freePort()]
const [itemsPort, otherPort, pausedPort] = [await freePort(), await freePort(), await freePort()]

/** Creates a project with its own tool and servers. */
function project(name: string, files: Record<string, string>) {
  const folder = join(top, name)
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  // The registry lies beside the project folder instead of in the home folder, so concurrent tests
  // don't overwrite each other's entries. A second project with the same name would share both the
  // folder and the registry.
  const registryFile = join(top, `${name}.json`)
  const servers = new DevServers(registryFile)
  const tool = new ShellExecutionTool(servers)
  const run = (command: string, signal?: AbortSignal) =>
    tool.execute({ command }, { workspacePath: folder, signal })
  return { folder, registryFile, servers, run }
}

function manifest(dev: string): string {
  // `dev` and `start` run the same program, so a test can use either command. The module type is
  // needed because the source from `server` uses `import`.
  return JSON.stringify({ name: 'fixture-shop', type: 'module', scripts: { dev, start: dev } })
}

/** Returns the source of a server on a free port. Both texts can use the variable `port`. */
function server(answer: string, whenReady: string, host = ''): string {
  // `host` is inserted right after the port, so it has to bring its own comma, as in `, '::1'`.
  // Some tests replace the text `listen(0` to set a fixed port, so its spelling must stay the same
  // here.
  return `import { createServer } from 'node:http'
    const server = createServer((request, response) => { ${answer} })
    server.listen(0${host}, () => { const { port } = server.address(); ${whenReady} })`
}

/**
 * The script contains the text of an error, which must not make a working page count as broken.
 */
const html = `response.setHeader('content-type', 'text/html'); response.end('<h1>Hello</h1><script>t = "Failed to load: SyntaxError: x"</script>')`
/**
 * Any path but `/items` answers 404, even the root. Such a service still has to count as healthy,
 * unlike one that answers 500.
 */
const json = `response.statusCode = request.url === '/items' ? 200 : 404; response.end('{"items":[]}')`

const kinds: {
  kind: string
  command: string
  files: Record<string, string>
  /**
   * Resolved against the reported URL, so `/items` replaces whatever path that URL has.
   */
  path: string
  shows: string
}[] = [
  {
    kind: 'a page of a bundler',
    command: 'npm run dev',
    files: {
      'package.json': manifest(`node "${vite}" --port ${vitePort}`),
      'index.html': '<title>Shop</title><div id="root"></div><script type="module" src="/main.js"></script>',
      'main.js': `const root = document.querySelector('#root')
        if (!root) throw new Error('Cannot find #root')`,
    },
    path: '/',
    shows: '<title>Shop</title>',
  },
  {
    kind: 'a server-rendered app that outlives its shell and ignores polite requests',
    command: 'cd app && npm run dev > /dev/null 2>&1 &',
    files: {
      'app/package.json': manifest('node server.js'),
      'app/server.js': `process.title = 'next-server (v16.5)'; process.on('SIGTERM', () => {}); ${server(html, '')}`,
    },
    path: '/',
    shows: '<h1>Hello</h1>',
  },
  {
    kind: 'a JSON service on the newer loopback address that ends with its input',
    command: 'npm start',
    files: {
      'package.json': manifest('node server.js'),
      'server.js': `process.stdin.resume().on('end', () => process.exit())
        ${server(json, 'console.log(`\\x1b[32mAPI on port\\x1b[0m ${port}`)', ", '::1'")}`,
    },
    path: '/items',
    shows: '{"items":[]}',
  },
]

describe.concurrent('development servers', () => {
  it.each(kinds)(
    'starts $kind, and ends it with the program',
    async ({ kind, command, files, path, shows }) => {
      // The description doubles as the project name, so these folders also have spaces in their
      // paths.
      const { run, servers, registryFile } = project(kind, files)
      const result = await run(command)
      expect(result).toMatchObject({ success: true, devServer: true, devServerStatus: 'healthy' })
      const url = new URL(path, String(result.url))
      expect((await fetchPage(url.href, { timeoutMs: 5000 }))?.body).toContain(shows)
      // The registered id is that of a living member of the process group, not simply of the
      // shell. This matters for the command ending in `&`, whose shell is gone while its server
      // still runs.
      const { entries } = JSON.parse(readFileSync(registryFile, 'utf8'))
      expect(isProcessAlive(entries[0].pid)).toBe(true)

      await servers.cleanupAllDevServers()
      // A free port alone wouldn't prove that the process has ended, so both are checked. One of
      // the fixtures ignores SIGTERM and has to end nevertheless.
      expect(await portAnswers(Number(url.port))).toBe(false)
      expect(isProcessAlive(entries[0].pid)).toBe(false)
      expect(existsSync(registryFile)).toBe(false)
    },
    60_000,
  )

  it('starts a server once for two simultaneous calls, and replaces it on the next start', async () => {
    const { run, servers } = project('twice', {
      'package.json': manifest('node server.js'),
      'server.js': server(json, 'console.log(`listening on http://localhost:${port}/`)'),
    })
    // Both calls have the same project and command. The second finds the first one's pending
    // start, waits for it and gets the running server, so only the second is marked as
    // `alreadyRunning`.
    const [first, second] = await Promise.all([run('npm run dev'), run('npm run dev')])
    expect([first.alreadyRunning, second.alreadyRunning]).toEqual([undefined, true])
    expect(second.url).toBe(first.url)
    // No start is pending any more, so this call stops the old server and launches a new one. With
    // port 0 it gets another port, which shows that it isn't the old server.
    const third = await run('npm run dev')
    expect(third.url).not.toBe(first.url)
    expect(await portAnswers(Number(new URL(String(first.url)).port))).toBe(false)
    await servers.cleanupAllDevServers()
  }, 60_000)

  it('runs several servers of a folder at the same time, unless they need the same port', async () => {
    // `npm start` serves the page, `npm run dev` its data.
    const text = (port: number) =>
      server(json, 'console.log(`http://localhost:${port}/`)').replace('listen(0', `listen(${port}`)
    const { run, servers } = project('both', {
      'package.json': JSON.stringify({
        type: 'module',
        scripts: { dev: 'node api.js', start: 'node server.js' },
      }),
      'api.js': text(itemsPort),
      'server.js': text(otherPort),
    })
    const answers = async () => Promise.all([itemsPort, otherPort].map(portAnswers))
    expect(await run('npm run dev')).toMatchObject({ success: true })
    expect(await run('npm start')).toMatchObject({ success: true })
    await vi.waitFor(async () => expect(await answers()).toEqual([true, true]), 10_000)
    // This starts the same file as `npm start`, so its first launch fails on `otherPort`.
    // `DevServers` then stops the server of the project that holds this port, launches again and
    // names the stopped command in the note.
    expect(await run('node server.js')).toMatchObject({
      success: true,
      url: `http://localhost:${otherPort}/`,
      note: expect.stringContaining('关闭了之前启动的 "npm start"') as string,
    })
    // The server on `itemsPort` has to survive, because only the one on the contested port may be
    // stopped.
    expect(await answers()).toEqual([true, true])
    await servers.cleanupAllDevServers()
    expect(await answers()).toEqual([false, false])
  }, 60_000)

  it('stops the server if its page doesn’t work', async () => {
    // The server writes its port to a file, from which the test reads it after the failure to
    // check that nothing answers there any more.
    const { run, folder } = project('broken', {
      'package.json': manifest('node server.js'),
      'server.js': `import fs from 'node:fs'
        ${server('response.statusCode = 500; response.end()', 'console.log(`http://localhost:${port}/`); fs.writeFileSync("port", String(port))')}`,
    })
    expect((await run('npm run dev')).error).toMatch(
      /^页面验证失败: GET http:\/\/localhost:\d+\/ 回答 HTTP 500$/,
    )
    expect(await portAnswers(Number(readFileSync(join(folder, 'port'), 'utf8')))).toBe(false)
  }, 60_000)

  it('treats a page as healthy if the server responds, whatever the page or log contain', async () => {
    const { run, servers } = project('codes', {
      'package.json': manifest('node server.js'),
      'server.js': server(
        `response.end('<h1>500 Internal Server Error</h1><p>SyntaxError: what it means</p>')`,
        'console.log(`http://localhost:${port}/`, "\\nerror during build: no such file")',
      ),
    })
    // The body speaks of a 500 and the log of a failed build, but the status is 200, and only that
    // decides. `stdout` is checked separately, because it has to show the answer first and then
    // the server's own log.
    const { stdout, ...result } = await run('npm run dev')
    expect(result).toMatchObject({ success: true, devServerStatus: 'healthy' })
    expect(stdout).toMatch(/GET http:\/\/localhost:\d+\/ 回答 HTTP 200\n.*error during build: no such file/)
    await servers.cleanupAllDevServers()
  }, 60_000)

  it('waits for the end of a command that opens no port, and returns its output', async () => {
    // The script prints a line, stays silent for 18 seconds and ends with code 3. The call must
    // neither return early nor lose the late output.
    const { run } = project('job', {
      'package.json': manifest('node job.js'),
      'job.js': `console.log('begun'); setTimeout(() => { console.log('3 mails sent'); process.exit(3) }, 18_000)`,
    })
    expect(await run('npm start')).toMatchObject({
      success: false,
      exitCode: 3,
      stdout: expect.stringContaining('3 mails sent') as string,
    })
  }, 60_000)

  it('pauses the server on a given port', async () => {
    const { run, servers } = project('paused', {
      'package.json': manifest('node server.js'),
      'server.js': server(json, 'console.log(`http://localhost:${port}/`)').replace(
        'listen(0',
        `listen(${pausedPort}`,
      ),
    })
    await run('npm run dev')
    // Resuming launches the server anew from its stored start, so the fixture needs a fixed port;
    // with port 0 it would come back elsewhere.
    const resume = await servers.pause([pausedPort])
    expect(await portAnswers(pausedPort)).toBe(false)
    await resume?.()
    expect(await portAnswers(pausedPort)).toBe(true)
    // None of the servers uses port 1, so there is nothing to restart and no function is returned.
    expect(await servers.pause([1])).toBeUndefined()
    await servers.cleanupAllDevServers()
  }, 60_000)

  it('stops a server when its start is aborted', async () => {
    const { run, folder } = project('unwanted', {
      'package.json': manifest('node server.js'),
      'server.js': `import fs from 'node:fs'
        ${server(html, "fs.writeFileSync('port', `${port}\\n`)")}`,
    })
    const stop = new AbortController()
    const result = run('npm run dev', stop.signal)
    // Waits until the server listens, so that the abort hits a running process. The read throws
    // while the file is missing, and the match fails until the final line break is there; both
    // make `waitFor` try again, so a half-written number is never used.
    const port = await vi.waitFor(
      () => Number(/\d+\n/.exec(readFileSync(join(folder, 'port'), 'utf8'))![0]),
      30_000,
    )
    stop.abort()
    expect(await result).toMatchObject({ success: false, stderr: '命令已被中止: npm run dev' })
    expect(await portAnswers(port)).toBe(false)
  }, 60_000)

  it.each([
    ['a page', '<title>Bank</title>'],
    ['a service', '{"accounts":[]}'],
  ])(
    'refuses %s of another project',
    async (kind, text) => {
      // This server belongs to the test process. The project's script only prints its address and
      // stays alive without opening a port, so the address must be refused even though it answers.
      const other = createServer((_request, response) => response.end(text))
      await once(other.listen(0), 'listening')
      const { port } = other.address() as AddressInfo
      const { run } = project(`foreign ${kind}`, {
        'package.json': manifest('node wait.js'),
        'wait.js': `console.log('http://localhost:${port}'); setInterval(() => {}, 1000)`,
      })
      const result = await run('npm run dev')
      other.close()
      expect(result).toMatchObject({
        success: false,
        url: null,
        error: expect.stringContaining('URL 验证失败'),
      })
    },
    60_000,
  )

  it('runs a watcher beside the server, and stops everything when the program ends', async () => {
    const { folder, run, servers } = project('watched', {
      'package.json': manifest('node server.js'),
      'server.js': server(json, 'console.log(`http://localhost:${port}/`)'),
      tsc: '#!/bin/sh\necho Found 0 errors.\nexec sleep 300\n',
    })
    const { url } = await run('npm run dev')
    // The fake `tsc` prints its line and then sleeps for 300 seconds, far beyond the test's
    // timeout. The output lacks the result of `echo $$`, which shows that the call returned while
    // the watcher was still running.
    expect(await run('chmod +x tsc; PATH="$PWD:$PATH"; tsc --watch; echo $$')).toMatchObject({
      success: true,
      url: null,
      stdout: 'Found 0 errors.\n',
    })
    // `$!` is the id of the background process, which outlives its shell. It opens no port, yet
    // the cleanup has to end it too.
    await run('sleep 300 & echo $! > pid')
    const pid = Number(readFileSync(join(folder, 'pid'), 'utf8'))
    expect([await portAnswers(Number(new URL(String(url)).port)), isProcessAlive(pid)]).toEqual([true, true])
    await servers.cleanupAllDevServers()
    expect(isProcessAlive(pid)).toBe(false)
  }, 60_000)

  it('explains why a server has ended immediately, and reports a completed script as successful', async () => {
    // Neither script opens a port, so the exit code decides: 1 is a failure with an explanation, 0
    // a success.
    const { run } = project('ends', {
      'package.json': manifest('node -e "throw new Error(`no database`)"'),
      'done/package.json': manifest('echo 3 files written'),
    })
    expect(await run('npm run dev')).toMatchObject({
      success: false,
      exitCode: 1,
      error: expect.stringContaining('no database'),
    })
    expect(await run('cd done && npm start')).toMatchObject({
      success: true,
      stdout: expect.stringContaining('3 files written'),
    })
  }, 60_000)

  it('keeps an ordinary command running that turns out to be a server, and restarts it when it is run again', async () => {
    // The server answers with its own process id, so three different answers prove that each run
    // has replaced the process.
    const { run, servers } = project('plain', {
      'app.js': `const server = require('http').createServer((_, r) => r.end(String(process.pid)))
        server.listen(${pagePort}, () => console.log('Running on http://localhost:${pagePort}'))`,
    })
    const address = `http://localhost:${pagePort}`
    const ask = async () => (await fetchPage(address, { timeoutMs: 1000 }))?.body
    const pids = new Set<string | undefined>()
    for (const command of ['node app.js', 'node app.js', 'node app.js > log.txt 2>&1 &']) {
      // The last command differs in its text from the one before, so it wouldn't count as a
      // repetition that replaces the running server. Without this cleanup, it would find the port
      // in use.
      if (command.endsWith('&')) await servers.cleanupAllDevServers()
      expect(await run(command)).toMatchObject({ success: true, url: address })
      pids.add(await ask())
    }
    expect(pids.size).toBe(3)
    // On a busy machine, it may only fail after the command has returned.
    const fail = async () => expect((await run('node app.js & sleep 4')).stderr ?? '').toContain('EADDRINUSE')
    await vi.waitFor(fail, { timeout: 60_000 })
    await servers.cleanupAllDevServers()
    expect(await ask()).toBeUndefined()
  }, 120_000)

  it('stops the servers of an earlier run, but no other process with the same id', async () => {
    const start = () => spawn('sleep', ['100'], { detached: true })
    const [orphan, stranger] = [start(), start()]
    const { servers, registryFile } = project('orphans', {})
    // `isSameProcess` accepts a process born at most 180 seconds before `startedAt` or less than 2
    // seconds after it. The orphan fits. The stranger is registered an hour before its birth, so
    // its id must belong to another process by now. The entry with -1 stands for an unknown id and
    // must be skipped.
    const entry = (pid: number | undefined, startedAt: number) => ({ pid, command: '', cwd: '', startedAt })
    const entries = [
      entry(orphan.pid, Date.now()),
      entry(stranger.pid, Date.now() - 3_600_000),
      entry(-1, Date.now()),
    ]
    writeFileSync(registryFile, JSON.stringify({ version: 1, entries }))
    await servers.cleanupOrphanDevServers()
    expect([isProcessAlive(orphan.pid), isProcessAlive(stranger.pid)]).toEqual([false, true])
    expect(existsSync(registryFile)).toBe(false)
    // The cleanup has spared this process, so the test has to end it.
    stranger.kill()
  })
})
