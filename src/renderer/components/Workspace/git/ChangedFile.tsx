/*
 * Draws one changed file with buttons chosen by its git status, and opens it on request. Two
 * status letters steer this: index tells what is staged, working_dir what is not; a space means no
 * change there, a question mark a file that git doesn't know. The row keeps no state and leaves
 * the work to the staging actions.
 */
import type { GitFile } from '../../../../shared/hostApi/git'
import { showToast } from '../../controls/overlays/Toast'
import { IconButton } from '../../controls/buttons/Button'
import { FileIcon } from '../../controls/FileIcon'
import { ListRow } from '../../controls/lists/ListRow'
import { folderPath } from '../folder/useFolder'
import { openPathInTab } from '../tabs/openFile'
import { fullPath, hasMore, letterOf } from './files'
import { discard, stage, unstage } from './actions/staging'

/** A row of the list of changes. */
export function ChangedFile({ file }: { file: GitFile }) {
  const { path, from, index } = file
  // For src/a.ts this is 4, which gives a.ts and src/; without a slash lastIndexOf is -1, so it is
  // 0 and the folder part is empty.
  const at = path.lastIndexOf('/') + 1
  const name = path.slice(at)
  const letter = letterOf(file)
  const isStaged = index !== ' ' && index !== '?'
  return (
    <ListRow
      mark={<FileIcon name={name} size={15} />}
      label={name}
      detail={path.slice(0, at)}
      title={from === undefined ? path : `${from} → ${path}`}
      onOpen={() => void open(file)}
    >
      {index === ' ' && (
        <IconButton icon="RotateCcw" size={13} label="丢弃更改" onClick={() => void discard(file)} />
      )}
      {isStaged && (
        <IconButton icon="Minus" size={14} label="取消暂存" onClick={() => void unstage([file])} />
      )}
      {(!isStaged || hasMore(file)) && (
        <IconButton
          icon="Plus"
          size={14}
          label={isStaged ? '暂存其余更改' : '暂存'}
          onClick={() => void stage([path])}
        />
      )}
      <i className="git-letter" data-letter={index === '?' ? '?' : letter}>
        {letter}
      </i>
    </ListRow>
  )
}

async function open({ path, index, working_dir }: GitFile): Promise<void> {
  const folder = folderPath()
  if (!folder) return
  // Deleted on disk, or staged as deleted with nothing in its place: there is no file to open.
  if (working_dir === 'D' || (index === 'D' && working_dir === ' ')) showToast(`${path} 已被删除`)
  else await openPathInTab(fullPath(folder, path))
}
