import { refuseCredentials } from '../../accounts/accountSession'
import type { LocalAccount, LocalAccounts } from '../../accounts/localAccounts'
import { accountInvitedBy, signUpGrant } from '../credits'
import type { Notices } from '../notices'
import { Refusal, type Call, type Route } from '../routes'
import type { Tokens } from './tokens'

interface Services {
  accounts: LocalAccounts
  tokens: Tokens
  notices: Notices
  /** Whether it plays a company that grants credits. */
  isSimulation: boolean
  /** Deletes what the service keeps of an account beside its profile. */
  removeRecordsOf(accountId: string): Promise<unknown>
}

/** The page makes one for each installation by itself. */
const isOfDevice = ({ username }: LocalAccount) => /^local_\w{8}$/.test(username)

/** Registration, sign-in and profile: of the people who sign in, and of the installation itself. */
export function accountRoutes(services: Services): Route[] {
  const { accounts, tokens, notices, isSimulation, removeRecordsOf } = services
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
        if (isSimulation) await welcome(account, inviter, notices)
        return signedIn(account)
      },
    },
    {
      method: 'GET',
      path: '/api/auth/accounts',
      access: 'key',
      answer: async () => ({
        usernames: (await accounts.all()).filter((each) => !isOfDevice(each)).map(({ username }) => username),
      }),
    },
    {
      // Whoever sits at this machine may read its files anyway: a forgotten password shuts nobody out.
      method: 'PUT',
      path: '/api/auth/password',
      access: 'key',
      answer: async (call) => {
        const { username, password } = await readCredentials(call)
        const account = (await accounts.all()).find((each) => each.username === username)
        if (!account) throw new Refusal(404, '这台电脑上没有这个账号')
        if (password.length < 6) throw new Refusal(400, '密码至少需要 6 个字符')
        await accounts.setPassword(account.id, password)
        return signedIn(account)
      },
    },
    {
      method: 'GET',
      path: '/api/auth/me',
      access: 'both',
      // With a new token, so that a sign-in that is used never ends.
      answer: ({ account }) => ({ ...profileOf(account), token: tokens.issue(account.id) }),
    },
    {
      method: 'DELETE',
      path: '/api/auth/me',
      access: 'both',
      answer: async ({ account }) => {
        await removeRecordsOf(account.id)
        await accounts.remove(account.id)
      },
    },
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

export function profileOf(account: LocalAccount | undefined) {
  if (!account) return undefined
  const { id, username, nickname, avatar, loginMethod, phone, createdAt } = account
  return { id, username, nickname, avatar, loginMethod, phone, createdAt, isAdmin: false }
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}
