import { useState } from 'react'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { Dialog } from '../../../controls/overlays/Dialog'
import { showToast } from '../../../controls/overlays/Toast'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import {
  applyRevert,
  changedFiles,
  restoreFiles,
  useWithdrawal,
  type ChangedFile,
  type Withdrawal,
} from './actions/withdrawMessages'

const TEXTS: Record<Withdrawal['reason'], { title: string; notice: string; act: string; only: string }> = {
  withdraw: {
    title: '撤回消息',
    notice: '将删除此条消息及其后的所有对话内容。',
    act: '撤回',
    only: '仅撤回消息',
  },
  edit: {
    title: '修改消息',
    notice: '将删除此条消息之后的所有对话内容。',
    act: '保存',
    only: '仅保存消息',
  },
  regenerate: { title: '重新生成', notice: '将删除这条回答。', act: '重新生成', only: '仅重新生成' },
}

/** Asks before messages go, and what is to become of the files that were changed after them. */
export function WithdrawalDialog() {
  const withdrawal = useWithdrawal(({ withdrawal }) => withdrawal)
  return withdrawal && <Question withdrawal={withdrawal} />
}

function Question({ withdrawal }: { withdrawal: Withdrawal }) {
  const [isBusy, setBusy] = useState(false)
  const tasks = useTaskStore(({ tasks }) => tasks)
  const files = changedFiles(withdrawal, tasks)
  const { title, notice, act, only } = TEXTS[withdrawal.reason]
  const close = () => useWithdrawal.setState({}, true)

  const undo = async () => {
    setBusy(true)
    const left = await restoreFiles(files)
    setBusy(false)
    if (useWithdrawal.getState().withdrawal !== withdrawal) return // called off meanwhile
    if (left.length === 0) return applyRevert(withdrawal)
    showToast(`没能恢复：${left.map(fileNameOf).join('、')}`)
  }
  const hasFiles = files.length > 0
  return (
    <Dialog
      title={title}
      className="withdrawal"
      onClose={close}
      footer={
        <>
          <Button onClick={close}>取消</Button>
          <Button
            kind={hasFiles ? 'plain' : 'primary'}
            disabled={isBusy}
            onClick={() => applyRevert(withdrawal)}
          >
            {hasFiles ? only : act}
          </Button>
          {hasFiles && (
            <Button kind="primary" disabled={isBusy} onClick={undo}>
              撤销修改并{act}
            </Button>
          )}
        </>
      }
    >
      <p>{notice}</p>
      {hasFiles && <ChangedFiles files={files} />}
    </Dialog>
  )
}

function ChangedFiles({ files }: { files: ChangedFile[] }) {
  const counts = files.map(({ byTask }) => byTask.reduce((sum, { change }) => sum + change.changes.length, 0))
  return (
    <>
      <p>
        检测到此次及之后产生了对 <b>{files.length}</b> 个文件的代码修改（共{' '}
        <b>{counts.reduce((sum, count) => sum + count)}</b> 处变更），是否一并撤销这些代码修改？
      </p>
      <ul>
        {files.map(({ path }, at) => (
          <li key={path} title={path}>
            <span>{fileNameOf(path)}</span>
            {counts[at]} 次
          </li>
        ))}
      </ul>
    </>
  )
}
