import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { loginWithPassword, registerWithPassword, type UserProfile } from '../../services/session/authSession'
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

/** Signs in with a name and a password, or makes a new account and signs in with it. */
export function AccountForm({ isHidden, error, showError, onLoginSuccess }: AccountFormProps) {
  const [name, setName] = useState('')
  const [password, setPassword] = useState('')
  const [isNew, setNew] = useState(false)
  const [hasAgreed, setAgreed] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])

  const submit = async () => {
    if (isBusy) return
    const missing = whatIsMissing({ name, password, hasAgreed })
    if (missing) return showError(missing)
    setBusy(true)
    showError('')
    try {
      const user = await (isNew ? registerWithPassword : loginWithPassword)(name, password)
      if (isMounted.current) onLoginSuccess(user)
    } catch (failure) {
      const text = failure instanceof Error ? failure.message : ''
      if (isMounted.current) showError(text || (isNew ? '注册失败' : '登录失败'))
    }
    if (isMounted.current) setBusy(false)
  }
  /** Also while the button is disabled, to say what is missing. Enter that ends an input method's word is no submit. */
  const submitOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event)) return
    event.preventDefault()
    void submit()
  }

  return (
    <form
      className="login-form"
      hidden={isHidden}
      onSubmit={(event) => {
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
            setPassword(text)
            showError('')
          }}
        />
      </FormRow>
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
      <Button
        type="submit"
        kind="primary"
        className="login-submit"
        disabled={isBusy || !hasAgreed || !name.trim() || !password}
      >
        {submitLabel(isNew, isBusy)}
      </Button>
      <p className="login-mode">
        {isNew ? '已有账号？' : '还没有账号？'}
        <Button
          kind="quiet"
          className="login-link"
          onClick={() => {
            setNew(!isNew)
            showError('')
          }}
        >
          {isNew ? '直接登录' : '立即注册'}
        </Button>
      </p>
    </form>
  )
}

function whatIsMissing(given: { name: string; password: string; hasAgreed: boolean }): string {
  if (!given.hasAgreed) return '请先同意服务协议和隐私政策'
  if (!given.name.trim()) return '请输入用户名'
  return given.password.length < 6 ? '密码至少需要 6 个字符' : ''
}

function submitLabel(isNew: boolean, isBusy: boolean): string {
  if (isBusy) return isNew ? '注册中...' : '登录中...'
  return isNew ? '注册并登录' : '登录'
}
