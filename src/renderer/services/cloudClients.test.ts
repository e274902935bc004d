/*
 * Tests the clients of the cloud service against a simulated page that holds prepared answers and
 * records requests. Each test sets its answers and stored data, loads the services, calls them and
 * then checks results, events or sent requests. Loading the services again stands for a restart:
 * what is kept in variables is lost, while the page's storage remains.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { accepted, createTestPage, loadServices, refused } from './testPage'

let page: ReturnType<typeof createTestPage>
beforeEach(() => {
  // A new page for each test, so that no answers, requests or stored values carry over.
  page = createTestPage({ server_jwt_token: 'device-token' })
  page.answer('GET /api/auth/me', accepted())
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** Returns the sent requests, except the checks of the device token. */
const sent = () => page.sent().filter((request) => request !== 'GET /api/auth/me')

describe('credits', () => {
  const BALANCE = 'GET /api/credits/balance'

  it('stores the balance, notifies listeners and keeps the last settings', async () => {
    const { credits } = await loadServices()
    const listener = vi.fn()
    credits.onBalanceChanged(listener)
    page.answer(BALANCE, accepted({ balance: 12.5, config: { CREDITS_PER_1K_TOKENS: 0.02 } }))
    await credits.fetchBalance()
    page.answer(BALANCE, accepted({ balance: 7 }))
    await credits.fetchBalance()
    // A balance that isn't a finite number is neither stored nor announced, so three fetches give
    // only two notifications.
    page.answer(BALANCE, accepted({ balance: 'many' }))
    await credits.fetchBalance()

    expect(listener).toHaveBeenCalledTimes(2)
    // The second reply had no config, so the rate from the first one still applies.
    expect(credits.getCreditsPer1kTokens()).toBe(0.02)
    // The newly loaded module has no balance in memory, so the 7 must come from localStorage.
    const { credits: afterRestart } = await loadServices()
    expect(afterRestart.getCachedBalance()?.balance).toBe(7)
    afterRestart.clearCachedBalance()
    expect((await loadServices()).credits.getCachedBalance()).toBeNull()
  })

  it.each([
    ['an empty balance', accepted({ balance: 0 }), false],
    ['credits left', accepted({ balance: 0.1 }), true],
    ['a service that is down', new TypeError('Failed to fetch'), true],
  ])('allows or blocks a model call: %s', async (_, answer, allowed) => {
    page.answer(BALANCE, answer)
    const { credits } = await loadServices()
    const shortage = vi.fn()
    window.addEventListener('credits:insufficient', shortage)

    // Only a known balance of 0 or less blocks the call and sends the event. A failed request
    // leaves the balance undefined, which allows it.
    expect(await credits.ensureCredits()).toBe(allowed)
    expect(shortage).toHaveBeenCalledTimes(allowed ? 0 : 1)
  })

  it('converts tokens to credits and cents to yuan', async () => {
    const { credits } = await loadServices()
    const tokens = [0, 1500, 10_000, 29_000]
    // At the default rate of 0.005, 1500 tokens cost 0.0075 credits, rounded to 0.01. The 29,000
    // tokens cost 0.145 and reach 0.15 only because the rounding error is corrected first.
    expect(tokens.map(credits.tokensToCredits)).toEqual([0, 0.01, 0.05, 0.15])
    // A rate of 0 is valid and must not be replaced by the default.
    page.answer(BALANCE, accepted({ balance: 7, config: { CREDITS_PER_1K_TOKENS: 0 } }))
    await credits.fetchBalance()
    expect(tokens.map(credits.tokensToCredits)).toEqual([0, 0, 0, 0])
    expect([990, 1000].map(credits.formatCents)).toEqual(['9.90', '10'])
  })
})

