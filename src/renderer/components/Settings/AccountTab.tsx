/*
 * Lets the signed-in user change the nickname, bind a phone number, fetch the WeChat profile again
 * and leave the account. The displayed data comes from `useCurrentUser`, and changes go through
 * the functions of the session. `useAction` runs the changes and supplies the one notice below the
 * form.
 */
import { useEffect, useState } from 'react'
import { isServicePrivate } from '../../services/serverApi'
import {
  maskPhone,
  refreshCurrentUser,
  syncWechatProfile,
  updateNickname,
  type UserProfile,
} from '../../services/session/authSession'
import { useCurrentUser } from '../../services/session/useCurrentUser'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { FormRow, TextField } from '../controls/Fields'
import { Notice } from '../controls/Notice'
import { useAction } from '../controls/buttons/useAction'
import { LeaveAccount } from './LeaveAccount'
import { PhoneDialog } from './PhoneDialog'

interface AccountTabProps {
  isShown: boolean
  onLogout: () => Promise<void>
}

export function AccountTab({ isShown, onLogout }: AccountTabProps) {
  const user = useCurrentUser()
  // Depends on `isShown`, so the profile is fetched each time the tab becomes visible and not just
  // when it is mounted.
  useEffect(() => {
    if (isShown) void refreshCurrentUser()
  }, [isShown])

  if (!user) return <p>当前没有登录账号。</p>
  return (
    <>
      <Profile user={user} />
      <LeaveAccount onLogout={onLogout} />
    </>
  )
}

function Profile({ user }: { user: UserProfile }) {
  // Undefined until the user types, so the field follows `user.nickname` until then. An empty text
  // is a real draft, which `??` keeps; with `||` the old name would come back as soon as the field
  // was emptied.
  const [draft, setDraft] = useState<string>()
  const [isPhoneOpen, setPhoneOpen] = useState(false)
  // Saving and syncing share this state, so neither can start while the other is running.
  const { isBusy, notice, run, say } = useAction()
  const nickname = draft ?? user.nickname

  // If the update fails, the draft is not reset, so the typed name is still there for another try.
  const saveNickname = async () => {
    await updateNickname(nickname.trim())
    setDraft(undefined)
    return '✅ 昵称已更新'
  }
  const syncProfile = async () => {
    await syncWechatProfile()
    return '✅ 已同步微信昵称与头像'
  }

  // The nickname is compared without outer blanks: " Lin " can't be saved if the name is already
  // "Lin", and blanks alone can't be saved at all.
  return (
    <Card title="个人资料">
      <FormRow label="昵称">
        <TextField maxLength={24} placeholder="请输入昵称" value={nickname} onChange={setDraft} />
        <Button
          disabled={isBusy || !nickname.trim() || nickname.trim() === user.nickname}
          onClick={() => void run(saveNickname, '保存失败，请重试')}
        >
          保存
        </Button>
      </FormRow>
      <FormRow label="用户名">
        <TextField readOnly placeholder="—" value={user.username} />
      </FormRow>
      <FormRow label="手机号" hint={isServicePrivate && '本机服务不能发送短信，所以不能绑定手机号'}>
        <span className="settings-value">{maskPhone(user.phone) || '未绑定'}</span>
        {!isServicePrivate && (
          <Button onClick={() => setPhoneOpen(true)}>{user.phone ? '更换手机号' : '绑定手机号'}</Button>
        )}
      </FormRow>
      {user.loginMethod === 'wechat' && (
        <FormRow label="微信资料" hint="昵称显示为「微信用户」时可点此重试">
          <Button disabled={isBusy} onClick={() => void run(syncProfile, '同步失败，请重试')}>
            同步微信昵称与头像
          </Button>
        </FormRow>
      )}
      <Notice {...notice} />
      {isPhoneOpen && (
        <PhoneDialog
          boundPhone={user.phone}
          onClose={() => setPhoneOpen(false)}
          onBound={() => {
            // The message appears in the card's notice, so the dialog is closed along with it.
            setPhoneOpen(false)
            say({ text: '✅ 手机号绑定成功' })
          }}
        />
      )}
    </Card>
  )
}
