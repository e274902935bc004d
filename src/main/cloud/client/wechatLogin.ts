/*
 * Lets a page sign in by QR code and tells it the result. Starting fetches a code from the cloud
 * service, keeps the sign-in in `pending` and returns the code, while a timer keeps asking for its
 * status. This goes on until the service reports a result, the deadline passes, or the sign-in is
 * cancelled or replaced. Ending a sign-in clears `pending`, by which a poll still waiting for its
 * reply notices that it is obsolete.
 */
import type { Handlers, HostApi } from '../../../shared/hostApi/hostApi'
import type { WechatLoginConfig, WechatLoginStatus, WechatQr } from '../../../shared/hostApi/cloud'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { askCloud, type CloudReply } from './cloudClient'

const pollIntervalMs = 2_000
const defaultLifetimeSeconds = 300

/**
 * `state` goes along with each poll and cancel request to name the code, `deadline` is in epoch
 * milliseconds, and `nextPoll` is the latest timer.
 */
interface PendingLogin {
  state: string
  deadline: number
  window: ShellWindow
  nextPoll?: NodeJS.Timeout
}

/**
 * The status of a QR code, as returned by the cloud service. A status that isn't handled below means "still waiting".
 */
interface PollResult {
  status?: string
  message?: string
  token?: string
  user?: { id: string; username: string; nickname?: string; avatar?: string; createdAt?: unknown }
}

/**
 * Handles sign-in by QR code: the page shows the code, the user confirms on the phone, and this class polls the
 * result. Only one sign-in runs at a time.
 */
export class WechatLogin {
  private pending: PendingLogin | undefined

  constructor(private readonly bridge: Bridge) {}

  readonly handlers: Handlers<HostApi['wechat']> = {
    getConfig: async () => {
      const reply = await askCloud('/api/auth/wechat/config', { as: 'nobody' })
      if (reply.kind === 'answer') return { success: true, data: loginConfig(reply.data) }
      return { success: false, error: (reply.kind === 'refused' && reply.error) || '读取微信登录配置失败' }
    },
    beginLogin: () => this.begin(),
    cancel: async () => {
      // With nothing pending, the call still succeeds but sends no event.
      const cancelled = this.cancelPending()
      if (cancelled) this.notifyPage(cancelled.window, { status: 'canceled', message: '已取消登录' })
      return { success: true }
    },
  }

  private async begin() {
    const window = this.bridge.callingWindow()
    // The old sign-in ends even if no new code can be fetched.
    this.cancelPending()
    const reply = await askCloud('/api/auth/wechat/qr', { as: 'program' })
    if (reply.kind !== 'answer') return qrFailure(reply)
    const qr = reply.data as Partial<WechatQr> | null
    if (!window || !qr?.qrUrl || !qr.state)
      return { success: false as const, error: '服务端未返回二维码，请稍后重试', code: 'qr' }
    this.cancelPending() // another call may have started a sign-in in the meantime
    // A missing, non-numeric, zero or negative lifetime becomes 300 seconds. An `expiresIn` of 120
    // puts the deadline 120,000 ms ahead.
    const seconds = Number(qr.expiresIn) > 0 ? Number(qr.expiresIn) : defaultLifetimeSeconds
    const login: PendingLogin = { state: qr.state, deadline: Date.now() + seconds * 1000, window }
    this.pending = login
    this.notifyPage(window, { status: 'waiting' })
    this.pollLater(login)
    return { success: true as const, data: qr as WechatQr }
  }

  /**
   * The next timer is set only after the previous reply, so two polls of one sign-in don't overlap
   * however slow the service is.
   */
  private pollLater(login: PendingLogin): void {
    login.nextPoll = setTimeout(() => void this.poll(login), pollIntervalMs)
    // A waiting poll alone doesn't keep the process running.
    login.nextPoll.unref()
  }

  private async poll(login: PendingLogin): Promise<void> {
    // Cancelling clears the timer, so when a poll begins, `login` is still the pending one and
    // this cancels no other.
    if (login.window.isClosed) return void this.cancelPending()
    const outcome = Date.now() > login.deadline ? expired() : pollOutcome(await requestStatus(login, 'poll'))
    // The sign-in may have been cancelled or replaced during the request. Its result must then
    // neither reach the page nor set another timer.
    if (this.pending !== login) return
    if (!outcome) return this.pollLater(login)
    // Cleared so that a later cancel can't send a second final status.
    this.pending = undefined
    this.notifyPage(login.window, outcome)
  }

  /** Cancels the current sign-in without notifying the page. */
  private cancelPending(): PendingLogin | undefined {
    const login = this.pending
    if (!login) return undefined
    this.pending = undefined
    clearTimeout(login.nextPoll)
    // Nobody waits for the reply, and `askCloud` doesn't reject, so a failure here has no effect.
    void requestStatus(login, 'cancel')
    return login
  }

  private notifyPage(window: ShellWindow, status: WechatLoginStatus): void {
    if (!window.isClosed) this.bridge.send(window, 'wechat', 'onStatus', status)
  }
}

function requestStatus(login: PendingLogin, question: 'poll' | 'cancel'): Promise<CloudReply> {
  return askCloud(`/api/auth/wechat/${question}?state=${encodeURIComponent(login.state)}`, { as: 'program' })
}

/**
 * The data is untyped, so each field is converted: absent flags become false, absent texts empty,
 * and an unknown `mode` becomes `qrconnect`.
 */
function loginConfig(data: unknown): WechatLoginConfig {
  const config = (data ?? {}) as Partial<Record<keyof WechatLoginConfig, unknown>>
  return {
    enabled: Boolean(config.enabled),
    configured: Boolean(config.configured),
    appId: String(config.appId ?? ''),
    redirectUri: String(config.redirectUri ?? ''),
    mode: config.mode === 'oauth2' || config.mode === 'subscribe' ? config.mode : 'qrconnect',
    devMode: Boolean(config.devMode),
    simulated: Boolean(config.simulated),
  }
}

/**
 * The `code` tells a service that refused (`server`) from one that wasn't reached (`network`).
 * `begin` adds `qr` for an answer without a usable code.
 */
function qrFailure(reply: Exclude<CloudReply, { kind: 'answer' }>) {
  if (reply.kind === 'refused')
    return { success: false as const, error: reply.error ?? `服务端返回 ${reply.status}`, code: 'server' }
  const error = reply.timedOut ? '连接登录服务超时，请检查网络' : '无法连接登录服务，请确认服务端已启动'
  return { success: false as const, error, code: 'network' }
}

/** Returns undefined while the user hasn't confirmed yet. */
function pollOutcome(reply: CloudReply): WechatLoginStatus | undefined {
  // A failed poll counts as still waiting, so a short outage doesn't end the sign-in. The deadline
  // bounds the retries.
  if (reply.kind !== 'answer') return undefined
  const { status, message, token, user } = (reply.data ?? {}) as PollResult
  if (status === 'expired') return expired(message)
  if (status === 'error') return { status: 'error', message: message || '微信登录失败，请重试' }
  if (status !== 'confirmed') return undefined
  if (!token || !user) return { status: 'error', message: '服务端未返回登录凭证，请重试' }
  // Picked one by one, so other fields of the service's user object don't reach the page.
  const { id, username, nickname, avatar, createdAt } = user
  const account = { id, username, nickname: nickname || '微信用户', avatar: avatar || '', createdAt }
  return { status: 'confirmed', token, account }
}

function expired(message?: string): WechatLoginStatus {
  return { status: 'expired', message: message || '二维码已过期，请重新获取' }
}
