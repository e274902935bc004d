import Button from 'antd/es/button'
import Input from 'antd/es/input'
import { useEffect, useState } from 'react'
import {
  maskPhone,
  refreshCurrentUser,
  syncWechatProfile,
  updateNickname,
  type UserProfile,
} from '../../services/authSession'
import { useCurrentUser } from '../../services/useCurrentUser'
import { LeaveAccount } from './LeaveAccount'
import { PhoneDialog } from './PhoneDialog'
import { Notice, SettingCard, SettingRow } from '../controls/SettingRow'
import { useAction } from '../controls/useAction'

interface AccountTabProps {
  isShown: boolean
  onLogout: () => void
}

export function AccountTab({ isShown, onLogout }: AccountTabProps) {
  const user = useCurrentUser()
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
  const [draft, setDraft] = useState<string>()
  const [isPhoneOpen, setPhoneOpen] = useState(false)
  const { isBusy, notice, run, say } = useAction()
  const nickname = draft ?? user.nickname

  const saveNickname = async () => {
    await updateNickname(nickname.trim())
    setDraft(undefined)
    return '✅ 昵称已更新'
  }
  const syncProfile = async () => {
    await syncWechatProfile()
    return '✅ 已同步微信昵称与头像'
  }

  return (
    <SettingCard title="个人资料">
      <SettingRow label="昵称" htmlFor="setting-nickname">
        <Input
          id="setting-nickname"
          maxLength={24}
          placeholder="请输入昵称"
          value={nickname}
          onChange={(event) => setDraft(event.target.value)}
        />
        <Button
          disabled={isBusy || !nickname.trim() || nickname.trim() === user.nickname}
          onClick={() => void run(saveNickname, '保存失败，请重试')}
        >
          保存
        </Button>
      </SettingRow>
      <SettingRow label="用户名" htmlFor="setting-username">
        <Input id="setting-username" readOnly variant="filled" placeholder="—" value={user.username} />
      </SettingRow>
      <SettingRow label="手机号">
        <span className="setting-value">{maskPhone(user.phone) || '未绑定'}</span>
        <Button onClick={() => setPhoneOpen(true)}>{user.phone ? '更换手机号' : '绑定手机号'}</Button>
      </SettingRow>
      {user.loginMethod === 'wechat' && (
        <SettingRow label="微信资料" hint="昵称显示为「微信用户」时可点此重试">
          <Button disabled={isBusy} onClick={() => void run(syncProfile, '同步失败，请重试')}>
            同步微信昵称与头像
          </Button>
        </SettingRow>
      )}
      <Notice {...notice} />
      {isPhoneOpen && (
        <PhoneDialog
          boundPhone={user.phone}
          onClose={() => setPhoneOpen(false)}
          onBound={() => {
            setPhoneOpen(false)
            say({ text: '✅ 手机号绑定成功' })
          }}
        />
      )}
    </SettingCard>
  )
}
