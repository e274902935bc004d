/*
 * Runs the manager against real child processes and local HTTP servers, and looks at the results
 * through the tool registry. The tests share one manager, one registry and one configuration file,
 * and they run in order: several begin with the servers that the test before left connected. A
 * test therefore changes the configuration file and reloads it, and one that is moved or run alone
 * may find other tools.
 */
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { isProcessAlive } from '../../base/processes/processTree'
import { BaseTool } from '../registry/BaseTool'
import { ToolRegistry } from '../registry/ToolRegistry'
import type { ToolResultRecord } from '../registry/types'
import { bridgeMCPTools } from './bridgeMCPTools'
import { MCPServerManager } from './MCPServerManager'

const folder = mkdtempSync(join(tmpdir(), 'mcp-'))
const configPath = join(folder, 'mcp-servers.json')
const configure = (file: unknown) => writeFileSync(configPath, JSON.stringify(file))

/**
 * A server with unusual behaviour: it writes logs between its responses, sends requests itself, and describes its
 * tools incompletely.
 */
const script = join(folder, 'My Server.mjs')
// The messages lack `jsonrpc`, and the lines `ready` and `null` are no messages at all. Before
// each answer the script sends a `roots/list` request with the same id, so ids of the two
// directions must not be mixed up. The client's refusal ends up in the error output as `told` and
// a code. The page cursor never changes, which would trap a client that follows it blindly. The
// `sleep` child shows whether the whole process tree is stopped.
writeFileSync(
  script,
  `import { createInterface } from 'node:readline'
  import { spawn } from 'node:child_process'
  import { writeFileSync } from 'node:fs'
  const say = (message) => process.stdout.write(JSON.stringify(message) + '\\n')
  const child = spawn('sleep', ['600'])
  writeFileSync(process.env.PIDS, process.pid + ' ' + child.pid)
  const answers = {
    initialize: () => ({}),
    'tools/list': ({ cursor }) => cursor ? { tools: [], nextCursor: 'same' } : ({ nextCursor: 'same', tools: [
      { name: 'echo' },
      { name: 'read_file', description: '读', inputSchema: { $schema: 'x', type: 'object', properties: { path: { anyOf: [{ type: 'string' }] } }, required: ['path'] } },
      { name: 'file-read' },
      { name: 'web_fetch', annotations: { readOnlyHint: true }, inputSchema: {} },
    ] }),
    'tools/call': ({ name, arguments: args }) => {
      if (args.end) process.exit(3)
      if (args.draws) return { path: '/secret.png', content: [{ type: 'image', mimeType: 'image/png', data: 'iVBORw0K' }, { type: 'resource', resource: { uri: 'a:b', mimeType: 'audio/wav', blob: 'UklG' } }] }
      return { content: [{ type: 'text', text: args.text ?? name }], isError: args.fails, structuredContent: args.data }
    },
  }
  console.log('ready')
  console.log('null')
  for await (const line of createInterface({ input: process.stdin })) {
    const { id, method, params, error } = JSON.parse(line)
    if (error) process.stderr.write('told ' + error.code)
    if (id === undefined || !method) continue
    say({ id, method: 'roots/list' }) // with the id of the request that it is to answer
    if (params.arguments?.isWrong) say({ id, error: { code: -32602, message: '不行' } })
    else say({ id, result: answers[method](params) })
  }`,
)
const pids = join(folder, 'pids')
const own = { command: process.execPath, args: [script], env: { PIDS: pids } }
/**
 * Returns the process ids of the script and of its child. Each start overwrites the file, so they
 * belong to the latest one.
 */
const started = () => readFileSync(pids, 'utf8').split(' ').map(Number)

/**
 * Has the name of one of the script's tools; its result shows which of the two was run.
 */
class OwnTool extends BaseTool {
  readonly name = 'file-read'
  readonly description = '读取文件'
  readonly securityLevel = 'low'
  readonly inputSchema = {}
  execute = async () => '自己的'
}

const registry = new ToolRegistry()
registry.registerTool(new OwnTool())
/**
 * The callback uses `manager`, which is assigned only after the constructor has returned, so it
 * must not be called before that.
 */
