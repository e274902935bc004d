/*
 * Runs the sign-in with WeChat as a small state machine in a store, which the panel draws. `start`
 * requests a QR code, `showCode` puts it into the store, and `follow` turns the service's events
 * into phases until a user is passed to the page. A shared attempt number ties replies and events
 * to their start: once it changes, whatever belongs to an older attempt is ignored or canceled.
 */
import { createStore } from 'zustand/vanilla'
import { cancelWechatLogin, startWechatLogin, type UserProfile } from '../../services/session/authSession'
import type { WechatLoginEvent, WechatLoginStart } from '../../services/session/wechatLogin'

type Phase = 'starting' | 'waiting' | 'scanned' | 'expired' | 'canceled' | 'error' | 'unavailable'

interface WechatSignIn {
  phase: Phase
  tip: string
  /** The QR code is either a page to embed or an image. */
  pageUrl?: string
  imageUrl?: string
  /** Whether the service only simulates the scan, for tests. */
  isSimulated: boolean
}

/**
 * Replacing the whole state with this one also removes the addresses of an earlier code.
 */
const STARTING: WechatSignIn = { phase: 'starting', tip: '正在获取二维码…', isSimulated: false }
const CANCELED = { phase: 'canceled', tip: '已取消登录，可点击「重新获取」继续' } as const

const wechatLoginHint = (loginMode?: string) =>
  loginMode === 'subscribe'
    ? '请用微信扫码并关注公众号，关注后会自动登录'
    : '请使用微信扫一扫，在手机上确认登录'

/** Creates the state and actions for signing in with WeChat. */
export function createWechatSignIn(page: {
  showError(text: string): void
  onLoginSuccess(user: UserProfile): void
}) {
  const store = createStore<WechatSignIn>(() => STARTING)
  let attempt = 0
  let loginMode: string | undefined
  // The end of the queue of starts, so that two requests don't overlap.
  let lastStart = Promise.resolve()

  const start = () => {
    const attemptId = ++attempt
    page.showError('')
    store.setState(STARTING, true)
    // If attempt 1 is waiting for its reply when 2 and 3 are started, 1 cancels its code, 2
    // returns without a request, and 3 fetches.
    lastStart = lastStart.then(() => fetchCode(() => attemptId === attempt))
  }

  const fetchCode = async (isCurrent: () => boolean) => {
    if (!isCurrent()) return
    const result = await startWechatLogin({ onEvent: (event) => isCurrent() && follow(event) })
    // The user left or started again meanwhile, so the code must not stay open. Waiting here keeps
    // this cancellation from hitting the next attempt.
    if (isCurrent()) showCode(result)
    else await cancelWechatLogin()
  }

  const showCode = (result: WechatLoginStart) => {
    if (result.mode === 'unavailable')
      return store.setState({ ...STARTING, phase: 'unavailable', tip: '' }, true)
    // Kept for `follow`, because a later `waiting` event needs the same hint.
    loginMode = result.loginMode
    if (result.qrUrl && !isForeignPage(result.qrUrl)) return fail('二维码地址无效，请联系管理员', '')
    const { qrImageUrl: imageUrl, qrUrl, simulated: isSimulated } = result
    const tip = isSimulated
      ? '开发调试模式：点击二维码区域内的「模拟扫码并登录」'
      : wechatLoginHint(loginMode)
    // An image takes precedence, so at most one of the two addresses is set.
    store.setState(
      { phase: 'waiting', tip, imageUrl, pageUrl: imageUrl ? undefined : qrUrl, isSimulated },
      true,
    )
  }

  // Merges into the state, unlike `showCode`, so the code stays in place beneath the overlay.
  const follow = ({ status, message, user }: WechatLoginEvent) => {
    if (status === 'waiting') return store.setState({ phase: 'waiting', tip: wechatLoginHint(loginMode) })
    if (status === 'expired')
      return store.setState({ phase: 'expired', tip: message || '二维码已过期，请重新获取' })
    if (status === 'canceled') return store.setState(CANCELED)
    if (status !== 'confirmed') return fail(message || '微信登录失败，请重试', '')
    attempt++ // ignores later events, which could sign in again
    store.setState({ phase: 'scanned', tip: '登录成功，正在进入…' })
    if (user) page.onLoginSuccess(user)
  }

  // Callers that give no tip keep the current one; an empty string removes it.
  const fail = (message: string, tip = store.getState().tip) => {
    page.showError(message)
    store.setState({ phase: 'error', tip })
  }

  return {
    store,
    start,
    fail,
    async cancel() {
      const attemptId = attempt
      await cancelWechatLogin()
      // If a new start came while waiting, its state must not be overwritten.
      if (attemptId === attempt) store.setState({ ...STARTING, ...CANCELED }, true)
    },
    leave() {
      // Outdates a request that is still running, so its code is canceled on arrival, and its
      // events are ignored.
      attempt++
      void cancelWechatLogin()
      store.setState(STARTING, true)
    },
  }
}

/** Returns whether a page has another origin. A page of the program's own origin could escape the sandbox. */
function isForeignPage(url: string): boolean {
  // Relative addresses and other schemes fail the first test, and `canParse` keeps `new URL` from
  // throwing.
  return /^https?:/.test(url) && URL.canParse(url) && new URL(url).origin !== location.origin
}
