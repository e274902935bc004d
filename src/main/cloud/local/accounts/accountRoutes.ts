import { randomInt } from 'node:crypto'
import { refuseCredentials } from '../../accounts/accountSession'
import type { LocalAccount, LocalAccounts } from '../../accounts/localAccounts'
import { accountInvitedBy, signUpGrant } from '../credits'
import type { Notices } from '../notices'
import { Refusal, type Call, type Route } from '../routes'
import type { Tokens } from './tokens'

const codeLastsMs = 5 * 60_000
const nextCodeAfterSeconds = 60
const mostTries = 5

interface Services {
  accounts: LocalAccounts
  tokens: Tokens
  notices: Notices
}

/** Registration, sign-in and profile: of the people who sign in, and of the installation itself. */
export function accountRoutes({ accounts, tokens, notices }: Services): Route[] {
  const phoneCodes = new PhoneCodes()
  const signedIn = (account: LocalAccount) => ({
    token: tokens.issue(account.id),
    user: { id: account.id, username: account.username },
  })
  const changed = async (id: string, fields: Parameters<LocalAccounts['update']>[1]) => {
    await accounts.update(id, fields)
    return { user: profileOf(await accounts.byId(id)) }
  }

  return [
    {
      method: 'POST',
      path: '/api/auth/login',
      access: 'key',
      answer: async (call) => {
        const { username, password } = await readCredentials(call)
        const account = await accounts.signIn(username, password)
        if (!account) throw new Refusal(401, '用户名或密码错误')
        return signedIn(account)
      },
    },
    {
      method: 'POST',
      path: '/api/auth/register',
      access: 'key',
      answer: async (call) => {
        const { username, password, inviteCode } = await readCredentials(call)
        const refusal = refuseCredentials({ username, password })
        if (refusal) throw new Refusal(400, refusal.error)
        const inviter = accountInvitedBy(inviteCode, await accounts.all())
        const account = await accounts.register(username, password, { invitedBy: inviter?.id })
        if (!account) throw new Refusal(409, '用户名已存在')
        await welcome(account, inviter, notices)
        return signedIn(account)
      },
    },
    { method: 'GET', path: '/api/auth/me', access: 'both', answer: ({ account }) => profileOf(account) },
    {
      method: 'PUT',
      path: '/api/auth/profile',
      access: 'both',
      answer: async (call) => {
        const nickname = textOf((await call.readBody()).nickname)
        if (!nickname || nickname.length > 32) throw new Refusal(400, '昵称需要 1 到 32 个字符')
        return changed(call.account.id, { nickname })
      },
    },
    {
      method: 'POST',
      path: '/api/auth/profile/sync-wechat',
      access: 'both',
      answer: ({ account }) => {
        if (account.loginMethod !== 'wechat')
          throw new Refusal(400, '当前账号不是用微信登录的，没有可同步的资料')
        return { user: profileOf(account) }
      },
    },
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
        return changed(call.account.id, { phone: textOf(phone) })
      },
    },
  ]
}

async function readCredentials(call: Call) {
  const { username, password, inviteCode } = await call.readBody()
  if (typeof password !== 'string' || !textOf(username)) throw new Refusal(400, '请输入用户名和密码')
  return { username: textOf(username), password, inviteCode: textOf(inviteCode) }
}

async function welcome(account: LocalAccount, inviter: LocalAccount | undefined, notices: Notices) {
  await notices.add(account.id, {
    type: 'credits_grant',
    title: `已赠送 ${signUpGrant} 积分`,
    content: '这是本机服务的账户。在本机使用不消耗积分，回答由你连接的模型给出。',
  })
  if (!inviter) return
  await notices.add(inviter.id, {
    type: 'invite_reward',
    title: '邀请奖励已到账',
    content: `${account.nickname} 使用你的邀请码完成了注册。`,
  })
}

function profileOf(account: LocalAccount | undefined) {
  if (!account) return undefined
  const { id, username, nickname, avatar, loginMethod, phone, createdAt } = account
  return { id, username, nickname, avatar, loginMethod, phone, createdAt, isAdmin: false }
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

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}
