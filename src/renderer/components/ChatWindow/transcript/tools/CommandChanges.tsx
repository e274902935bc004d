import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { Icon } from '../../../../theme/Icon'
import { changedName, changeKind } from '../files/changeKind'
import { DiffView, LineCounts } from '../../../Diff/DiffView'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { LongList } from '../../../controls/LongList'
import { UndoAll } from './UndoAll'
import { UndoButton } from './UndoButton'
import { Fold } from '../parts/Fold'

const FILES_AT_ONCE = 50

interface CommandChangesProps {
  rowKey: string
  taskId: string
  changes: readonly TaskFileChange[]
}

/** The files that a command has changed: a line below the command, which expands to a list. */
export function CommandChanges({ rowKey, taskId, changes }: CommandChangesProps) {
  return (
    <Fold
      rowKey={rowKey}
      className="tool command-changes"
      label={
        <>
          <Icon name="FileCode" size={14} />
          <span className="tool-verb">{verbOf(changes)}</span>
          <span className="tool-object">{summaryOf(changes)}</span>
        </>
      }
      aside={changes.length > 1 && <UndoAll taskId={taskId} changes={changes} />}
    >
      {() => (
        <LongList items={changes} atOnce={FILES_AT_ONCE} unit="个文件">
          {(change) => (
            <Fold
              key={change.filePath}
              rowKey={`${rowKey}:${change.filePath}`}
              className="tool"
              label={
                <>
                  {verbOf(changes) === MIXED && <span className="tool-verb">{changeKind(change)}</span>}
                  <span className="tool-object" title={change.filePath}>
                    {changedName(change)}
                  </span>
                  <LineCounts diffs={[change.diff]} isUndone={change.resolved} />
                </>
              }
              aside={<UndoButton taskId={taskId} change={change} />}
            >
              {() => <DiffView diff={change.diff} />}
            </Fold>
          )}
        </LongList>
      )}
    </Fold>
  )
}

const MIXED = '改动'

function verbOf(changes: readonly TaskFileChange[]): string {
  const kinds = new Set(changes.map(changeKind))
  return kinds.size === 1 ? [...kinds].join('') : MIXED
}

const MAX_NAMES = 3

function summaryOf(changes: readonly TaskFileChange[]): string {
  const names = changes.slice(0, MAX_NAMES).map(({ filePath }) => fileNameOf(filePath))
  const more = changes.length > MAX_NAMES ? ` 等 ${changes.length} 个文件` : ''
  return names.join('、') + more
}
