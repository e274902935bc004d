import { useState } from 'react'
import { messageOf } from '../../../shared/result'
import { deleteAccount } from '../../services/session/authSession'
import { currentUserKey } from '../../services/session/currentUserKey'
import { removeSettingsOf } from '../../storage/settingsDb'
import { automationScheduler } from '../../stores/automations/automationScheduler'
import { clearAllConversations } from '../../stores/conversations/conversationStore'
import { removeDraftAttachmentsOf } from '../../stores/conversations/draftAttachments'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { askIfSure } from '../controls/overlays/ask'
import { FormRow } from '../controls/Fields'
import { Notice } from '../controls/Notice'
import { showToast } from '../controls/overlays/Toast'

/** Buttons for signing out and for deleting the account. */
export function LeaveAccount({ onLogout }: { onLogout: () => Promise<void> }) {
  const [notice, setNotice] = useState('')

  const signOut = async () => {
    const message = '确定要退出当前账号吗？正在进行的任务会停止，之后需要重新登录。'
    if (await askIfSure('退出登录', '退出登录', message)) await onLogout()
  }
  const closeAccount = async () => {
    setNotice('')
    const message =
      '此操作无法撤销：账号和它的全部对话、记忆、自动化都将被永久删除，文件夹里的文件会留下。确定要继续吗？'
    if (!(await askIfSure('注销账号', '确认注销', message))) return
    const userKey = currentUserKey()
    try {
      await deleteAccount()
    } catch (error) {
      return setNotice(`没有注销：${messageOf(error)}`)
    }
    const removals = await Promise.allSettled([
      clearAllConversations(),
      removeDraftAttachmentsOf(userKey),
      automationScheduler.removeAll(),
      hostApi.memory.forgetUser(userKey),
      hostApi.workspace.clearRecent(),
      hostApi.file.clearRecent(),
      hostApi.billing.forgetUser(userKey),
    ])
    if (removals.some(({ status }) => status === 'rejected'))
      showToast('账号已注销，但它的一部分数据没有删掉')
    await onLogout() // must come first, because the page would write some settings again
    removeSettingsOf(userKey)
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
