/*
 * Declares the calls for the cloud service's device token and for a WeChat login by QR code.
 * `beginLogin` returns what is needed to show the code, and the progress arrives separately
 * through `onStatus`.
 */
import type { OperationResult, Subscribe } from '../result'

export interface ServerAuthApi {
  /** Sets the device token for the main process's own requests to the cloud service; null removes it. */
  setToken(token: string | null): Promise<true>
}

export interface WechatLoginConfig {
  enabled: boolean
  configured: boolean
  appId: string
  redirectUri: string
  mode: 'oauth2' | 'subscribe' | 'qrconnect'
  devMode: boolean
  simulated: boolean
}

export interface WechatQr {
  qrUrl: string
  state: string
  expiresIn?: number
  qrImageUrl?: string
}

export interface WechatLoginStatus {
  /**
   * The type ties no other field to a status, so `token` and `account` have to be checked even
   * after "confirmed".
   */
  status: 'waiting' | 'confirmed' | 'expired' | 'error' | 'canceled'
  message?: string
  token?: string
  account?: { id: string; username: string; nickname: string; avatar: string; createdAt: unknown }
}

export interface WechatApi {
  getConfig(): Promise<OperationResult<WechatLoginConfig>>
  beginLogin(): Promise<OperationResult<WechatQr> | { success: false; error: string; code: string }>
  cancel(): Promise<OperationResult>
  onStatus: Subscribe<[WechatLoginStatus]>
}