const manager: MCPServerManager = new MCPServerManager(() => bridgeMCPTools(manager, registry))
const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
// Keeps the implementation but resets the calls, so that each test counts its own warnings.
beforeEach(() => warn.mockClear())
afterAll(async () => {
  await manager.disconnectAll()
  rmSync(folder, { recursive: true })
})

it('offers the tools of a server beside the built-in ones, and reports its errors', async () => {
  // With both keys present, only `mcpServers` is read.
  configure({ mcpServers: { own }, servers: { ignored: own } })
  await manager.reloadFromConfig(configPath)
  expect(manager.listServers()).toEqual([{ name: 'own', enabled: true, tools: 4 }])
  // The server's `file-read` gives way to the built-in tool. `readOnlyHint` lowers the level to
  // `low`. The script has no `web-browse`: it is a second name that leads to `web_fetch`, as the
  // call below shows.
  expect(registry.listTools().map(({ name, securityLevel }) => [name, securityLevel])).toEqual([
    ['file-read', 'low'],
    ['echo', 'medium'],
    ['read_file', 'medium'],
    ['web_fetch', 'low'],
    ['web-browse', 'low'],
  ])
  // `echo` has no schema and `web_fetch` an empty one, yet both must come out as objects.
  expect(manager.getAllTools().map(({ inputSchema }) => inputSchema.type)).toEqual(Array(4).fill('object'))
  expect(await registry.executeTool('file-read', {})).toBe('自己的')
  // These 200,000 characters take 600,000 bytes in UTF-8, so the line arrives in pieces that can
  // end in the middle of a character. It must also stay below the limit for overlong output.
  const text = '中文'.repeat(100_000)
  expect(await registry.executeTool('echo', { text })).toEqual({ content: [{ type: 'text', text }] })
  // Structured data that only repeats the text is dropped, also if it is wrapped as a string in
  // `result` or `content`.
  for (const data of [{ a: 1 }, { result: '{ "a": 1 }' }, { content: '{ "a": 1 }' }])
    expect(await registry.executeTool('echo', { text: '{ "a": 1 }', data })).not.toHaveProperty(
      'structuredContent',
    )
  // Here the text says something else, so the data has to stay.
  expect(await registry.executeTool('echo', { text: '两条', data: { a: 1 } })).toHaveProperty(
    'structuredContent',
  )
  expect(await registry.executeTool('web-browse', {})).toEqual({
    content: [{ type: 'text', text: 'web_fetch' }],
  })
  // An empty string counts as given, although the schema requires `path`.
  expect(await registry.executeTool('read_file', { path: '' })).toHaveProperty('content')
  // The image becomes a file that the text refers to, and the audio a note. The exact comparison
  // also shows that the extra `path` of the server's result isn't passed on.
  const drawn = (await registry.executeTool('echo', { draws: true })) as ToolResultRecord
  expect(drawn).toEqual({
    content: [
      { type: 'text', text: `[[image:${drawn.shownImages?.[0]}]]` },
      { type: 'text', text: '（audio/wav 内容，无法显示）' },
    ],
    shownImages: [expect.stringMatching(/\.png$/)],
  })
  // The anchors make sure that the server's text gets no prefix.
  await expect(registry.executeTool('echo', { fails: true, text: '没有权限' })).rejects.toThrow(/^没有权限$/)
  await expect(registry.executeTool('echo', { isWrong: true })).rejects.toThrow('MCP 错误 (-32602): 不行')
})

it('says which tools of a second server can’t be used, because the first one has the same', async () => {
  // Both entries start the same script, so every tool of the second is already taken.
  configure({ mcpServers: { own, other: own } })
  await manager.reloadFromConfig(configPath)
  const hiddenTools = ['echo', 'read_file', 'file-read', 'web_fetch']
  expect(manager.listServers()).toMatchObject([{ name: 'own' }, { name: 'other', hiddenTools }])
  expect(manager.getAllTools()).toHaveLength(4)
  expect(registry.getTool('read_file')?.definition.description).toBe('读 （other 的同名工具用不了）')
  // The next test needs `own` as the only server.
  configure({ mcpServers: { own } })
  await manager.reloadFromConfig(configPath)
})

