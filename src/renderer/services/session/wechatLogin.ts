import type { WechatLoginConfig, WechatLoginStatus } from '../../../shared/hostApi/cloud'
import type { Unsubscribe } from '../../../shared/result'
import { storeSession, type UserProfile } from './userSession'

export interface WechatLoginEvent {
  status: WechatLoginStatus['status']
  message?: string
  /** Set for "confirmed". The session has been stored by then. */
  user?: UserProfile
}

export type WechatLoginStart =
  | {
      mode: 'qr'
      /** The URL of a page that shows the QR code. */
      qrUrl?: string
      /** The URL of the QR code's image. */
      qrImageUrl?: string
      loginMode?: WechatLoginConfig['mode']
      simulated: boolean
    }
  | { mode: 'unavailable'; reason: string }

type Report = (event: WechatLoginEvent) => void

let unsubscribe: Unsubscribe | null = null

/**
 * Starts signing in with WeChat. Failures are sent to `onEvent`
 * and returned as "unavailable" instead of rejecting.
 */
export async function startWechatLogin({ onEvent }: { onEvent: Report }): Promise<WechatLoginStart> {
  dropListener()
  await cancelWechatLogin()
  const wechat = window.hostApi?.wechat
  if (!wechat) return unavailable(onEvent, 'no-bridge', '当前环境不支持微信登录')

  const drop = wechat.onStatus((status) => onEvent(readStatus(status)))
  unsubscribe = drop
  const [config, start] = await Promise.all([
    wechat.getConfig().then(
      (result) => (result.success ? result.data : null),
      () => null,
    ),
    wechat.beginLogin().catch((error: unknown) => ({
      success: false as const,
      error: error instanceof Error ? error.message : '',
    })),
  ])
  if (start.success && (start.data.qrUrl || start.data.qrImageUrl)) {
    const { qrUrl, qrImageUrl } = start.data
    return { mode: 'qr', qrUrl, qrImageUrl, loginMode: config?.mode, simulated: config?.simulated ?? false }
  }

  drop()
  if (!config) return unavailable(onEvent, 'unreachable', '无法连接登录服务，请检查网络或联系管理员')
  if (!config.configured) {
    return config.enabled
      ? unavailable(onEvent, 'unconfigured', '微信登录尚未配置，请联系管理员')
      : unavailable(onEvent, 'disabled', '微信登录已关闭，请联系管理员')
  }
  const refusal: { error?: string; code?: string } = start.success ? {} : start
  return unavailable(onEvent, refusal.code ?? 'error', refusal.error || '获取二维码失败，请稍后重试')
}

export async function cancelWechatLogin(): Promise<void> {
  await window.hostApi?.wechat.cancel().catch(() => {}) // fails if no sign-in is pending
}

export function stopWechatLogin(): void {
  dropListener()
  void cancelWechatLogin()
}

function dropListener(): void {
  unsubscribe?.()
  unsubscribe = null
}

function unavailable(report: Report, reason: string, message: string): WechatLoginStart {
  report({ status: 'error', message })
  return { mode: 'unavailable', reason }
}

function readStatus({ status, message, token, account }: WechatLoginStatus): WechatLoginEvent {
  if (status !== 'confirmed' || !account || !token) return { status: status ?? 'error', message }
  const user: UserProfile = {
    id: String(account.id),
    nickname: account.nickname || '微信用户',
    avatar: account.avatar || '',
    loginMethod: 'wechat',
    username: account.username,
  }
  storeSession(token, user)
  return { status, user }
}
