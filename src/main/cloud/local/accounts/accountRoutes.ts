/*
 * Defines the HTTP routes for accounts on top of the account store and the token issuer that the
 * caller passes in. Login, registration and password reset read their input through
 * `readCredentials` and end in the same reply, a new token with a short user record. Routes that
 * show or change a profile reply with the fields that `profileOf` selects. Refusals are thrown as
 * `HttpError`, before the store is changed.
 */
import { validateCredentials } from '../../accounts/accountSession'
import { isDeviceAccount, type LocalAccount, type LocalAccounts } from '../../accounts/localAccounts'
import { accountInvitedBy, signUpGrant } from '../credits'
import type { Notices } from '../notices'
import { HttpError, type Call, type Route } from '../routes'
import type { Tokens } from './tokens'

interface Services {
  accounts: LocalAccounts
  tokens: Tokens
  notices: Notices
  /** Whether the service simulates a company that grants credits. */
  isSimulation: boolean
  /** Deletes all data of an account except its profile. */
  removeRecordsOf(accountId: string): Promise<unknown>
}

/** Routes for registration, sign-in and profiles, both for users and for the installation's own account. */
export function accountRoutes(services: Services): Route[] {
  const { accounts, tokens, notices, isSimulation, removeRecordsOf } = services
  const signedIn = (account: LocalAccount) => ({
    token: tokens.issue(account.id),
    user: { id: account.id, username: account.username },
  })
  // Reads the account again after the update, so the reply shows what is stored and not what was
  // requested.
  const changed = async (id: string, fields: Parameters<LocalAccounts['update']>[1]) => {
    await accounts.update(id, fields)
    return { user: profileOf(await accounts.byId(id)) }
  }

  return [
    {
      method: 'POST',
      path: '/api/auth/login',
      access: 'key',
      handle: async (call) => {
        const { username, password } = await readCredentials(call)
        const account = await accounts.signIn(username, password)
        if (!account) throw new HttpError(401, '用户名或密码错误')
        return signedIn(account)
      },
    },
    {
      method: 'POST',
      path: '/api/auth/register',
      access: 'key',
      handle: async (call) => {
        const { username, password, inviteCode } = await readCredentials(call)
        // These rules apply to new accounts only. Login skips them, so a change to the rules
        // doesn't lock out existing accounts.
        const refusal = validateCredentials({ username, password })
        if (refusal) throw new HttpError(400, refusal.error)
        // Looked up before the registration, so the new account can't be found as its own inviter.
        // Without a match, `inviter` is undefined and the account is registered without one.
        const inviter = accountInvitedBy(inviteCode, await accounts.all())
        const account = await accounts.register(username, password, { invitedBy: inviter?.id })
        // The store returns no account if it refuses the name, which becomes a 409 here. The
        // notices below therefore need an account that exists.
        if (!account) throw new HttpError(409, '用户名已存在')
        if (isSimulation) await addWelcomeNotices(account, inviter, notices)
        return signedIn(account)
      },
    },
    {
      method: 'GET',
      path: '/api/auth/accounts',
      access: 'key',
      handle: async () => ({
        usernames: (await accounts.all())
          .filter((each) => !isDeviceAccount(each))
          .map(({ username }) => username),
      }),
    },
    {
      // No old password is required, because anyone at this machine could read the files anyway. So a forgotten
      // password can be reset.
      method: 'PUT',
      path: '/api/auth/password',
      access: 'key',
      handle: async (call) => {
        const { username, password } = await readCredentials(call)
        const account = (await accounts.all()).find((each) => each.username === username)
        if (!account) throw new HttpError(404, '这台电脑上没有这个账号')
        // Checked here because this route doesn't call `validateCredentials`. Five characters are
        // refused, six are accepted.
        if (password.length < 6) throw new HttpError(400, '密码至少需要 6 个字符')
        await accounts.setPassword(account.id, password)
        return signedIn(account)
      },
    },
    {
      method: 'GET',
      path: '/api/auth/me',
      access: 'both',
      // Returns a new token each time, so that a sign-in never expires while it is used.
      handle: ({ account }) => ({ ...profileOf(account), token: tokens.issue(account.id) }),
    },
    {
      method: 'DELETE',
      path: '/api/auth/me',
      access: 'both',
      handle: async ({ account }) => {
        // The records go first. If deleting them fails, the account is still there and the request
        // can be repeated.
        await removeRecordsOf(account.id)
        await accounts.remove(account.id)
      },
    },
    {
      method: 'PUT',
      path: '/api/auth/profile',
      access: 'both',
      handle: async (call) => {
        const nickname = textOf((await call.readBody()).nickname)
        // The length is measured after trimming, so a nickname of spaces counts as empty. It is
        // counted in UTF-16 units, so many emoji take two of the 32.
        if (!nickname || nickname.length > 32) throw new HttpError(400, '昵称需要 1 到 32 个字符')
        return changed(call.account.id, { nickname })
      },
    },
    {
      method: 'POST',
      path: '/api/auth/profile/sync-wechat',
      access: 'both',
      handle: ({ account }) => {
        // There is nothing to fetch in either case: an account created through WeChat gets its
        // stored profile back unchanged.
        if (account.loginMethod !== 'wechat')
          throw new HttpError(400, '当前账号不是用微信登录的，没有可同步的资料')
        return { user: profileOf(account) }
      },
    },
  ]
}

/**
 * Trims the username and the invitation code but not the password, where spaces count. An empty
 * password passes, since only its type is checked, and is left to the callers. A missing
 * invitation code becomes an empty string.
 */
async function readCredentials(call: Call) {
  const { username, password, inviteCode } = await call.readBody()
  if (typeof password !== 'string' || !textOf(username)) throw new HttpError(400, '请输入用户名和密码')
  return { username: textOf(username), password, inviteCode: textOf(inviteCode) }
}

/**
 * Tells the new account about its credits and, if there is an inviter, tells that one about the
 * registration. The notices only contain text; no credits are booked here.
 */
async function addWelcomeNotices(account: LocalAccount, inviter: LocalAccount | undefined, notices: Notices) {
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

/**
 * Names each field to return, so that anything else stored with an account stays out of replies
 * until it is added here. An undefined account is passed through, because a lookup by id may find
 * none.
 */
export function profileOf(account: LocalAccount | undefined) {
  if (!account) return undefined
  const { id, username, nickname, avatar, loginMethod, phone, createdAt } = account
  return { id, username, nickname, avatar, loginMethod, phone, createdAt, isAdmin: false }
}

/**
 * Turns untyped input into a trimmed string. Anything that isn't a string, such as a missing field
 * or a number, becomes '', so callers need just one check for emptiness.
 */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}
