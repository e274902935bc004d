import { useState } from 'react'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { Button } from '../../../controls/buttons/Button'
import { Dialog } from '../../../controls/overlays/Dialog'
import { UndoResult } from '../files/UndoResult'
import { ChangeChoice } from '../files/ChangeChoice'
import { changeKind, uncertaintyOf } from '../files/changeKind'
import { useUndo } from '../files/useUndo'

interface UndoAllProps {
  taskId: string
  changes: readonly TaskFileChange[]
}

/** Undoes the changes of a command together, after the user has reviewed the list. */
export function UndoAll({ taskId, changes }: UndoAllProps) {
  const [isAsking, setAsking] = useState(false)
  const attempt = useUndo(taskId, changes)
  const open = changes.filter(({ resolved }) => !resolved)
  const canUndo = open.some(({ backupId }) => backupId)
  return (
    <>
      {!canUndo && (
        <span className="change-undone">
          {open.length === 0
            ? '已撤销'
            : open.length < changes.length
              ? `${open.length} 个无法撤销`
              : '无法撤销'}
        </span>
      )}
      <UndoResult {...attempt} />
      {canUndo && (
        <Button kind="quiet" title="恢复这条命令运行之前的内容" onClick={() => setAsking(true)}>
          {open.length < changes.length ? `撤销其余 ${open.length} 个` : '全部撤销'}
        </Button>
      )}
      {isAsking && <UndoDialog changes={open} onClose={() => setAsking(false)} onUndo={attempt.undo} />}
    </>
  )
}

interface UndoDialogProps {
  changes: readonly TaskFileChange[]
  onClose(): void
  onUndo(chosen: readonly TaskFileChange[], isAgreed: boolean): Promise<void>
}

function UndoDialog({ changes, onClose, onUndo }: UndoDialogProps) {
  const [left, setLeft] = useState<ReadonlySet<string>>(
    () => new Set(changes.flatMap((change) => (uncertaintyOf(change) ? change.filePath : []))),
  )
  const [isBusy, setBusy] = useState(false)
  const chosen = changes.filter(({ filePath, backupId }) => backupId && !left.has(filePath))
  const undo = async () => {
    setBusy(true)
    await onUndo(chosen, true)
    onClose()
  }
  return (
    <Dialog
      title="撤销这条命令的改动"
      className="withdrawal"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button kind="primary" disabled={isBusy || chosen.length === 0} onClick={undo}>
            撤销 {chosen.length} 个
          </Button>
        </>
      }
    >
      <p>将恢复到命令运行之前。被替换或删除的内容会另存一份。</p>
      <ChangeChoice
        changes={changes.map((change) => ({
          path: change.filePath,
          note: [changeKind(change), uncertaintyOf(change)].filter(Boolean).join('，'),
          canUndo: change.backupId !== '',
        }))}
        left={left}
        onChange={setLeft}
      />
    </Dialog>
  )
}
