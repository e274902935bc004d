/*
 * Checks the credentials, task slots and error reports of the cloud client, mostly against one
 * local cloud service. The client keeps its token, slots and report count in module state, so the
 * token and address are reset after each case and the slot tests give back what they take. The
 * error report tests use a bare HTTP server instead, which records bodies and answers with a
 * status that the test picks. Those two depend on their order, because the report count carries
 * over.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { serverConfig } from '../../../shared/serverConfig'
import { TestCloud } from '../local/testCloud'
import { installErrorCapture, reportClientError } from './clientErrors'
import { cloudHeaders, setCloudToken } from './cloudClient'
import {
  acquireTaskSlot,
  onTasksRunning,
  releaseTaskSlot,
  settleAgentTask,
  SlotRefusedError,
} from './taskSlots'

const eventually = (check: () => void) => vi.waitFor(check, 10_000)

let cloud: TestCloud
let token: string
beforeAll(async () => {
  cloud = await TestCloud.start()
  token = await cloud.register('device')
})
afterAll(() => cloud.stop())
afterEach(() => {
  setCloudToken(null)
  Object.assign(serverConfig, { SERVER_URL: cloud.url, EXTERNAL_API_KEY: cloud.clientKey })
})

describe('request headers', () => {
  const given = { 'X-API-Key': 'key', Authorization: 'Bearer token', 'X-Task-Id': 't1' }

  // The columns are the service address, the requested URL and the expected headers. Scheme, host
  // and port must all match: `service.example.evil` merely begins with the right text,
  // `service.example@` is only a user name, and port 2100 is a prefix of 21000. Over plain HTTP,
  // just the loopback address gets credentials here.
  it.each([
    ['https://service.example', 'https://service.example/api/glm', given],
    ['https://service.example', 'https://service.example.evil/api/glm', {}],
    ['https://service.example', 'https://service.example@evil.example/', {}],
    ['https://service.example', 'http://service.example/api/glm', {}],
    ['https://service.example', 'https://service.example:8443/', {}],
    ['http://service.example', 'http://service.example/api/glm', {}],
    ['http://127.0.0.1:21000', 'http://127.0.0.1:21000/api', given],
    ['http://127.0.0.1:21000', 'http://127.0.0.1:2100/api', {}],
    ['', 'https://anything.example/', {}],
    ['https://service.example', 'no address', {}],
  ])('contain the expected credentials with the service at "%s", for %s', (service, url, expected) => {
    Object.assign(serverConfig, { SERVER_URL: service, EXTERNAL_API_KEY: 'key' })
    // The spaces check that the token is trimmed.
    setCloudToken(' token ')
    expect(cloudHeaders(url, 't1')).toEqual(expected)
  })

  it('contain no token after it was removed', () => {
    setCloudToken('token')
    setCloudToken(null)
    expect(cloudHeaders(cloud.url)).not.toHaveProperty('Authorization')
  })
})

describe('task slots', () => {
  const take = (...ids: string[]) => Promise.all(ids.map(acquireTaskSlot))
  const giveBack = (...ids: string[]) => Promise.all(ids.map(releaseTaskSlot))

  it('are limited to four, and can be released only once', async () => {
    const running: boolean[] = []
    onTasksRunning((isRunning) => running.push(isRunning))
    await take('a', 'b', 'c', 'd')
    await expect(acquireTaskSlot('e')).rejects.toThrow(SlotRefusedError)
    await giveBack('a')
    // The second release finds no slot and returns early, so only one place is free: `e` fits and
    // `f` is refused.
    await giveBack('a')
    await acquireTaskSlot('e')
    await expect(acquireTaskSlot('f')).rejects.toThrow('已达 4 个')
    await giveBack('b', 'c', 'd', 'e')
    // Listeners run after each change of the set, so the last entry reflects the moment it became
    // empty.
    expect(running.at(-1)).toBe(false)
    await settleAgentTask('a', '写一个网页')
  })

  it('are counted locally while the service is unreachable', async () => {
    // A fetch to port 1 fails at once, which `askCloud` reports as `unreachable`. The client's own
    // set then decides: sizes 0 to 3 admit a task, size 4 refuses it.
    serverConfig.SERVER_URL = 'http://127.0.0.1:1'
    await take('a', 'b', 'c', 'd')
    await expect(acquireTaskSlot('e')).rejects.toThrow(SlotRefusedError)
    await giveBack('a', 'b', 'c', 'd')
    await take('e')
    await giveBack('e')
    // Settling has no local substitute, so here an unreachable service is an error.
    await expect(settleAgentTask('a', '')).rejects.toThrow('云服务无法连接')
  })
})

describe('error reports', () => {
  let server: Server
  const received: string[] = []
  let status = 200
  beforeAll(async () => {
    // A reply counts as accepted if its status is in the 200 range and its body says `success:
    // true`. The body is fixed, so `status` alone decides.
    server = createServer(async (request, response) => {
      let text = ''
      for await (const piece of request) text += piece
      received.push(text)
      response.writeHead(status).end('{"success":true}')
    })
    await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  })
  afterAll(() => void server.close())

  it('are sent for warnings and errors', async () => {
    serverConfig.SERVER_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    setCloudToken(token)
    const { log, info, debug, warn, error } = console
    // The wrapper prints through the function it finds at installation, so this keeps the test
    // output quiet.
    console.warn = () => {}
    installErrorCapture({ appVersion: '1.2.3' })
    console.warn('[Tools] failed:', new Error('no space'), { left: 0 })
    // Undone before the assertions, or later console output would be reported and counted too.
    Object.assign(console, { log, info, debug, warn, error })
    await eventually(() => expect(received).toHaveLength(1))
    const report = { level: 'warn', message: '[Tools] failed: no space { left: 0 }', appVersion: '1.2.3' }
    // Taken out of the list, because the next test counts from zero.
    expect(JSON.parse(received.pop()!)).toMatchObject(report)
  })

  it('are only sent with a token, contain no secrets, and stop after 300 accepted ones', async () => {
    serverConfig.SERVER_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    reportClientError({ message: 'nobody signed in' })
    setCloudToken(token)
    status = 500
    reportClientError({ message: 'not accepted' })
    await eventually(() => expect(received).toHaveLength(1))
    // The server reads `status` in the same tick in which it records the body, so the first report
    // has already got its 500.
    status = 200
    reportClientError({ message: `Authorization: Bearer ${token}`, meta: { apiKey: 'sk-1234567890', at: 3 } })
    await eventually(() => expect(received).toHaveLength(2))
    expect(received[1]).not.toContain(token)
    expect(JSON.parse(received[1]!)).toMatchObject({ level: 'error', meta: { apiKey: '***', at: 3 } })
    for (let i = 0; i < 400; i++) reportClientError({ message: 'again' })
    // The previous test and the report above used 2 of the 300 places, and the refused one gave
    // its place back. So 298 of the 400 are sent, which with the 2 bodies already received makes
    // 300.
    await eventually(() => expect(received).toHaveLength(300))
  })
})

it('the local service writes a report to the log', async () => {
  vi.stubEnv('QUORVEL_USER_DATA', cloud.folder)
  // The Chinese text also checks that the message reaches the file as UTF-8.
  const body = { scope: 'feedback', message: '很好用' }
  expect(await cloud.ask('/api/error-log/report', { token, body })).toMatchObject({ success: true })
  const log = await readFile(join(cloud.folder, 'logs', 'startup-errors.log'), 'utf8')
  expect(log).toContain('很好用')
  vi.unstubAllEnvs()
})
