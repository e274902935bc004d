/*
 * Calls operations through a bridge the way a page does, and compares what comes back. The first
 * group expects answers streamed from a local HTTP server, the second signs in by QR code against
 * a test cloud service. `TestWindow` plays the page: its calls go to the bridge, and the events
 * sent to it pile up in order for the tests to read.
 */
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import type { ProxyResponseHead } from '../../../shared/hostApi/ai'
import type { WechatQr } from '../../../shared/hostApi/cloud'
import { Bridge } from '../../bridge/bridge'
import { TestCloud } from '../local/testCloud'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { registerCloudOperations } from './registerCloudOperations'

const eventually = (check: () => void) => vi.waitFor(check, 10_000)

const bridge = new Bridge()
registerCloudOperations(bridge)

/** A page as far as the bridge sees it: what it was sent, and that it can close. */
class TestWindow {
  readonly kind = 'main'
  isClosed = false
  readonly events: { name: string; value: Record<string, unknown> }[] = []
  private readonly closeListeners = new Set<() => void>()

  constructor(readonly id: number) {}

  send(name: string, value: Record<string, unknown>): boolean {
    this.events.push({ name, value })
    return true
  }

  onClosed(listener: () => void) {
    this.closeListeners.add(listener)
    // Lets a request that has ended withdraw its listener, so it isn't called when the page closes
    // later.
    return () => this.closeListeners.delete(listener)
  }

  call<Answer>(operation: string, ...args: unknown[]): Promise<Answer> {
    // The cast switches off the check against `ShellWindow`, so a member that the bridge or a
    // handler starts to use has to be added to this class by hand.
    return bridge.answer(this as unknown as ShellWindow, operation, args) as Promise<Answer>
  }

  userCloses(): void {
    // Set before the listeners run, so they already see a closed window. A listener may remove
    // itself during the loop, which a `Set` allows.
    this.isClosed = true
    for (const listener of this.closeListeners) listener()
  }
}

describe('requests for a page', () => {
  let server: Server
  let url: string
  const asked: IncomingHttpHeaders[] = []
  // The number of responses not yet closed, which shows whether an abort got through to the
  // server.
  let open = 0
  beforeAll(async () => {
    server = createServer((request, response) => {
      asked.push(request.headers)
      open++
      response.on('close', () => open--)
      if (request.url === '/moved') return void response.writeHead(302, { location: '/answer' }).end()
      response.writeHead(200, { 'X-Kind': 'test' })
      // `/answer` comes in two pieces. Other paths, such as `/slow`, get the first piece and stay
      // open until the client disconnects.
      response.write('第一')
      if (request.url === '/answer') response.end('第二')
    })
    await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
    url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  })
  afterAll(() => {
    // `close` refuses new connections but doesn't cut a response still in progress, so that
    // happens first.
    server.closeAllConnections()
    server.close()
  })
  const request = (path: string, streamId = 's1') => ({
    streamId,
    url: url + path,
    method: 'GET',
    headers: {},
    body: '',
  })

  it('answer the head, then every byte, then the end', async () => {
    const window = new TestWindow(1)
    const head = await window.call<ProxyResponseHead>('ai.proxyRequest', request('/answer'))
    expect(head).toMatchObject({ streamId: 's1', ok: true, status: 200, headers: { 'x-kind': 'test' } })
    // The head arrives before the body is complete, so the end has to be awaited.
    await eventually(() =>
      expect(window.events.at(-1)).toEqual({ name: 'ai.onEnd', value: { streamId: 's1' } }),
    )
    // All events but the last are chunks. They are joined as bytes before decoding, because a
    // chunk may end inside one of these three-byte characters.
    const bytes = window.events.slice(0, -1).map(({ value }) => Buffer.from(String(value.chunk), 'base64'))
    expect(Buffer.concat(bytes).toString()).toBe('第一第二')
  })

  it('follow no redirect, which would take the key along', async () => {
    const head = await new TestWindow(1).call<ProxyResponseHead>('ai.proxyRequest', request('/moved'))
    // The redirect's target answers with 200, so following it would show here.
    expect(head.status).toBe(302)
  })

  // A failure is expected as a head with status 0, not as a rejection. The second row allows two
  // texts, since `fetch` may block port 1 itself or be refused by the system.
  it.each([
    ['file:///etc/passwd', /不支持的地址/],
    ['http://127.0.0.1:1/', /ECONNREFUSED|bad port/],
  ])('name what failed: %s', async (url, statusText) => {
    const head = await new TestWindow(1).call('ai.proxyRequest', { ...request(''), url })
    expect(head).toMatchObject({ ok: false, status: 0, statusText: expect.stringMatching(statusText) })
  })

  it('end when their own page aborts or closes, not when another does', async () => {
    // Both windows use the stream id `s1`, so the first one's abort must spare the second: `open`
    // goes from 2 to 1, and to 0 once the other page closes.
    const [first, second] = [new TestWindow(1), new TestWindow(2)]
    for (const window of [first, second]) await window.call('ai.proxyRequest', request('/slow'))
    expect(open).toBe(2)
    await first.call('ai.abort', 's1')
    await eventually(() => expect(open).toBe(1))
    second.userCloses()
    await eventually(() => expect(open).toBe(0))
    // One chunk each and nothing more: a stream ended by its own page reports neither an end nor
    // an error.
    expect([...first.events, ...second.events].map(({ name }) => name)).toEqual(['ai.onChunk', 'ai.onChunk'])
  })
})

describe('sign-in by QR code', () => {
  let cloud: TestCloud
  beforeAll(async () => void (cloud = await TestCloud.start()))
  afterAll(() => cloud.stop())
  const statuses = (window: TestWindow) => window.events.map(({ value }) => value.status)

  it('hands the account to the page that asked, once the code was scanned', async () => {
    const window = new TestWindow(1)
    const { data } = await window.call<{ data: WechatQr }>('wechat.beginLogin')
    expect(statuses(window)).toEqual(['waiting'])
    const page = await (await fetch(data.qrUrl)).text()
    expect(page).toContain('模拟扫码并登录')
    // This plays the phone's confirmation. The next poll, about two seconds after the start, picks
    // it up.
    await fetch(data.qrUrl, { method: 'POST' })
    await eventually(() => expect(statuses(window)).toEqual(['waiting', 'confirmed']))
    const { token, account } = window.events[1]!.value as { token: string; account: { id: string } }
    const me = await cloud.ask('/api/auth/me', { token })
    expect(me.data).toMatchObject({ id: account.id, loginMethod: 'wechat', nickname: '微信用户' })
  })

  it('ends with a word to the page when it is cancelled, and silently when it begins anew', async () => {
    const window = new TestWindow(1)
    await window.call('wechat.beginLogin')
    await window.call('wechat.beginLogin')
    await window.call('wechat.cancel')
    await window.call('wechat.cancel')
    // Each start sends `waiting`. The restart drops the first sign-in without a word, and the
    // second cancel finds nothing pending.
    expect(statuses(window)).toEqual(['waiting', 'waiting', 'canceled'])
  })
})
