import { randomInt } from 'node:crypto'
import type { LocalAccounts } from '../../accounts/localAccounts'
import { Refusal, type Route } from '../routes'
import { profileOf, textOf } from './accountRoutes'

const codeLastsMs = 5 * 60_000
const nextCodeAfterSeconds = 60
const mostTries = 5

/** Binds a phone number by a code, for trying out the dialog: no text message is sent. */
export function phoneRoutes(accounts: LocalAccounts): Route[] {
  const phoneCodes = new PhoneCodes()
  return [
    {
      method: 'POST',
      path: '/api/auth/phone/send-code',
      access: 'both',
      answer: async (call) => phoneCodes.issue(call.account.id, textOf((await call.readBody()).phone)),
    },
    {
      method: 'POST',
      path: '/api/auth/phone/bind',
      access: 'both',
      answer: async (call) => {
        const { phone, code } = await call.readBody()
        phoneCodes.redeem(call.account.id, textOf(phone), textOf(code))
        await accounts.update(call.account.id, { phone: textOf(phone) })
        return { user: profileOf(await accounts.byId(call.account.id)) }
      },
    },
  ]
}

/** Codes that would be sent by text message; here the reply carries them. */
class PhoneCodes {
  private readonly codes = new Map<string, { phone: string; code: string; sentAt: number; tries: number }>()

  issue(accountId: string, phone: string) {
    if (!/^1\d{10}$/.test(phone)) throw new Refusal(400, '请输入 11 位手机号')
    const sentAt = this.codes.get(accountId)?.sentAt ?? -Infinity
    const waitSeconds = nextCodeAfterSeconds - Math.floor((Date.now() - sentAt) / 1000)
    if (waitSeconds > 0)
      throw new Refusal(429, `请在 ${waitSeconds} 秒后再获取验证码`, { retryAfterSec: waitSeconds })
    const code = String(randomInt(100_000, 1_000_000))
    this.codes.set(accountId, { phone, code, sentAt: Date.now(), tries: 0 })
    return { retryAfterSec: nextCodeAfterSeconds, devCode: code }
  }

  redeem(accountId: string, phone: string, code: string): void {
    const sent = this.codes.get(accountId)
    if (!sent || sent.phone !== phone || Date.now() - sent.sentAt > codeLastsMs || sent.tries >= mostTries)
      throw new Refusal(400, '验证码已失效，请重新获取')
    sent.tries++
    if (sent.code !== code) throw new Refusal(400, '验证码错误')
    this.codes.delete(accountId)
  }
}
