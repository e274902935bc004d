/*
 * Checks how the page gets the token of its device account and attaches it to requests, and which
 * addresses count as the cloud service. Each test prepares secrets and answers on a test page
 * before loadServices, then compares the requests sent and the secrets left behind. The path under
 * test is: read protected storage, confirm a stored token, otherwise log in with a known device
 * id, otherwise register.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { accepted, createTestPage, loadServices, refused } from './testPage'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const CHECK = 'GET /api/auth/me'
const LOGIN = 'POST /api/auth/login'
const REGISTER = 'POST /api/auth/register'

describe('ensureServerToken', () => {
  it('creates one device account for many requests and passes its token on', async () => {
    const page = createTestPage({}, { server_invite_code: 'FRIEND' })
    page.answer(REGISTER, accepted({ token: 'device-token' }))
    const { server } = await loadServices()

    // The ten calls start before the first has finished, so they share one promise. Separate runs
    // could each register an account of their own.
    const tokens = await Promise.all(Array.from({ length: 10 }, () => server.ensureServerToken()))

    expect(new Set(tokens)).toEqual(new Set(['device-token']))
    expect(page.sent()).toEqual([REGISTER])
    const deviceId = page.secrets.get('server_device_id') ?? ''
    // The 32 characters are the time in base 36, currently 8 digits, and 24 random ones.
    expect(deviceId).toMatch(/^dev_[0-9a-z]{32}_[0-9a-z]{6}$/)
    // The password is the whole id, so the account can't be used again once the id is lost. The
    // name takes its last 8 characters: one random digit, the underscore and the final 6.
    expect(page.requests[0]?.body).toEqual({
      username: `local_${deviceId.slice(-8)}`,
      password: deviceId,
      inviteCode: 'FRIEND',
    })
    expect(page.secrets.get('server_jwt_token')).toBe('device-token')
    expect(page.hostApi.serverAuth.setToken).toHaveBeenCalledExactlyOnceWith('device-token')
  })

  it('keeps a token that the service accepts, and replaces one that it rejects', async () => {
    const page = createTestPage({ server_device_id: 'dev_id', server_jwt_token: 'old' })
    page.answer(CHECK, accepted())
    page.answer(LOGIN, accepted({ token: 'new' }))
    const { server } = await loadServices()
    expect(await server.ensureServerToken()).toBe('old')

    // The shared promise is dropped once it settles, so this second call checks the token again.
    // After the 401 the known id logs in, and the account stays the same.
    page.answer(CHECK, refused(401))
    expect(await server.ensureServerToken()).toBe('new')
    expect(page.secrets.get('server_device_id')).toBe('dev_id')
    expect(page.secrets.get('server_jwt_token')).toBe('new')
  })

  it('never replaces a device account that could not be read', async () => {
    const page = createTestPage({ server_device_id: 'dev_id' })
    // Without waiting for this read, the id would look absent and a new one would be written over
    // "dev_id".
    page.hostApi.protectedStorage.getAll.mockRejectedValue(new Error('locked'))
    const { server } = await loadServices()

    await expect(server.ensureServerToken()).rejects.toThrow('locked')
    expect(page.secrets.get('server_device_id')).toBe('dev_id')
    expect(page.sent()).toEqual([])
  })

  // Each answer is given to the registration. A reply that isn't JSON and a JSON reply without a
  // token lead to different messages, and errors of fetch are translated by their name or text.
  it.each([
    ['a refusal with a text', refused(409, '账号已停用'), '账号已停用'],
    ['a refusal without one', refused(409), '无法注册本地账号'],
    ['a body that is no JSON', { status: 502, stream: '<html>' }, '注册失败'],
    ['an accepted reply without a token', accepted({}), '无法注册本地账号'],
    ['no network', new TypeError('Failed to fetch'), '无法连接到本地服务，请稍后重试'],
    ['no answer in time', new DOMException('', 'TimeoutError'), '连接超时，请确认服务端已启动且网络可达'],
  ])('reports the cause of a failure: %s', async (_, answer, message) => {
    const page = createTestPage({ server_device_id: 'dev_id' })
    page.answer(LOGIN, accepted({})) // a reply without a token counts as a refusal
    page.answer(REGISTER, answer)
    const { server } = await loadServices()

    await expect(server.ensureServerToken()).rejects.toThrow(message)
    expect(page.secrets.has('server_jwt_token')).toBe(false)
  })
})

it('replaces other Authorization headers with the device token', async () => {
  const page = createTestPage({ server_jwt_token: 'device-token' })
  page.answer(CHECK, accepted())
  const { server } = await loadServices()
  await server.authorizedFetch(`${server.SERVER_URL}/x`, {
    headers: { authorization: 'Bearer mine', 'X-A': '1' },
  })

  // The lower-case header must go too, because fetch would join both spellings into one value. The
  // last request is examined, as the token check comes first.
  expect(page.requests.at(-1)?.headers).toEqual({ authorization: 'Bearer device-token', 'x-a': '1' })
})

// The whole origin is compared, so an address that merely begins with the service's host doesn't
// match.
it.each([
  ['http://cloud.test/v1', true],
  ['http://cloud.test.evil.test', false],
  ['http://localhost:3001', false], // one of the user's own model services
  ['', false],
])('detects whether "%s" is the cloud service', async (address, isCloud) => {
  createTestPage()
  expect((await loadServices()).server.isVendorEndpoint(address)).toBe(isCloud)
})