describe('memories', () => {
  it('never deletes more than requested', async () => {
    // The slashes and the question mark are encoded, so the ID stays a single path segment.
    page.answer('DELETE /api/memories/a%2F..%2F..%3Fb', accepted())
    // Answered although it must never be requested: a deletion of everything would then succeed
    // and show up in the sent requests.
    page.answer('DELETE /api/memories', accepted())
    const { memories } = await loadServices()

    await memories.deleteMemory('a/../..?b')
    // In a URL, an empty or "." segment would lead to the whole collection and ".." to its parent,
    // so these IDs must be rejected before anything is sent.
    for (const nothing of ['', ' ', '.', '..']) await expect(memories.deleteMemory(nothing)).rejects.toThrow()
    await expect(memories.clearMemoriesByCategory('')).rejects.toThrow()
    expect(sent()).toEqual(['DELETE /api/memories/a%2F..%2F..%3Fb'])
  })

  it('are requested again after five minutes, and kept after a failed request', async () => {
    // Only Date is faked; real timers keep running, so waiting code doesn't hang.
    vi.useFakeTimers({ now: 0, toFake: ['Date'] })
    const memory = { id: '1', title: '', content: '喜欢深色', category: 'general' }
    page.answer('GET /api/memories', accepted({ memories: [memory] }))
    const { memories } = await loadServices()

    await memories.getCachedMemories()
    await memories.getCachedMemories()
    expect(sent()).toHaveLength(1)
    page.answer('GET /api/memories', refused(500))
    // Exactly five minutes after the first request, the list already counts as old. The new
    // request fails, and the earlier list is returned.
    vi.setSystemTime(300_000)
    expect(await memories.getCachedMemories()).toEqual([memory])
    expect(sent()).toHaveLength(2)
    expect(memories.formatMemoriesPrompt([memory])?.split('\n')[1]).toBe('- 喜欢深色')
  })
})

it.each([
  ['the user', 'the cloud service inside the program', true, 'user-token'],
  ['the installation', 'another one', false, 'device-token'],
])('memories belong to %s with %s', async (_owner, _service, IS_PRIVATE, token) => {
  const user = { id: 'ann', username: 'ann' }
  // Stored before the services are loaded, with an expiry far in the future, so that a user's
  // token is available in both cases and only IS_PRIVATE decides which one is sent.
  page.secrets.set('auth_session', JSON.stringify({ token: 'user-token', user, expiresAt: 1e15 }))
  Object.assign(page.hostApi.serverConfig, { IS_PRIVATE })
  page.answer('GET /api/memories', accepted({ memories: [] }))
  const { memories } = await loadServices()
  await memories.listMemories()
  expect(page.requests.at(-1)?.headers.authorization).toBe(`Bearer ${token}`)
})

describe('notices', () => {
  it('delivers only complete events with the right name', async () => {
    // Each data line is delivered by itself, if an event name precedes it and its JSON is valid. A
    // blank line ends the event and clears the name, so only "一" and "二" remain.
    const text = [
      'data: {"id":"before any event"}',
      'event: notification',
      'data: {"id":"一"}',
      'data: {broken',
      '',
      'data: {"id":"without an event"}',
      'event: notification',
      'data: {"id":"二"}',
      '',
    ].join('\n')
    page.answer('GET /api/notifications/stream', { stream: text })
    const { notifications } = await loadServices()
    const listener = vi.fn()
    notifications.subscribeNotifications(listener)
    // The stream is read asynchronously, after subscribing has returned.
    await vi.waitFor(() => expect(listener).toHaveBeenCalledTimes(2))
    expect(listener.mock.calls).toEqual([[{ id: '一' }], [{ id: '二' }]])
  })

  it('return an unread count of 0 while the service is down', async () => {
    page.answer('GET /api/notifications?page=1&pageSize=1', refused(500))
    const { notifications } = await loadServices()
    expect(await notifications.getUnreadCount()).toBe(0)
    // No answer is prepared for this request, hence the 404. The next line shows that page 0 was
    // raised to 1.
    await expect(notifications.listNotifications({ page: 0, unreadOnly: true })).rejects.toThrow('HTTP 404')
    expect(sent().at(-1)).toBe('GET /api/notifications?page=1&pageSize=20&unread=1')
  })
})

it('returns a failed account request instead of rejecting', async () => {
  // This body isn't JSON, so the message is made from the status; for /y, the thrown error's own
  // message is used.
  page.answer('GET /x', { status: 500, stream: 'broken' })
  page.answer('GET /y', new TypeError('Failed to fetch'))
  const { accountRequest, server } = await loadServices()
  expect(await accountRequest(`${server.SERVER_URL}/x`)).toEqual({
    success: false,
    error: '请求失败（HTTP 500）',
  })
  expect(await accountRequest(`${server.SERVER_URL}/y`)).toEqual({ success: false, error: 'Failed to fetch' })
})
