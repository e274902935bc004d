import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join, resolve } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { isProcessAlive } from '../src/main/base/processes/processTree'
import { folder, models, newChat, page, program, say, shown, startChat } from './startChat'
import { chooseMode } from './user'

const published = (name: string) => resolve(`node_modules/@modelcontextprotocol/${name}/dist/index.js`)
let everything: ChildProcess
let address: string

beforeAll(async () => {
  const port = await freePort()
  address = `http://127.0.0.1:${port}/mcp`
  everything = spawn(process.execPath, [published('server-everything'), 'streamableHttp'], {
    env: { ...process.env, PORT: String(port) },
  })
  await once(everything.stderr!, 'data') // the server is ready
})
afterAll(() => void everything?.kill())
startChat()

test('published MCP servers work in a task, both as a child process and by their address', async () => {
  const memoryFile = join(program.home, 'memory.json')
  const memory = {
    command: 'node',
    args: [published('server-memory')],
    env: { MEMORY_FILE_PATH: memoryFile },
  }
  const config = { mcpServers: { memory, everything: { type: 'http', url: address } } }
  writeFileSync(join(program.home, 'data/mcp-servers.json'), JSON.stringify(config))
  await page.waitForSelector('.app-toast::-p-text(MCP 服务器已更新)')

  const calls = [
    {
      name: 'create_entities',
      args: { entities: [{ name: '小店', entityType: '项目', observations: ['卖茶'] }] },
    },
    { name: 'add_observations', args: { observations: [{ entityName: '没有', contents: ['x'] }] } },
    { name: 'get-sum', args: { a: 2, b: 40 } },
    { name: 'get-tiny-image', args: {} },
  ]
  models.play(({ body: { tools = [], messages } }) => {
    if (tools.length === 0) return { text: '好' }
    const call = calls[messages.filter(({ role }) => role === 'tool').length]
    return call ? { calls: [call] } : { text: '记下了。', calls: [{ name: 'task_complete', args: {} }] }
  })
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '智能体')
  await say('记下小店卖茶，再算 2 加 40')
  await shown('记下了。')
  const last = models.asked.findLast(({ body }) => body.tools)
  const answers = last?.body.messages.filter(({ role }) => role === 'tool').map(({ content }) => content)
  expect(answers).toEqual([
    expect.stringContaining('卖茶'),
    '❌ add_observations 执行失败：Entity with name 没有 not found',
    expect.stringContaining('The sum of 2 and 40 is 42.'),
    expect.stringContaining('[[image:'),
  ])
  expect(JSON.stringify(last?.body.messages.at(-1))).toContain('data:image/png;base64,')
  expect(readFileSync(memoryFile, 'utf8')).toContain('卖茶')

  const started = readdirSync(join(program.home, 'data/running')).map(Number)
  expect(started.some(isProcessAlive)).toBe(true)
  await program.quit()
  expect(started.filter(isProcessAlive)).toEqual([])
})

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await new Promise((closed) => server.close(closed))
  return port
}
