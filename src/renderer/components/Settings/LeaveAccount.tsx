import Button from 'antd/es/button'
import Modal from 'antd/es/modal'
import { useState } from 'react'
import { Icon } from '../../theme/Icon'
import { Notice, SettingCard, SettingRow } from '../controls/SettingRow'

interface Confirmation {
  title: string
  message: string
  confirmLabel: string
  onConfirm: () => void
}

/** Signing out, and the end of the account. */
export function LeaveAccount({ onLogout }: { onLogout: () => void }) {
  const [asked, setAsked] = useState<Confirmation>()
  const [notice, setNotice] = useState('')

  const signOut: Confirmation = {
    title: '退出登录',
    message: '确定要退出当前账号吗？退出后需要重新登录。',
    confirmLabel: '退出登录',
    onConfirm: onLogout,
  }
  const closeAccount: Confirmation = {
    title: '注销账号',
    message: '此操作无法撤销：所有数据，包括对话记录和充值记录，都将被永久删除。确定要继续吗？',
    confirmLabel: '确认注销',
    onConfirm: () => setNotice('没有删除任何数据：目前还不能注销账号。'),
  }
  return (
    <SettingCard title="危险操作">
      <SettingRow label="退出当前账号">
        <Button color="danger" variant="filled" onClick={() => setAsked(signOut)}>
          退出登录
        </Button>
      </SettingRow>
      <SettingRow label="永久删除所有数据">
        <Button
          danger
          onClick={() => {
            setNotice('')
            setAsked(closeAccount)
          }}
        >
          注销账号
        </Button>
      </SettingRow>
      <Notice text={notice} isError />
      <ConfirmDanger asked={asked} onClose={() => setAsked(undefined)} />
    </SettingCard>
  )
}

function ConfirmDanger({ asked, onClose }: { asked: Confirmation | undefined; onClose: () => void }) {
  return (
    <Modal
      open={asked !== undefined}
      centered
      width={400}
      title={
        <span className="settings-warning">
          <Icon name="AlertTriangle" size={18} />
          {asked?.title}
        </span>
      }
      okText={asked?.confirmLabel}
      okButtonProps={{ danger: true }}
      cancelText="取消"
      onCancel={onClose}
      onOk={() => {
        onClose()
        asked?.onConfirm()
      }}
    >
      {asked?.message}
    </Modal>
  )
}
