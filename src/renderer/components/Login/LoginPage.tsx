/*
 * Shows the sign-in page with its two tabs, one for accounts and one for WeChat. The page owns the
 * current tab and a single error text that both ways write to, and passes the signed-in user on to
 * its parent. The WeChat sign-in is created here rather than in its panel, so effects can start it
 * when its tab opens and end it when the tab or the page is left.
 */
import { useEffect, useState } from 'react'
import logo from '../../assets/agent-icon-flow.svg'
import { isServicePrivate } from '../../services/serverApi'
import type { UserProfile } from '../../services/session/authSession'
import { Tabs } from '../controls/layout/Tabs'
import { StorageProblem } from '../controls/StorageProblem'
import { AccountForm } from './AccountForm'
import { WechatPanel } from './WechatPanel'
import { createWechatSignIn } from './createWechatSignIn'
import './login.css'

/**
 * `as const` keeps the ids literal, so that `TabId` is derived from this list.
 */
const TABS = [
  { id: 'account', label: '账号登录' },
  { id: 'wechat', label: '微信登录' },
] as const
type TabId = (typeof TABS)[number]['id']

/** The page that is shown while nobody is signed in. */
export function LoginPage({ onLoginSuccess }: { onLoginSuccess: (user: UserProfile) => void }) {
  const [tab, setTab] = useState<TabId>('account')
  const [error, setError] = useState('')
  // The initializer runs once per mounted page, so the store and its attempt counter survive
  // rendering.
  const [wechat] = useState(() => createWechatSignIn({ showError: setError, onLoginSuccess }))

  const change = (tab: TabId) => {
    setTab(tab)
    // An error from one tab would make no sense in the other.
    setError('')
  }

  useEffect(() => {
    // A private service offers no WeChat sign-in, so its tab just shows a notice and requests no
    // code.
    if (tab === 'wechat' && !isServicePrivate) wechat.start()
    else wechat.leave()
  }, [tab, wechat])
  // The effect above has no cleanup, so this one ends the sign-in when the page is removed.
  useEffect(() => wechat.leave, [wechat])

  return (
    <main className="login-page">
      <div className="login-sky" aria-hidden>
        <i />
        <i />
        <i />
      </div>
      <section className="login-card" data-tab={tab}>
        <header className="login-header">
          <img src={logo} alt="Quorvel" width={52} height={52} />
          <h1>Quorvel</h1>
          <p>AI 智能体管理平台</p>
        </header>
        <Tabs label="登录方式" choices={TABS} current={tab} onChange={change} />
        <AccountForm
          isHidden={tab !== 'account'}
          error={error}
          showError={setError}
          onLoginSuccess={onLoginSuccess}
        />
        {tab === 'wechat' &&
          (isServicePrivate ? (
            <p className="login-unavailable">本机服务没有微信登录，请用账号登录。</p>
          ) : (
            <WechatPanel signIn={wechat} />
          ))}
        <StorageProblem />
        <p className="login-error" id="login-error" role="alert">
          {error}
        </p>
      </section>
      <footer className="login-footer">自托管 · 数据安全 · 开源透明</footer>
    </main>
  )
}
