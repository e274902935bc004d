import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { LongList } from '../parts/LongList'

const FILES_AT_ONCE = 50

export interface ChoosableChange {
  path: string
  /** What became of the file, or how often it was changed. */
  note: string
  canUndo: boolean
}

interface ChangeChoiceProps {
  changes: readonly ChoosableChange[]
  /** The paths that are to stay as they are. */
  left: ReadonlySet<string>
  onChange(left: ReadonlySet<string>): void
}

/** What an undo will take back. All of it is chosen to begin with. */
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
