/*
 * Offers two routes that must be called in order: the first issues a code for a phone number, the
 * second redeems it and stores the number in the account. Both share one `PhoneCodes` object,
 * which keeps its codes in memory for as long as the routes exist.
 */
import { randomInt } from 'node:crypto'
import type { LocalAccounts } from '../../accounts/localAccounts'
import { HttpError, type Route } from '../routes'
import { profileOf, textOf } from './accountRoutes'

const codeLifetimeMs = 5 * 60_000
const resendDelaySeconds = 60
const maxTries = 5

/** Simulates binding a phone number, to test the dialog. No text message is sent. */
export function phoneRoutes(accounts: LocalAccounts): Route[] {
  const phoneCodes = new PhoneCodes()
  return [
    {
      method: 'POST',
      path: '/api/auth/phone/send-code',
      access: 'both',
      handle: async (call) => phoneCodes.issue(call.account.id, textOf((await call.readBody()).phone)),
    },
    {
      method: 'POST',
      path: '/api/auth/phone/bind',
      access: 'both',
      handle: async (call) => {
        const { phone, code } = await call.readBody()
        // Throws if the code isn't accepted, so the number below is stored only after a successful
        // check.
        phoneCodes.redeem(call.account.id, textOf(phone), textOf(code))
        await accounts.update(call.account.id, { phone: textOf(phone) })
        return { user: profileOf(await accounts.byId(call.account.id)) }
      },
    },
  ]
}

/**
 * Creates and checks the codes that a real service would send by text message. Here they are part of the response.
 */
class PhoneCodes {
  /**
   * Keyed by account id. A new code replaces the account's previous one and resets its tries.
   */
  private readonly codes = new Map<string, { phone: string; code: string; sentAt: number; tries: number }>()

  issue(accountId: string, phone: string) {
    if (!/^1\d{10}$/.test(phone)) throw new HttpError(400, '请输入 11 位手机号')
    // Without an earlier code the elapsed time is infinite, so the wait is negative and the
    // request passes.
    const sentAt = this.codes.get(accountId)?.sentAt ?? -Infinity
    // Rounding the elapsed time down rounds the wait up: after 12.7 seconds it is 60 - 12 = 48.
    const waitSeconds = resendDelaySeconds - Math.floor((Date.now() - sentAt) / 1000)
    if (waitSeconds > 0)
      throw new HttpError(429, `请在 ${waitSeconds} 秒后再获取验证码`, { retryAfterSec: waitSeconds })
    // The upper bound is exclusive, so the codes run from 100000 to 999999 and have six digits.
    const code = String(randomInt(100_000, 1_000_000))
    this.codes.set(accountId, { phone, code, sentAt: Date.now(), tries: 0 })
    return { retryAfterSec: resendDelaySeconds, devCode: code }
  }

  redeem(accountId: string, phone: string, code: string): void {
    const sent = this.codes.get(accountId)
    // The number must be the one the code was issued for. After five wrong codes even the right
    // one is refused.
    if (!sent || sent.phone !== phone || Date.now() - sent.sentAt > codeLifetimeMs || sent.tries >= maxTries)
      throw new HttpError(400, '验证码已失效，请重新获取')
    sent.tries++
    if (sent.code !== code) throw new HttpError(400, '验证码错误')
    this.codes.delete(accountId)
  }
}
