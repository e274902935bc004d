/*
 * Tests the local cloud service from outside, through HTTP requests to a running instance. Most
 * groups share one instance with simulated payment, so accounts pile up in it and each test
 * registers names of its own. Tests that need the service without simulation, or a separate set of
 * data, start their own instance and stop it. The stored files are read directly where an answer
 * over HTTP couldn't show what is left on the disk.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { pageOrigin, TestCloud } from './testCloud'

let cloud: TestCloud
beforeAll(async () => void (cloud = await TestCloud.start({ simulatedPayment: true })))
afterAll(() => cloud.stop())

describe('access control', () => {
  // Starts with the correct `Host` and lets the case replace it. The cases with an origin
  // therefore fail because of the origin alone.
  const own = (headers: Record<string, string>) => ({ host: new URL(cloud.url).host, ...headers })

  it.each([
    ['a host name pointed at this machine', { host: 'evil.example' }],
    ['the right address with another port', { host: '127.0.0.1:1' }],
    ['a page of another origin', { origin: 'http://evil.example' }],
    ['a page of another local program', { origin: 'http://localhost:5173' }],
    ['a sandboxed page', { origin: 'null' }],
  ])('rejects %s', async (_, headers) => {
    const answer = await cloud.raw('/api/auth/wechat/config', own(headers))
    // The empty body shows that the request was refused before routing, as a route's error would
    // come with JSON.
    expect(answer).toMatchObject({ status: 403, text: '' })
    expect(answer.headers).not.toHaveProperty('access-control-allow-origin')
  })

  it('allows the program’s page to read responses after a preflight request', async () => {
    const answer = await cloud.raw('/api/auth/wechat/config', own({ origin: pageOrigin }))
    expect(answer.headers['access-control-allow-origin']).toBe(pageOrigin)
    // Answered before a route is looked up, so neither an account nor a handler for OPTIONS is
    // needed.
    const preflight = await cloud.fetch('/api/memories', {
      method: 'OPTIONS',
      headers: { origin: pageOrigin },
    })
    expect(preflight.headers.get('access-control-allow-headers')).toContain('X-API-Key')
    expect(preflight.headers.get('access-control-allow-methods')).toContain('DELETE')
  })

  it('requires the client key and a valid token', async () => {
    const token = await cloud.register('gate-keeper')
    const wrongKey = { headers: { 'X-API-Key': 'qrv-app-00000000000000000000' } }
    const body = { username: 'gate-keeper', password: 'secret-1' }
    // The name and password belong to a registered account, so the key alone causes the refusal.
    expect(await cloud.ask('/api/auth/login', { ...wrongKey, body })).toMatchObject({
      status: 403,
      success: false,
    })
    // The token is valid here. The key is checked first, which gives 403 and not 401.
    expect(await cloud.ask('/api/auth/me', { ...wrongKey, token })).toMatchObject({ status: 403 })
    const [head, , signature] = token.split('.')
    // Swaps the middle part of a real token and keeps its signature. The expiry lies far ahead, so
    // the token must fail for its signature and not for its age.
    const forged = `${head}.${Buffer.from('{"sub":"x","exp":9999999999}').toString('base64url')}.${signature}`
    for (const bad of ['', 'nonsense', forged])
      expect(await cloud.ask('/api/auth/me', { token: bad })).toMatchObject({ status: 401, success: false })
  })
})

describe('accounts', () => {
  it('keeps accounts, sign-ins and its URL over a restart, and stores no plain passwords', async () => {
    // Copied before the restart, to compare it with the URL afterwards. The port stays the same
    // because the service remembers it in its folder.
    const { url } = cloud
    const token = await cloud.register('lin')
    await cloud.ask('/api/auth/profile', { method: 'PUT', token, body: { nickname: '小林' } })
    await cloud.restart()
    expect(cloud.url).toBe(url)
    // The token dates from before the restart, so it is accepted only if the signing key was
    // stored and loaded again.
    const me = await cloud.ask('/api/auth/me', { token })
    expect(me.data).toMatchObject({
      username: 'lin',
      nickname: '小林',
      loginMethod: 'password',
      isAdmin: false,
    })
    const login = (password: string) => cloud.ask('/api/auth/login', { body: { username: 'lin', password } })
    // An exact comparison: the user in this reply has no nickname, unlike the one from
    // `/api/auth/me`.
    expect((await login('secret-1')).data.user).toEqual({ id: me.data.id, username: 'lin' })
    expect(await login('secret-2')).toMatchObject({ status: 401, success: false })
    for (const file of await readdir(join(cloud.folder, 'auth')))
      expect(await readFile(join(cloud.folder, 'auth', file), 'utf8')).not.toContain('secret-1')
  })

  it('rejects a name that is already used, also for simultaneous registrations', async () => {
    const body = { username: 'twin', password: 'secret-1' }
    // Both requests are under way before either is answered, so checking the name and saving the
    // account must not be separable. Which one wins is open, hence the sorting.
    const replies = await Promise.all([1, 2].map(() => cloud.ask('/api/auth/register', { body })))
    expect(replies.map(({ status }) => status).sort()).toEqual([200, 409])
  })

  it('binds a phone number with the issued code, but only once', async () => {
    const token = await cloud.register('caller')
    const phone = '13800000000'
    const send = () => cloud.ask('/api/auth/phone/send-code', { token, body: { phone } })
    const { devCode } = (await send()).data
    // A second request comes too soon and is refused, but it leaves the first code valid, which is
    // used below.
    expect(await send()).toMatchObject({ status: 429, data: { retryAfterSec: expect.any(Number) } })
    const bind = (code: string) => cloud.ask('/api/auth/phone/bind', { token, body: { phone, code } })
    // A wrong attempt doesn't use up the issued code, whereas the successful one does.
    expect(await bind('000000')).toMatchObject({ success: false })
    expect((await bind(devCode)).data.user.phone).toBe(phone)
    expect(await bind(devCode)).toMatchObject({ success: false })
  })
})

// Without simulated payment, `unsupportedRoutes` takes the place of the phone, WeChat, credit and
// invitation routes.
describe('without simulated payment', () => {
  let own: TestCloud
  beforeAll(async () => void (own = await TestCloud.start()))
  afterAll(() => own.stop())

  it.each([
    ['a text message', '/api/auth/phone/send-code', { phone: '13800000000' }, '本机服务不能发送短信'],
    ['credits', '/api/credits/balance', undefined, '本机服务没有积分：在这里使用不扣积分'],
    ['an invitation', '/api/credits/invite', undefined, '本机服务只在这台电脑上，不能邀请别人'],
  ])('reports that %s is not supported', async (name, path, body, error) => {
    // The description of the case doubles as the user name, so the cases don't collide in the
    // shared instance.
    const token = await own.register(name)
    expect(await own.ask(path, { token, body })).toMatchObject({ success: false, error })
    // The other routes still work, and the registration has left no notice.
    expect((await own.ask('/api/notifications', { token })).data.list).toEqual([])
  })

  it('resets a forgotten password, and deletes all data of a deleted account', async () => {
    await own.register('小林')
    const body = { username: '小林', password: 'secret-2' }
    expect((await own.ask('/api/auth/accounts')).data.usernames).toContain('小林')
    // The reply contains a token, so the user is signed in right after the reset. The requests
    // below use it.
    const { token, user } = (await own.ask('/api/auth/password', { method: 'PUT', body })).data
    expect(user.username).toBe('小林')
    expect(await own.ask('/api/auth/login', { body })).toMatchObject({ success: true })
    const stranger = { ...body, username: 'nobody' }
    // An unknown name is refused, and no account is created for it.
    expect(await own.ask('/api/auth/password', { method: 'PUT', body: stranger })).toMatchObject({
      status: 404,
    })
    await own.ask('/api/memories', { token, body: { title: '', content: '我怕狗' } })
    expect(await own.ask('/api/auth/me', { method: 'DELETE', token })).toMatchObject({ success: true })
    // Looks into the file, because the deleted account can't ask for its memories any more. The
    // records have to be gone by the time the deletion is answered.
    expect(await readFile(join(own.folder, 'local-cloud/memories.json'), 'utf8')).not.toContain('我怕狗')
    // The password is the right one, but the account no longer exists.
    expect(await own.ask('/api/auth/login', { body })).toMatchObject({ status: 401 })
  })
})

it('copies the memories that earlier versions kept for all users to each account, once', async () => {
  // Started without simulated payment, because the service copies the memories only in that mode,
  // while it starts.
  const own = await TestCloud.start()
  const device = await own.register('local_abcd1234')
  const users = [await own.register('小梅'), await own.register('老李')]
  const list = async (token: string) =>
    (await own.ask('/api/memories', { token })).data.memories.map(({ content }) => content)
  // This memory belongs to the installation's own account. The restart hands it to the two users
  // who exist by then.
  await own.ask('/api/memories', { token: device, body: { content: '叫我阿梅' } })
  await own.restart()
  const later = await own.register('新来的')
  // The first user deletes the copy, and the second restart must not bring it back.
  await own.ask('/api/memories', { method: 'DELETE', token: users[0] })
  await own.restart()
  // In order: the first user deleted the copy, the second still has it, the one who registered
  // after the copying gets none, and the installation's account has given its memory away.
  expect(await Promise.all([...users, later, device].map(list))).toEqual([[], ['叫我阿梅'], [], []])
  await own.stop()
})

describe('credits', () => {
  it('grants credits at registration and for an invitation', async () => {
    const token = await cloud.register('host')
    const before = (await cloud.ask('/api/credits/balance', { token })).data.balance
    expect(before).toBeGreaterThan(0)
    const { code } = (await cloud.ask('/api/credits/invite', { token })).data
    await cloud.ask('/api/auth/register', {
      body: { username: 'guest', password: 'secret-1', inviteCode: code },
    })
    const invite = (await cloud.ask('/api/credits/invite', { token })).data
    expect(invite.invitedCount).toBe(1)
    const after = (await cloud.ask('/api/credits/balance', { token })).data.balance
    // The reward is read from the reply, so the test holds for whatever amount is configured. The
    // difference must match exactly, so the reward is granted once.
    expect(after - before).toBe(invite.config.INVITE_REWARD)
  })
})

describe('memories', () => {
  it('belong to one account, and an empty id or category never matches all', async () => {
    const [token, other] = [await cloud.register('writer'), await cloud.register('reader')]
    const list = async (token: string) => (await cloud.ask('/api/memories', { token })).data.memories
    // Added one after the other, so that their order is certain. The list returns the newest
    // first, which puts "note" in front.
    for (const category of ['fact', 'note'])
      await cloud.ask('/api/memories', { token, body: { title: '', content: category, category } })
    const [newest, oldest] = await list(token)
    expect(newest!.content).toBe('note')
    expect(await list(other)).toEqual([])
    const remove = (path: string, as = token) =>
      cloud.ask(`/api/memories${path}`, { method: 'DELETE', token: as })
    expect(await remove(`/${newest!.id}`, other)).toMatchObject({ status: 404 })
    // The path ends in an empty segment, which ":id" doesn't match. It must not be taken for
    // `/api/memories`, where DELETE removes all memories of the account.
    expect(await remove('/')).toMatchObject({ status: 404 })
    // An empty category is refused, because treating it as absent would delete everything.
    expect(await remove('?category=')).toMatchObject({ status: 400 })
    // None of the three refused requests has removed anything.
    expect(await list(token)).toHaveLength(2)
    await remove('?category=note')
    expect(await list(token)).toEqual([oldest])
  })
})

describe('notices', () => {
  it('are sent to connected pages, and leave connections for other requests', async () => {
    const token = await cloud.register('listener')
    const listen = async () => (await cloud.fetch('/api/notifications/stream', { token })).body!.getReader()
    // One stream more than the service keeps open, so the fourth ends the first. Opened one by
    // one, which makes it certain which is the oldest.
    const [oldest, ...others] = [await listen(), await listen(), await listen(), await listen()]
    // Ends without having delivered an event.
    expect(await oldest.read()).toMatchObject({ done: true })
    // Registering a guest with this code creates a notice for the listener, which the three
    // remaining streams must receive.
    const { code } = (await cloud.ask('/api/credits/invite', { token })).data
    await cloud.ask('/api/auth/register', {
      body: { username: 'friend', password: 'secret-1', inviteCode: code },
    })
    for (const reader of others) {
      const text = new TextDecoder().decode((await reader.read()).value)
      expect(text).toMatch(/^event: notification\ndata: \{.*"type":"invite_reward".*\}\n\n$/)
      // Closes the connection, so that the service can forget the stream.
      await reader.cancel()
    }
    await cloud.ask('/api/notifications/read-all', { method: 'PUT', token })
    const page = (await cloud.ask('/api/notifications?page=1&pageSize=1', { token })).data
    // The page holds one notice, while `total` counts both. After read-all, none is unread.
    expect(page).toMatchObject({ total: 2, unread: 0, list: [{ isRead: true }] })
    expect(page.list[0]!.createdAt).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/)
  })
})

describe('simulated payment', () => {
  it('notifies the dialog, adds the credits, and only shows an order to its own account', async () => {
    const shop = await TestCloud.start({ simulatedPayment: true })
    const token = await shop.register('buyer')
    const balance = async () => (await shop.ask('/api/credits/balance', { token })).data.balance
    const before = await balance()
    const [pack] = (await shop.ask('/api/credits/packs', { token })).data.packs
    const body = { packId: pack!.id, provider: 'wechat' }
    const order = (await shop.ask('/api/payment/credits/create', { token, body })).data
    const path = `/api/payment/orders/${order.orderId}/stream`
    // An order of another account is answered with 404.
    expect((await shop.fetch(path, { token: await shop.register('other') })).status).toBe(404)
    // Opened before the payment, so that the stream is there to receive the event.
    const stream = (await shop.fetch(path, { token })).body!.getReader()
    // Stands for the payment page in a browser: a plain request without the client key or a token.
    await fetch(order.redirectUrl, { method: 'POST' })
    const text = new TextDecoder().decode((await stream.read()).value)
    // The exact form of an event: its name, the data as JSON and an empty line that ends it.
    expect(text).toBe('event: paid\ndata: {"status":"paid"}\n\n')
    // The credits must have arrived by the time the dialog has heard of the payment.
    expect(await balance()).toBeGreaterThan(before)
    await shop.stop()
  })
})
