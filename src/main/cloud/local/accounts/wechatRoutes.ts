/*
 * Plays both sides of a sign-in by QR code: the app that shows the code and the phone that scans
 * it. The app requests a login and polls it by its random `state`, while the page at the code's
 * URL confirms the same login. They meet in the `logins` map, where a login waits until it has an
 * account and is dropped when it expires or is cancelled. The token is issued by the poll, not by
 * the page.
 */
import { randomBytes } from 'node:crypto'
import type { LocalAccount, LocalAccounts } from '../../accounts/localAccounts'
import { HttpError, sendHtml, type Call, type Route } from '../routes'
import type { Tokens } from './tokens'

const lifetimeSeconds = 300

interface Login {
  /**
   * In milliseconds since the epoch.
   */
  deadline: number
  /**
   * Set when the page is confirmed. Until then, polls answer `waiting`.
   */
  account?: LocalAccount
}

/** Simulates sign-in by QR code without WeChat: the page behind the code's URL has a button to confirm. */
export function wechatRoutes(services: {
  accounts: LocalAccounts
  tokens: Tokens
  pageOrigins: readonly string[]
}): Route[] {
  const { accounts, tokens, pageOrigins } = services
  const logins = new Map<string, Login>()
  // Removes all expired logins before the lookup, so no timer is needed and an expired one is
  // never returned. Unknown, cancelled and expired states look the same to callers.
  const find = (state: string | null | undefined) => {
    for (const [key, { deadline }] of logins) if (deadline < Date.now()) logins.delete(key)
    return logins.get(state ?? '')
  }
  const show = (call: Call, body: string) => sendHtml(call.response, scanPage(body), pageOrigins.join(' '))

  const qr = (call: Call) => {
    // The 24 random bytes become 32 characters that can stand in a URL path without escaping.
    const state = randomBytes(24).toString('base64url')
    logins.set(state, { deadline: Date.now() + lifetimeSeconds * 1000 })
    const qrUrl = `http://${call.request.headers.host}/wechat.html/${state}`
    return { qrUrl, state, expiresIn: lifetimeSeconds }
  }
  const poll = ({ query }: Call) => {
    const login = find(query.get('state'))
    if (!login) return { status: 'expired' }
    if (!login.account) return { status: 'waiting' }
    const { id, username, nickname, avatar, createdAt } = login.account
    const user = { id, username, nickname, avatar, createdAt }
    // Confirming doesn't remove the login, so a client that missed this reply can poll again until
    // the deadline.
    return { status: 'confirmed', token: tokens.issue(id), user }
  }
  // `void` discards the boolean from `delete`, so the handler returns nothing, whether or not the
  // login existed.
  const cancel = ({ query }: Call) => void logins.delete(query.get('state') ?? '')

  return [
    {
      method: 'GET',
      path: '/api/auth/wechat/config',
      access: 'open',
      handle: () => ({
        enabled: true,
        configured: true,
        appId: '',
        redirectUri: '',
        mode: 'qrconnect',
        devMode: true,
        simulated: true,
      }),
    },
    ...(['GET', 'POST'] as const).flatMap((method): Route[] => [
      { method, path: '/api/auth/wechat/qr', access: 'key', handle: qr },
      { method, path: '/api/auth/wechat/poll', access: 'key', handle: poll },
      { method, path: '/api/auth/wechat/cancel', access: 'key', handle: cancel },
    ]),
    {
      method: 'GET',
      path: '/wechat.html/:state',
      access: 'open',
      serve: (call) =>
        show(
          call,
          find(call.params.state)
            ? '<p>这里没有真正的微信二维码。</p><form method="post"><button>模拟扫码并登录</button></form>'
            : '<p>二维码已失效</p>',
        ),
    },
    {
      method: 'POST',
      path: '/wechat.html/:state',
      access: 'open',
      serve: async (call) => {
        const login = find(call.params.state)
        if (!login) throw new HttpError(410, '二维码已失效')
        // Assigned only once the account has been found or created, so a poll in the meantime
        // still sees a waiting login.
        login.account = await wechatAccount(accounts)
        show(call, '<p>已确认，正在登录…</p>')
      },
    },
  ]
}

/** Returns this machine's simulated WeChat account, which is created at the first sign-in. */
async function wechatAccount(accounts: LocalAccounts): Promise<LocalAccount | undefined> {
  const isIt = ({ loginMethod }: LocalAccount) => loginMethod === 'wechat'
  // All simulated sign-ins share the first account with this login method. The random name below
  // is used only if there is none yet.
  const existing = (await accounts.all()).find(isIt)
  const username = `wx_${randomBytes(6).toString('hex')}`
  return existing ?? accounts.add({ username, nickname: '微信用户', loginMethod: 'wechat' })
}

/**
 * Inserts the body as markup without escaping it, so callers must pass fixed HTML and no input
 * from a request.
 */
function scanPage(body: string): string {
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>模拟微信登录</title><style>
body { display: grid; place-content: center; gap: 16px; height: 100vh; margin: 0; text-align: center;
  font: 14px/1.6 system-ui, sans-serif; color: #333; background: #fff }
button { padding: 10px 20px; border: 0; border-radius: 6px; font: inherit; color: #fff; background: #07c160;
  cursor: pointer }
</style>${body}</html>`
}
