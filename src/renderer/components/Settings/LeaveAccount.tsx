/*
 * Signs the user out, or deletes the account together with its data; both ask for confirmation
 * first. A deletion follows a fixed order: the account, then its data in parallel, then the
 * sign-out and finally the settings. If the account can't be deleted, nothing else happens; if
 * some data can't be removed, the rest of the sequence still runs.
 */
import { useState } from 'react'
import { messageOf } from '../../../shared/result'
import { removeConnections } from '../../services/models/aiConfig'
import { isServicePrivate } from '../../services/serverApi'
import { deleteAccount, listUsernames } from '../../services/session/authSession'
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
    // Has to be known before the deletion, because it decides what the question says and whether
    // the model connections, which all accounts share, are removed too. If the accounts can't be
    // listed, the answer is false and the connections stay.
    const isLast = await isLastAccount()
    if (!(await askIfSure('注销账号', '确认注销', `此操作无法撤销：${whatGoes(isLast)}确定要继续吗？`)))
      return
    // Read while the user is still signed in, because the key is needed after the sign-out as
    // well.
    const userKey = currentUserKey()
    try {
      await deleteAccount()
    } catch (error) {
      // None of the local data has been touched at this point, so the account stays usable.
      return setNotice(`没有注销：${messageOf(error)}`)
    }
    // `Promise.all` would throw at the first failure and skip the sign-out; this waits for all
    // removals and keeps their results. If other accounts remain, the last entry is just `false`,
    // which counts as fulfilled.
    const removals = await Promise.allSettled([
      clearAllConversations(),
      removeDraftAttachmentsOf(userKey),
      automationScheduler.removeAll(),
      hostApi.memory.forgetUser(userKey),
      hostApi.workspace.clearRecent(),
      hostApi.file.clearRecent(),
      hostApi.billing.forgetUser(userKey),
      isLast && removeConnections(),
    ])
    // The account no longer exists here, so a failure is only reported and the sign-out follows
    // anyway.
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

/** Only the cloud service inside the program knows the accounts of this computer. */
const isLastAccount = async () =>
  isServicePrivate &&
  (await listUsernames().then(
    (names) => names.length <= 1,
    () => false,
  ))

/**
 * Returns full sentences with their final stop, because the closing question is appended directly
 * to them.
 */
function whatGoes(isLast: boolean): string {
  if (!isServicePrivate)
    return '账号和它的全部对话、自动化都将被永久删除。文件夹里的文件、这台电脑上的记忆和模型连接会留下。'
  const all = '账号和它的全部对话、记忆、自动化都将被永久删除'
  return isLast
    ? `${all}，模型连接和它的密钥也会删除。文件夹里的文件会留下。`
    : `${all}。文件夹里的文件会留下；模型连接由这台电脑上的所有账号共用，也会留下。`
}
