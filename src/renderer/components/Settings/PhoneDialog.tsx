/*
 * Runs a form with two requests: one has a code sent to the typed number, the other binds the
 * number with that code. Both go through the single run of useAction, so they share one busy state
 * and one notice, and a number that fails the local check reaches neither. A separate countdown
 * locks the code button after a code was sent, or after a refusal that names a waiting time. Typed
 * text is reduced to digits before it is kept in state.
 */
import { useEffect, useState } from 'react'
import { bindPhone, sendPhoneCode, SessionRequestError } from '../../services/session/authSession'
import { Button } from '../controls/buttons/Button'
import { Dialog } from '../controls/overlays/Dialog'
import { FormRow, TextField } from '../controls/Fields'
import { onEnter } from '../controls/isComposing'
import { Notice } from '../controls/Notice'
import { useAction } from '../controls/buttons/useAction'

/**
 * Used when a successful request names no waiting time, or one that isn't above zero.
 */
const USUAL_WAIT_SECONDS = 60

interface PhoneDialogProps {
  boundPhone: string | undefined
  onClose: () => void
  onBound: () => void
}

/** Adds a phone number to the account after it was confirmed with a code. */
export function PhoneDialog({ boundPhone, onClose, onBound }: PhoneDialogProps) {
  // Only the first render reads boundPhone. If the prop changes later, the title follows but the
  // text in the field does not.
  const [phone, setPhone] = useState(boundPhone ?? '')
  const [code, setCode] = useState('')
  const [secondsLeft, setSecondsLeft] = useCountdown()
  const { isBusy, notice, run, say } = useAction()

  const isPhoneValid = () => {
    // Needs 11 digits: a 1, then 3 to 9, then nine more. A number that starts with 12 fails even
    // at full length.
    const isValid = /^1[3-9]\d{9}$/.test(phone)
    if (!isValid) say({ text: '请输入有效的手机号（11 位）', isError: true })
    return isValid
  }
  const requestCode = async () => {
    try {
      const { retryAfterSec = 0, devCode } = await sendPhoneCode(phone)
      // With retryAfterSec 90 the button is locked for 90 seconds, with 0 or no value for 60.
      setSecondsLeft(retryAfterSec > 0 ? retryAfterSec : USUAL_WAIT_SECONDS)
      return devCode ? `验证码已发送（内测模式：${devCode}）` : '验证码已发送，请查看短信'
    } catch (error) {
      // A refusal may carry a waiting time too, so the button is locked for that long. The error
      // is thrown again so that run still sees a failed action.
      const wait = error instanceof SessionRequestError ? error.retryAfterSec : undefined
      if (wait && wait > 0) setSecondsLeft(wait)
      throw error
    }
  }
  const bind = async () => {
    await bindPhone(phone, code)
    // Reached only when bindPhone succeeded, since a rejection leaves the function before this
    // line.
    onBound()
    return ''
  }
  const confirm = () => {
    if (!isPhoneValid()) return
    // This is the lower bound only. The field cuts the text at 6 digits, so codes of 4, 5 or 6
    // digits are sent.
    if (code.length < 4) return say({ text: '请输入收到的验证码', isError: true })
    void run(bind, '绑定失败，请重试')
  }

  return (
    <Dialog
      title={boundPhone ? '更换手机号' : '绑定手机号'}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button kind="primary" disabled={isBusy} onClick={confirm}>
            {isBusy ? '处理中…' : '确认绑定'}
          </Button>
        </>
      }
    >
      <FormRow isStacked label="手机号">
        <span className="phone-country">+86</span>
        <TextField
          inputMode="numeric"
          placeholder="请输入手机号"
          value={phone}
          onChange={(text) => setPhone(digits(text, 11))}
        />
      </FormRow>
      <FormRow isStacked label="验证码" hint="验证码用于确认手机号归属，绑定后可用于账号找回。">
        <TextField
          inputMode="numeric"
          autoComplete="one-time-code"
          placeholder="6 位验证码"
          value={code}
          onChange={(text) => setCode(digits(text, 6))}
          onKeyDown={onEnter(confirm)}
        />
        <Button
          disabled={isBusy || secondsLeft > 0}
          onClick={() => isPhoneValid() && void run(requestCode, '发送失败，请稍后重试')}
        >
          {secondsLeft > 0 ? `${secondsLeft}s 后重发` : '获取验证码'}
        </Button>
      </FormRow>
      <Notice {...notice} />
    </Dialog>
  )
}

/**
 * Other characters go before the cut, so pasted separators don't use up the length: "12-34 567"
 * with length 6 gives "123456", while cutting first would leave only "1234".
 */
const digits = (text: string, length: number) => text.replace(/\D/g, '').slice(0, length)

/**
 * Counts down to zero once a second after the caller sets a number of seconds.
 */
function useCountdown() {
  const [secondsLeft, setSecondsLeft] = useState(0)
  // The effect depends on this boolean and not on the number, so one interval lasts for the whole
  // countdown. It is cleared when zero is reached or the dialog goes away.
  const isRunning = secondsLeft > 0
  useEffect(() => {
    if (!isRunning) return
    // The updater form is needed because this closure lives through many renders and would
    // otherwise keep subtracting from the first value.
    const timer = setInterval(() => setSecondsLeft((seconds) => Math.max(0, seconds - 1)), 1000)
    return () => clearInterval(timer)
  }, [isRunning])
  return [secondsLeft, setSecondsLeft] as const
}
