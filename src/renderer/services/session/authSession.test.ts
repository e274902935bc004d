/*
 * Checks the user's session: how signing in creates it, how long it lasts, how the profile updates
 * it and what happens when another window changes it. The session is a JSON text in the protected
 * entry "auth_session", and tests either put one there before loadServices or let a sign-in write
 * it. They then compare the current user, the stored text and the requests sent. Loading the
 * services a second time stands for a restart.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { accepted, createTestPage, loadServices, refused } from '../testPage'

afterEach(() => {
  vi.unstubAllGlobals()
  // Restores the clock here rather than in the test, so that a failed expectation can't leave a
  // fake date to the tests after it.
  vi.useRealTimers()
})

const HOUR = 3_600_000
const PROFILE = 'GET /api/auth/me'
const mei = { id: 'u1', nickname: '小梅', avatar: '', loginMethod: 'password', username: 'mei' }
const li = { ...mei, id: 'u2', nickname: '老李', username: 'li' }
/**
 * The creation time of 1 ms after the epoch makes each such session older than a day, which
 * matters for the renewal of tokens. By default it still has an hour to run.
 */
const session = (token: string, user: object, expiresAt = Date.now() + HOUR) =>
  JSON.stringify({ token, user, createdAt: 1, expiresAt })
/**
 * Only the middle part carries data. The text is turned into UTF-8 bytes first because btoa throws
 * for characters beyond Latin-1, such as those in the name below. The two replacements give the
 * URL form of base64 that tokens use.
 */
const jwt = (claims: object) => {
  const bytes = new TextEncoder().encode(JSON.stringify(claims))
  return `head.${btoa(String.fromCharCode(...bytes))
    .replaceAll('+', '-')
    .replaceAll('/', '_')}.sign`
}

describe('signing in', () => {
  // The exp claim counts seconds: 7200 is 2 hours after the clock's start at 0, and -5 lies before
  // it. A week is 168 hours.
  it.each([
    ['the token’s expiry time', jwt({ exp: 7200, name: '名字？' }), 2 * HOUR],
    ['a week later for a token without expiry time', jwt({}), 168 * HOUR],
    ['a week later for an expired token', jwt({ exp: -5 }), 168 * HOUR],
    ['a week later for an unreadable token', 'plain', 168 * HOUR],
  ])('lasts until %s', async (_, token, lifetime) => {
    // Only Date is replaced, so real timers and promises keep running. Starting at 0 makes each
    // lifetime also the moment of expiry.
    vi.useFakeTimers({ now: 0, toFake: ['Date'] })
    const page = createTestPage()
    page.answer('POST /api/auth/login', accepted({ token, user: { id: 'u1', username: 'mei' } }))
    const { auth } = await loadServices()

    await auth.loginWithPassword(' mei ', 'secret!')
    expect(page.requests[0]).toMatchObject({
      headers: { 'x-api-key': 'client-key' },
      body: { username: 'mei', password: 'secret!' },
    })
    vi.setSystemTime(lifetime - 1)
    expect(auth.getCurrentUser()).toMatchObject({ id: 'u1', nickname: 'mei' })
    vi.setSystemTime(lifetime)
    expect(auth.getCurrentUser()).not.toBeNull() // a session doesn't expire while it is in use
    // A session is checked when it is loaded, and the exact moment of expiry already counts as
    // expired. The stored entry is deleted as well.
    expect((await loadServices()).auth.getCurrentUser()).toBeNull()
    expect(page.secrets.has('auth_session')).toBe(false)
  })

  // The last column is the number of requests: input that is too short is refused before anything
  // is sent. The name " 梅 " has three characters but only one after trimming, while a password of
  // exactly 6 characters passes.
  it.each([
    ['a short password', 'mei', '12345', accepted(), '密码至少需要 6 个字符', 0],
    ['a short new name', ' 梅 ', '123456', accepted(), '用户名至少需要 2 个字符', 0],
    ['a refusal', 'mei', '123456', refused(409, '用户名已被使用'), '用户名已被使用', 1],
    ['a refusal without a text', 'mei', '123456', refused(200), '请求失败（HTTP 200）', 1],
    ['an answer without a token', 'mei', '123456', accepted({ user: mei }), '登录服务返回数据异常', 1],
    [
      'no network',
      'mei',
      '123456',
      new TypeError('Failed to fetch'),
      '无法连接登录服务，请检查网络后重试',
      1,
    ],
  ])('reports what is wrong: %s', async (_, name, password, answer, message, requests) => {
    const page = createTestPage()
    page.answer('POST /api/auth/register', answer)
    const { auth } = await loadServices()

    await expect(auth.registerWithPassword(name, password)).rejects.toThrow(message)
    expect(page.requests).toHaveLength(requests)
    expect(page.secrets.has('auth_session')).toBe(false)
  })

  it('migrates a session of earlier versions', async () => {
    const plain = { auth_token: 'former', auth_user: JSON.stringify(mei) }
    const page = createTestPage({}, plain)
    const { auth } = await loadServices()

    expect(auth.getCurrentUser()?.id).toBe('u1')
    expect(page.plainEntries.has('auth_token') || page.plainEntries.has('auth_user')).toBe(false)
    expect(page.secrets.get('auth_session')).toContain('former')

    // A token without its user doesn't make a session, so nobody is signed in.
    createTestPage({}, { auth_token: 'former' })
    expect((await loadServices()).auth.getCurrentUser()).toBeNull()
  })
})