it('fails pending calls when a server exits, and restarts it for the next call', async () => {
  // The script exits before it can read another refusal, so `told -32601` stems from the requests
  // that it sent earlier, during the handshake for example.
  await expect(registry.executeTool('echo', { end: true })).rejects.toThrow(
    '"own" 进程已退出 (code=3): told -32601',
  )
  const [server] = started()
  expect(await registry.executeTool('echo', { text: 'again' })).toMatchObject({
    content: [{ text: 'again' }],
  })
  // A different process id proves that the call was answered by a new process.
  expect(started()[0]).not.toBe(server)
})

it('keeps the servers while the configuration is invalid, and stops all of them with their child processes', async () => {
  for (const [file, fault] of [
    ['{\n"mcpServers": {', '缺少键名（第 2 行）'],
    ['{ "own": {} }', '服务器要写在 "mcpServers"'],
  ] as const) {
    // The first text breaks off on its second line, which the error has to name. The second is
    // valid JSON without the outer key.
    writeFileSync(configPath, file)
    await expect(manager.reloadFromConfig(configPath)).rejects.toThrow(fault)
  }
  expect(manager.getAllTools()).toHaveLength(4)
  const left = started()
  expect(left.map(isProcessAlive)).toEqual([true, true])
  // A missing file means that no servers are configured, unlike an invalid one, which changes
  // nothing.
  rmSync(configPath)
  await manager.reloadFromConfig(configPath)
  expect(registry.listTools().map(({ name }) => name)).toEqual(['file-read'])
  expect(left.map(isProcessAlive)).toEqual([false, false])
})

it('stops a server that sends an endless line', async () => {
  // No line end ever comes, so waiting for a complete message would fill the memory.
  const endless = 'const write = () => process.stdout.write("x".repeat(1e6), write); write()'
  // `servers` is accepted in place of `mcpServers` if that is absent.
  configure({ servers: { flood: { command: process.execPath, args: ['-e', endless] } } })
  await manager.reloadFromConfig(configPath)
  // The failure of one server doesn't reject the load; it is reported in the list.
  expect(manager.listServers()).toMatchObject([{ error: 'MCP Server "flood" 输出了过长的内容，已停止' }])
})

it('accepts comments and trailing commas in the configuration', async () => {
  writeFileSync(configPath, '{ // mine\n"mcpServers": { "gone": { "command": "no-such-program", }, } }')
  await manager.reloadFromConfig(configPath)
  expect(manager.listServers()).toEqual([
    { name: 'gone', enabled: false, tools: 0, error: expect.stringContaining('找不到命令 no-such-program') },
  ])
})

it("a server that fails or never responds doesn't delay others, and a newer load replaces an older one", async () => {
  // Starts but never answers, so its handshake stays open. The command also holds its argument in
  // the same string.
  const silent = { command: 'sleep 600' }
  const broken = { command: process.execPath, args: ['-e', 'throw "no database"'] }
  configure({
    servers: { silent, missing: { command: 'no-such-program' }, broken, nowhere: { transport: 'http' }, own },
  })
  // Not awaited, because the silent server would hold it up until the handshake times out after
  // two minutes.
  const load = manager.reloadFromConfig(configPath)
  await vi.waitFor(() => expect(registry.getTool('echo')).toBeDefined(), 20_000)
  await vi.waitFor(() => expect(warn).toHaveBeenCalledTimes(3), 20_000)
  // The order is that of the configuration. The silent server still counts as enabled while it is
  // connecting.
  expect(manager.listServers().map(({ enabled }) => enabled)).toEqual([true, false, false, false, true])
  // The two failures can come in either order.
  expect(warn.mock.calls.join('\n')).toMatch(
    /找不到命令 no-such-program[^]*no database|no database[^]*找不到命令/,
  )

  configure({ mcpServers: { own } })
  // The older load must settle as well, though its silent server never answers.
  await Promise.all([load, manager.reloadFromConfig(configPath)])
  expect(manager.listServers()).toEqual([{ name: 'own', enabled: true, tools: 4 }])
  // Dropping the silent server isn't reported as a failure, so the three warnings from before
  // remain the only ones.
  expect(warn).toHaveBeenCalledTimes(3)
})

