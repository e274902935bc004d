/*
 * Tests the WeChat sign-in against a simulated page whose host API replies as each test sets it.
 * `open` starts a sign-in, `page.reportWechat` then plays the events of the service, and the tests
 * look at the store and the two callbacks. Starting is asynchronous, so the tests wait for a state
 * or call before they report events.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createTestPage } from '../../services/testPage'

const account = { id: 'w1', username: 'wx_1' }
const config = { enabled: true, configured: true, mode: 'qrconnect', simulated: false }
let page: ReturnType<typeof createTestPage>

beforeEach(() => {
  // Makes the import in `open` load the modules again, so no module state passes from one test to
  // the next.
  vi.resetModules()
  // The origin that QR addresses are compared with.
  vi.stubGlobal('location', { origin: 'http://quorvel.localhost' })
  page = createTestPage()
  page.hostApi.wechat.getConfig.mockResolvedValue({ success: true, data: config })
  page.hostApi.wechat.beginLogin.mockResolvedValue({ success: true, data: { qrUrl: 'https://qr.test/a' } })
})
afterEach(() => vi.unstubAllGlobals())

/**
 * Imports only when called, after the stubs of `beforeEach` are in place.
 */
async function open() {
  const { createWechatSignIn } = await import('./createWechatSignIn')
  const callbacks = { showError: vi.fn(), onLoginSuccess: vi.fn() }
  const signIn = createWechatSignIn(callbacks)
  signIn.start()
  return { ...callbacks, signIn, phase: () => signIn.store.getState().phase }
}

it('signs in only once, even if further events arrive', async () => {
  const { signIn, phase, onLoginSuccess } = await open()
  // The address appears once the queued start has got its reply.
  await vi.waitFor(() => expect(signIn.store.getState().pageUrl).toBe('https://qr.test/a'))
  page.reportWechat({ status: 'confirmed', token: 't', account })
  // The first event has already made the attempt outdated, so this one and the next change
  // nothing.
  page.reportWechat({ status: 'confirmed', token: 't', account })
  page.reportWechat({ status: 'expired' })
  expect(phase()).toBe('scanned')
  expect(onLoginSuccess).toHaveBeenCalledOnce()
})

it('cancels a QR code that arrives after the user has left', async () => {
  let resolveLogin: (reply: unknown) => void = () => {}
  // Keeps the reply open, so that the test can leave before it arrives.
  page.hostApi.wechat.beginLogin.mockReturnValueOnce(new Promise((resolve) => (resolveLogin = resolve)))
  const { signIn, phase, onLoginSuccess } = await open()
  // Leaving earlier would skip the request altogether, and no late code would arrive.
  await vi.waitFor(() => expect(page.hostApi.wechat.beginLogin).toHaveBeenCalled())
  signIn.leave()
  // Forgets the calls so far, so that the expectation below needs a cancellation made after the
  // late reply.
  page.hostApi.wechat.cancel.mockClear()
  resolveLogin({ success: true, data: { qrUrl: 'https://qr.test/late' } })

  await vi.waitFor(() => expect(page.hostApi.wechat.cancel).toHaveBeenCalled())
  page.reportWechat({ status: 'confirmed', token: 't', account })
  // Leaving restored this state, and neither the late code nor the event replaced it.
  expect(phase()).toBe('starting')
  expect(onLoginSuccess).not.toHaveBeenCalled()
})

// The columns are status, message, expected phase, tip and error. An expired code is explained by
// its tip, the other endings by an error with an empty tip.
it.each([
  ['expired', undefined, 'expired', '二维码已过期，请重新获取', undefined],
  ['error', '账号已停用', 'error', '', '账号已停用'],
  ['error', undefined, 'error', '', '微信登录失败，请重试'],
])('shows why a QR code has ended: %s', async (status, message, expectedPhase, tip, error) => {
  const { signIn, showError } = await open()
  await vi.waitFor(() => expect(signIn.store.getState().pageUrl).toBeDefined())
  page.reportWechat({ status, message })
  expect(signIn.store.getState()).toMatchObject({ phase: expectedPhase, tip })
  if (error) expect(showError).toHaveBeenLastCalledWith(error)
})

it('doesn’t embed a page of its own origin', async () => {
  // Has the origin stubbed above, so it is refused before it reaches the store.
  const data = { qrUrl: 'http://quorvel.localhost/index.html' }
  page.hostApi.wechat.beginLogin.mockResolvedValue({ success: true, data })
  const { signIn, phase } = await open()
  await vi.waitFor(() => expect(phase()).toBe('error'))
  expect(signIn.store.getState().pageUrl).toBeUndefined()
})
