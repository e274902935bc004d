/*
 * Asks the user about the removal held in `useWithdrawal` and carries it out; emptying that store
 * closes the dialog. One button removes just the messages through `applyRevert`. The other first
 * undoes file changes with `restoreFiles`, and goes on to `applyRevert` only if no problem is
 * reported. After a problem the dialog stays open with the messages untouched, so the user can try
 * again or leave the files as they are.
 */
import { useState } from 'react'
import type { UndoneFile } from '../../../../stores/conversations/withdrawnParts'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { Dialog } from '../../../controls/overlays/Dialog'
import { showToast } from '../../../controls/overlays/Toast'
import { ChangeChoice } from '../files/ChangeChoice'
import { problemOf } from '../files/undoChanges'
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
    notice: '将删除此条消息及其后的所有对话内容，之后可以恢复。',
    act: '撤回',
    only: '仅撤回消息',
  },
  edit: {
    title: '修改消息',
    notice: '将删除此条消息之后的所有对话内容，之后可以恢复。',
    act: '保存',
    only: '仅保存消息',
  },
  regenerate: {
    title: '重新生成',
    notice: '原来的回答会收起来，之后可以恢复。',
    act: '重新生成',
    only: '仅重新生成',
  },
}

/** Asks for confirmation before messages are removed, and which of the files changed since then should be restored. */
export function WithdrawalDialog() {
  const withdrawal = useWithdrawal(({ withdrawal }) => withdrawal)
  return withdrawal && <Question withdrawal={withdrawal} />
}

function Question({ withdrawal }: { withdrawal: Withdrawal }) {
  const [isBusy, setBusy] = useState(false)
  // Gathers what earlier tries in this dialog have undone, so that either button hands it to
  // `applyRevert` with the removal.
  const [undone, setUndone] = useState<UndoneFile[]>([])
  const tasks = useTaskStore(({ tasks }) => tasks)
  // Worked out from the current tasks on each render, so files whose changes have been undone drop
  // out of the list after a partly failed try.
  const files = changedFiles(withdrawal, tasks)
  // Files with a doubt start out excluded: with `a.ts` undoubted and `b.ts` doubted, the set is
  // `b.ts`. The initializer runs once, so later renders keep the user's choice.
  const [left, setLeft] = useState<ReadonlySet<string>>(
    () => new Set(files.flatMap(({ path, doubt }) => (doubt ? path : []))),
  )
  const { title, notice, act, only } = TEXTS[withdrawal.reason]
  // Needs `true` to replace the state; merging an empty object would leave the request in place
  // and the dialog open.
  const close = () => useWithdrawal.setState({}, true)

  const undo = async () => {
    setBusy(true)
    const outcome = await restoreFiles(withdrawal, left)
    setBusy(false)
    if (useWithdrawal.getState().withdrawal !== withdrawal) return // the user has cancelled meanwhile
    const allUndone = [...undone, ...outcome.undone]
    setUndone(allUndone)
    const problem = problemOf(outcome)
    if (problem) return showToast(problem)
    // Must come after the files are restored, because `restoreFiles` finds the changes through the
    // messages that are removed here. It takes `allUndone`, since `undone` still has the value of
    // the render that created this function.
    await applyRevert(withdrawal, allUndone)
    if (outcome.kept) showToast(`文件已恢复，撤下的内容存在 ${outcome.kept}`)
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
            onClick={() => applyRevert(withdrawal, undone)}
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
      {hasFiles && <ChangedFiles files={files} left={left} onChange={setLeft} />}
    </Dialog>
  )
}

interface ChangedFilesProps {
  files: ChangedFile[]
  /**
   * Paths of the files that keep their changes, written with forward slashes as in `ChangedFile`.
   */
  left: ReadonlySet<string>
  onChange(left: ReadonlySet<string>): void
}

/**
 * The note of a file is its doubt, or else its number of changes. Two files with 3 and 1 changes
 * are announced as 2 files and 4 changes.
 */
function ChangedFiles({ files, left, onChange }: ChangedFilesProps) {
  return (
    <>
      <p>
        检测到此次及之后产生了对 <b>{files.length}</b> 个文件的代码修改（共{' '}
        <b>{files.reduce((sum, { changes }) => sum + changes.length, 0)}</b>{' '}
        处变更），是否一并撤销这些代码修改？被替换或删除的内容会另存一份。
      </p>
      <ChangeChoice
        changes={files.map(({ path, changes, canUndo, doubt = `${changes.length} 次` }) => ({
          ...{ path, canUndo, note: doubt },
        }))}
        left={left}
        onChange={onChange}
      />
    </>
  )
}