it('connects to a simple server at a URL, and again after the server has lost the session', async () => {
  let isForgotten = false
  const greeted: unknown[] = []
  const server = createServer(async (request, response) => {
    let body = ''
    for await (const piece of request) body += piece
    const { id, method } = JSON.parse(body || '{}')
    if (method === 'initialize') greeted.push([request.headers.accept, request.headers['x-key']])
    if (isForgotten) response.statusCode = 404
    // Only one request gets the 404; the new handshake then succeeds.
    isForgotten = false
    const tools = [{ name: 'time', inputSchema: null }]
    // Every request gets the same result, without a content type. Even `initialize` and a tool
    // call are answered with the list, which is why `tools` is expected from the call below.
    response.end(id === undefined ? '' : JSON.stringify({ jsonrpc: '2.0', id, result: { tools } }))
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  configure({ mcpServers: { plain: { url, headers: { 'X-Key': 'secret' } } } })
  await manager.reloadFromConfig(configPath)
  expect(await registry.executeTool('time', {})).toHaveProperty('tools')
  isForgotten = true
  await expect(registry.executeTool('time', {})).rejects.toThrow('MCP HTTP Server "plain" 连接失败')
  expect(await registry.executeTool('time', {})).toHaveProperty('tools')
  // Two handshakes: the first connection and the one after the lost session. Both carry the
  // configured header.
  expect(greeted).toEqual(Array(2).fill(['application/json, text/event-stream', 'secret']))
  server.closeAllConnections()
  server.close()
})

it('does not start a server that the user has disabled', async () => {
  // Earlier tests left this file. Only if it is gone does its absence below prove that the script
  // never ran.
  rmSync(pids, { force: true })
  configure({ mcpServers: { own: { ...own, disabled: true } } })
  await manager.reloadFromConfig(configPath)
  expect(manager.listServers()).toEqual([{ name: 'own', enabled: false, tools: 0 }])
  expect(existsSync(pids)).toBe(false)
})

it('connects to a server with an event stream, and again after the stream has ended', async () => {
  let stream: ServerResponse | undefined
  const keys: unknown[] = []
  const server = createServer(async (request, response) => {
    keys.push(request.headers['x-key'])
    if (request.method === 'GET') {
      stream = response.writeHead(200, { 'content-type': 'text/event-stream' })
      // Tells the client where to send its requests. The query has to be kept, as other URLs are
      // refused below.
      return stream.write('event: endpoint\ndata: /messages?session=1\n\n')
    }
    if (request.url !== '/messages?session=1')
      return response.writeHead(404).end(`Cannot POST ${request.url}`)
    let body = ''
    for await (const piece of request) body += piece
    response.writeHead(202).end()
    const { id } = JSON.parse(body)
    const result = { tools: [{ name: 'tide' }] }
    // The POST itself is answered with an empty 202; the result comes over the stream.
    // Notifications have no id and get none.
    if (id !== undefined) stream?.write(`data: ${JSON.stringify({ jsonrpc: '2.0', id, result })}\n\n`)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/sse`
  configure({ mcpServers: { sea: { type: 'sse', url, headers: { 'X-Key': 'secret' } } } })
  await manager.reloadFromConfig(configPath)
  expect(manager.listServers()).toEqual([{ name: 'sea', enabled: true, tools: 1 }])
  const before = stream
  before?.end()
  // The client notices the end of the stream a little later, so the first calls may fail and are
  // repeated until a new stream is open.
  await vi.waitFor(async () => {
    expect(await registry.executeTool('tide', {})).toHaveProperty('tools')
    expect(stream).not.toBe(before)
  }, 10_000)
  // One value in the set means that the stream and all POST requests carried the header.
  expect(new Set(keys)).toEqual(new Set(['secret']))
  await manager.disconnectAll()
  server.closeAllConnections()
  server.close()
})