describe('the profile', () => {
  it('is merged into the session that requested it', async () => {
    const page = createTestPage({ auth_session: session('t1', { ...mei, phone: '13800001111' }) })
    // The reply has neither id nor token, so both stay as they were, along with the creation time.
    // The name in is_admin becomes isAdmin.
    page.answer(PROFILE, accepted({ nickname: '梅', is_admin: true }))
    const { auth } = await loadServices()

    expect(await auth.refreshCurrentUser()).toMatchObject({ id: 'u1', nickname: '梅', isAdmin: true })
    expect(page.requests[0]?.headers).toMatchObject({ authorization: 'Bearer t1', 'x-api-key': 'client-key' })
    expect(JSON.parse(page.secrets.get('auth_session') ?? '')).toMatchObject({ token: 't1', createdAt: 1 })
    // The phone number was in the stored session before, and must be gone once the session is
    // written again.
    expect(page.secrets.get('auth_session')).not.toContain('13800001111')
  })

  it.each([
    ['another user signed in meanwhile', session('t2', li), 'u2'],
    ['the user signed out in another window', null, undefined],
  ])('is ignored when %s', async (_, now, userId) => {
    const page = createTestPage({ auth_session: session('t1', mei) })
    // The session changes while the request is under way, so the reply belongs to a session that
    // is no longer current. Merging it would give one user another's profile or undo the sign-out.
    page.answer(PROFILE, () => {
      page.changeElsewhere('auth_session', now)
      return accepted({ id: 'u1', nickname: '梅' })
    })
    const { auth } = await loadServices()

    expect((await auth.refreshCurrentUser())?.id).toBe(userId)
    expect(page.secrets.get('auth_session') ?? null).toBe(now)
  })

  it('renews the token of a session that is older than a day', async () => {
    const page = createTestPage({ auth_session: session('t1', mei) })
    page.answer(PROFILE, accepted({ ...mei, token: 't2' }))
    const { auth } = await loadServices()
    expect(await auth.refreshCurrentUser()).toMatchObject({ id: 'u1' })
    const kept = JSON.parse(page.secrets.get('auth_session') ?? '')
    // The session had one hour left, so an expiry more than 24 hours ahead shows that the lifetime
    // was renewed together with the token.
    expect([kept.token, kept.expiresAt > Date.now() + 24 * HOUR]).toEqual(['t2', true])
  })

  it('isn’t requested without a session', async () => {
    const page = createTestPage()
    const { auth } = await loadServices()
    // Refreshing quietly returns null, whereas a change that the user asked for is rejected with a
    // message. Neither sends a request.
    expect(await auth.refreshCurrentUser()).toBeNull()
    await expect(auth.updateNickname('梅')).rejects.toThrow('登录状态已失效，请重新登录')
    expect(page.requests).toEqual([])
  })

  it('reports how long the user has to wait', async () => {
    const page = createTestPage({ auth_session: session('t1', mei) })
    // The waiting time in the reply has to reach the error itself, next to its message, so that
    // callers can read it.
    page.answer('POST /api/auth/phone/send-code', refused(429, '请稍后再试', { retryAfterSec: 42 }))
    const { auth } = await loadServices()
    await expect(auth.sendPhoneCode('13800001111')).rejects.toMatchObject({
      message: '请稍后再试',
      retryAfterSec: 42,
    })
  })
})

// A text of 11 characters keeps its first 3 and last 4. The plus sign counts as one of them, so
// "+8613800001" becomes "+86****0001". Twelve characters stay unmasked, and a missing number gives
// an empty text.
it.each([
  ['13800001111', '138****1111'],
  ['+8613800001', '+86****0001'],
  ['123456789012', '123456789012'],
  [undefined, ''],
])('masks the phone number %s', async (phone, shown) => {
  createTestPage()
  expect((await loadServices()).auth.maskPhone(phone)).toBe(shown)
})
