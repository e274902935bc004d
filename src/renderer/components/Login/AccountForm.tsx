/*
 * Shows one form for three ways to get into an account, and passes the signed-in user to the page.
 * The chosen way selects the service call and its texts from a table, while name, password and
 * agreement are shared state. Both the button and the Enter key end in `submit`, which checks the
 * input, calls the service and reports failures through `showError`. The error text itself belongs
 * to the parent, which also draws it.
 */
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { isServicePrivate } from '../../services/serverApi'
import {
  listUsernames,
  loginWithPassword,
  registerWithPassword,
  setNewPassword,
  type UserProfile,
} from '../../services/session/authSession'
import { Button } from '../controls/buttons/Button'
import { FormRow, PasswordField, TextField } from '../controls/Fields'
import { isComposing } from '../controls/isComposing'
import './accountForm.css'

interface AccountFormProps {
  isHidden: boolean
  error: string
  showError: (text: string) => void
  onLoginSuccess: (user: UserProfile) => void
}

type Way = 'signIn' | 'register' | 'newPassword'

/**
 * The three submit functions take a name and password and resolve with the user, so `submit` needs
 * no case for each way.
 */
const ways = {
  signIn: { submit: loginWithPassword, label: '登录', busy: '登录中...', failure: '登录失败' },
  register: { submit: registerWithPassword, label: '注册并登录', busy: '注册中...', failure: '注册失败' },
  newPassword: {
    submit: setNewPassword,
    label: '设置新密码并登录',
    busy: '正在设置...',
    failure: '没能设置新密码',
  },
}

/** Signs in with a name and password, creates an account, or sets a new password. */
export function AccountForm({ isHidden, error, showError, onLoginSuccess }: AccountFormProps) {
  const [name, setName] = useState('')
  const [password, setPassword] = useState('')
  const usernames = useUsernames()
  const [chosenWay, setWay] = useState<Way>()
  // Until the user chooses, an empty list of accounts opens registration. While the list is
  // undefined, because it is loading, failed or not offered, the form shows signing in.
  const way = chosenWay ?? (usernames?.length === 0 ? 'register' : 'signIn')
  const isNew = way !== 'signIn'
  const [hasAgreed, setAgreed] = useState(isServicePrivate) // a private service has no agreement
  const [isBusy, setBusy] = useState(false)
  // The parent may remove the form as soon as the user is signed in, so this is checked after
  // waiting for the service.
  const isMounted = useRef(false)
  useEffect(() => {
    // Set in the effect as well, because React's strict mode runs the cleanup and then the effect
    // again, which would otherwise leave it false.
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])

  const submit = async () => {
    // Enter reaches this function without the button, so disabling the button alone would not
    // prevent a second request.
    if (isBusy) return
    const missing = missingInput({ name, password, hasAgreed })
    if (missing) return showError(missing)
    setBusy(true)
    // Removes the message of the previous attempt while the new one runs.
    showError('')
    try {
      const user = await ways[way].submit(name, password)
      if (isMounted.current) onLoginSuccess(user)
    } catch (failure) {
      // A thrown value that isn't an Error, or one with an empty message, falls back to the text
      // for the current way.
      const text = failure instanceof Error ? failure.message : ''
      if (isMounted.current) showError(text || ways[way].failure)
    }
    // Runs after success too, in case the parent keeps the form mounted.
    if (isMounted.current) setBusy(false)
  }
  /** Also works while the button is disabled, to show what is missing. Ignores Enter in an input method. */
  const submitOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event)) return
    // Keeps the browser from also submitting the form, which would call `submit` a second time.
    event.preventDefault()
    void submit()
  }

  const change = (way: Way) => {
    // The name is kept, so it needn't be typed again after switching.
    setWay(way)
    if (way === 'newPassword') setPassword('') // clears the wrong password
    showError('')
  }

  return (
    <form
      className="login-form"
      hidden={isHidden}
      onSubmit={(event) => {
        // Without this the browser would load the page anew.
        event.preventDefault()
        void submit()
      }}
    >
      <FormRow isStacked label="用户名">
        <TextField
          autoFocus
          autoComplete="username"
          spellCheck={false}
          placeholder="请输入用户名"
          suggestions={way === 'newPassword' ? usernames : []}
          value={name}
          aria-invalid={error.includes('用户名')}
          aria-describedby="login-error"
          onKeyDown={submitOnEnter}
          onChange={(text) => {
            setName(text)
            showError('')
          }}
        />
      </FormRow>
      <FormRow isStacked label="密码">
        <PasswordField
          autoComplete={isNew ? 'new-password' : 'current-password'}
          placeholder={isNew ? '请设置密码（至少 6 位）' : '请输入密码'}
          value={password}
          aria-invalid={error.includes('密码')}
          aria-describedby="login-error"
          onKeyDown={submitOnEnter}
          onChange={(text) => {
            // Editing either field removes the message, and with it the `aria-invalid` mark that
            // is derived from its text.
            setPassword(text)
            showError('')
          }}
        />
      </FormRow>
      {!isServicePrivate && (
        <label className="login-agreement">
          <input
            type="checkbox"
            checked={hasAgreed}
            onChange={(event) => {
              setAgreed(event.target.checked)
              showError('')
            }}
          />
          <span>
            已阅读并同意<b>《服务协议》</b>和<b>《隐私政策》</b>
          </span>
        </label>
      )}
      <Button
        type="submit"
        kind="primary"
        className="login-submit"
        disabled={isBusy || !hasAgreed || !name.trim() || !password}
      >
        {isBusy ? ways[way].busy : ways[way].label}
      </Button>
      <p className="login-mode">
        {way === 'signIn' ? '还没有账号？' : '已有账号？'}
        <WayButton onClick={() => change(way === 'signIn' ? 'register' : 'signIn')}>
          {way === 'signIn' ? '立即注册' : '直接登录'}
        </WayButton>
        {isServicePrivate && way === 'signIn' && (
          <WayButton onClick={() => change('newPassword')}>忘记密码？</WayButton>
        )}
      </p>
    </form>
  )
}

/**
 * Returns the first problem as a message, or an empty string if the input is complete. The order
 * decides which message is seen when several things are missing.
 */
function missingInput(input: { name: string; password: string; hasAgreed: boolean }): string {
  if (!input.hasAgreed) return '请先同意服务协议和隐私政策'
  // A name of spaces counts as empty, as it does for the button.
  if (!input.name.trim()) return '请输入用户名'
  // The button accepts any password that isn't empty, so five characters get as far as this
  // message. The limit applies to all three ways.
  return input.password.length < 6 ? '密码至少需要 6 个字符' : ''
}

/**
 * Uses Button's `onClick` and shows the text given as its child.
 */
const WayButton = (button: { onClick(): void; children: string }) => (
  <Button kind="quiet" className="login-link" {...button} />
)

/** Returns the existing accounts. Only the service inside the program lists them. */
function useUsernames(): string[] | undefined {
  // Undefined means that the accounts are unknown, which differs from an empty list: only the
  // latter leads to registration.
  const [usernames, setUsernames] = useState<string[]>()
  useEffect(() => {
    if (isServicePrivate) listUsernames().then(setUsernames, () => {}) // signing in will show the error
  }, [])
  return usernames
}
