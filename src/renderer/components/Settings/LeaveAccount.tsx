import { useState } from 'react'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { askIfSure } from '../controls/overlays/ask'
import { FormRow } from '../controls/Fields'
import { Notice } from '../controls/Notice'

/** Signing out, and the end of the account. */
export function LeaveAccount({ onLogout }: { onLogout: () => void }) {
  const [notice, setNotice] = useState('')

  const signOut = async () => {
    const message = '确定要退出当前账号吗？正在进行的任务会停止，之后需要重新登录。'
    if (await askIfSure('退出登录', '退出登录', message)) onLogout()
  }
  const closeAccount = async () => {
    setNotice('')
    const message = '此操作无法撤销：所有数据，包括对话记录和充值记录，都将被永久删除。确定要继续吗？'
    if (await askIfSure('注销账号', '确认注销', message)) setNotice('没有删除任何数据：目前还不能注销账号。')
  }
  return (
    <Card title="危险操作">
      <FormRow label="退出当前账号">
        <Button kind="primary" isDanger className="settings-leave" onClick={signOut}>
          退出登录
        </Button>
      </FormRow>
      <FormRow label="永久删除所有数据">
        <Button isDanger onClick={closeAccount}>
          注销账号
        </Button>
      </FormRow>
      <Notice text={notice} isError />
    </Card>
  )
}
