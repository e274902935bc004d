import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { LongList } from '../../../controls/LongList'

const FILES_AT_ONCE = 50

export interface ChoosableChange {
  path: string
  /** The kind of change, or the number of changes. */
  note: string
  canUndo: boolean
}

interface ChangeChoiceProps {
  changes: readonly ChoosableChange[]
  /** The paths of files that won't be undone. */
  left: ReadonlySet<string>
  onChange(left: ReadonlySet<string>): void
}

/** Selects which file changes to undo. At first, all are selected. */
export function ChangeChoice({ changes, left, onChange }: ChangeChoiceProps) {
  const toggle = (path: string) => {
    const next = new Set(left)
    if (!next.delete(path)) next.add(path)
    onChange(next)
  }
  return (
    <ul className="change-choice">
      <LongList items={changes} atOnce={FILES_AT_ONCE} unit="个文件">
        {({ path, note, canUndo }) => (
          <li key={path} title={path}>
            <label>
              <input
                type="checkbox"
                checked={canUndo && !left.has(path)}
                disabled={!canUndo}
                onChange={() => toggle(path)}
              />
              <span>{fileNameOf(path)}</span>
              <small>{canUndo ? note : '无法撤销'}</small>
            </label>
          </li>
        )}
      </LongList>
    </ul>
  )
}
