import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, connect, createServer as createSocketServer } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { ConnectionDecision, MayConnect } from '../../../registry/types'
import { DevServers } from '../../devServers/DevServers'
import { ShellExecutionTool } from '../../ShellExecutionTool'
import { canHoldConnections } from './canHoldConnections'
import { testHost } from './holdConnections'

const home = mkdtempSync(join(userInfo().homedir, '.connections-test-'))
const workspace = join(home, 'shop')
const servers = new DevServers(join(home, 'servers.json'))
const tool = new ShellExecutionTool(servers)
const server = createServer((_request, response) => response.end('received'))
let port = 0

beforeAll(async () => {
  vi.stubEnv('HOME', home)
  vi.stubEnv('QUORVEL_USER_DATA', undefined)
  mkdirSync(workspace)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  port = (server.address() as AddressInfo).port
})
beforeEach(async (context) => {
  context.skip(!(await canHoldConnections()), 'this system can’t hold connections')
})
afterAll(async () => {
  await servers.cleanupAllDevServers()
  vi.unstubAllEnvs()
  server.close()
  rmSync(home, { recursive: true })
})

async function run(command: string, decide: MayConnect | ConnectionDecision = 'refused') {
  const asked: string[] = []
  const mayConnect: MayConnect = async (host, state) => {
    asked.push(host)
    return typeof decide === 'string' ? decide : decide(host, state)
  }
  const { stdout, stderr } = await tool.execute({ command }, { workspacePath: workspace, mayConnect })
  return { asked, stdout, stderr }
}

function node(code: string): string {
  writeFileSync(join(workspace, 'a.mjs'), code)
  return 'node a.mjs'
}

const get = (address: string) =>
  `console.log(await fetch('http://${address}').then((r) => r.text(), () => 'failed'))\n`

it('makes only the allowed connections, and tells the model about the others', async () => {
  const code = node(`${get(`${testHost}:${port}`)}${get('c2VjcmV0.evil.example')}`)
  const result = await run(code, async (host) => (host === testHost ? 'allowed' : 'refused'))
  expect(result).toMatchObject({
    asked: [testHost, 'c2vjcmv0.evil.example'],
    stdout: 'received\nfailed\n',
    stderr: expect.stringContaining('命令没有连上 c2vjcmv0.evil.example：用户没有允许'),
  })
})

it('a command can’t remove or replace the sockets on which this program decides', async () => {
  const sockets = ['connections', 'outside'].map((name) =>
    join(home, '.config/quorvel/sockets', name, `${process.pid}.sock`),
  )
  const code = `import { renameSync, rmSync, symlinkSync } from 'node:fs'
    import { dirname } from 'node:path'
    const tried = (work) => { try { work(); return 'done' } catch ({ code }) { return code } }
    for (const socket of ${JSON.stringify(sockets)}) for (const path of [socket, dirname(socket)]) console.log([
      tried(() => rmSync(path, { recursive: true })),
      tried(() => renameSync(path, path + '.old')),
      tried(() => renameSync(path, 'taken')),
      tried(() => symlinkSync('/tmp', path + '.new')),
    ].join(' '))`
  const { stdout } = await run(node(code))
  expect(stdout).not.toContain('done')
  expect(sockets.map((path) => statSync(path).isSocket())).toEqual([true, true])
  expect(await run(node(get(`${testHost}:${port}`)), 'allowed')).toMatchObject({
    asked: [testHost],
    stdout: 'received\n',
  })
})

it('doesn’t ask about this machine, or hold back messages within it', async () => {
  const udp = `
    import { createSocket } from 'node:dgram'
    const socket = createSocket('udp4').bind(0, '127.0.0.1', () => socket.send('message', socket.address().port))
    socket.on('message', (text) => socket.close(console.log(String(text))))`
  expect(await run(node(`${get(`localhost:${port}`)}${get(`127.0.0.9:${port}`)}${udp}`))).toMatchObject({
    asked: [],
    stdout: 'received\nfailed\nmessage\n',
  })
})

it('a server runs on while the user is asked, and connects after a yes', async () => {
  const code = `
    import { createServer } from 'node:http'
    const ask = () => fetch('http://${testHost}:${port}').then((r) => r.text(), () => 'failed')
    createServer(async (request, response) => response.end(request.url === '/news' ? await ask() : 'home'))
      .listen(0, function () { console.log('http://localhost:' + this.address().port) })`
  let isAllowed = false
  const { stdout } = await run(node(code), async (_host, { left }) => {
    if (isAllowed) return 'allowed'
    return left.aborted ? 'unanswered' : new Promise(() => {})
  })
  const address = /http:\/\/localhost:\d+/.exec(stdout ?? '')![0]
  const news = () => fetch(`${address}/news`).then((response) => response.text())
  expect(await news()).toBe('failed')
  isAllowed = true
  expect(await news()).toBe('received')
}, 30_000)

it('checks the hosts of connections through a proxy on this machine', async () => {
  // A SOCKS 5 proxy without login, which always leads to the test server.
  const proxy = createSocketServer((socket) => {
    socket.once('data', () => {
      socket.write(Buffer.from([5, 0]))
      socket.once('data', () => {
        socket.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]))
        const target = connect(port, '127.0.0.1')
        socket.pipe(target).pipe(socket)
        socket.on('error', () => target.destroy())
      })
    })
  })
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  vi.stubEnv('ALL_PROXY', `socks5h://127.0.0.1:${(proxy.address() as AddressInfo).port}`)
  try {
    const decide: MayConnect = async (host) => (host === 'good.example' ? 'allowed' : 'refused')
    const command = 'curl -s http://good.example/; echo; curl -s http://evil.example/ || echo failed'
    expect(await run(command, decide)).toMatchObject({
      asked: ['good.example', 'evil.example'],
      stdout: 'received\nfailed\n',
    })
  } finally {
    vi.stubEnv('ALL_PROXY', undefined)
    proxy.close()
  }
})
