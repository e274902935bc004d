/*
 * Draws one row of the list of changes, with the file's name, folder, buttons and status letter.
 * actionsFor decides which actions suit the file's state, and the table of actions supplies the
 * icon, label and function of each. Opening the row opens the file, while the eye button passes it
 * to onShow so that the parent can show the diff.
 */
import type { GitFile } from '../../../../shared/hostApi/git'
import type { IconName } from '../../../theme/icons'
import { IconButton } from '../../controls/buttons/Button'
import { FileIcon } from '../../controls/files/FileIcon'
import { ListRow } from '../../controls/lists/ListRow'
import { actionsFor, letterOf, type FileAction } from './files'
import { openChanged } from './openChanged'
import { discard, stage, unstage } from './actions/staging'

const stageFile = ({ path }: GitFile) => stage([path])

/**
 * Staging, staging the rest and marking as resolved all run stageFile and differ only in icon and
 * label. The Record type makes the compiler demand an entry for each FileAction.
 */
const actions: Record<FileAction, { icon: IconName; label: string; run(file: GitFile): unknown }> = {
  stage: { icon: 'Plus', label: '暂存', run: stageFile },
  more: { icon: 'Plus', label: '暂存其余更改', run: stageFile },
  settle: { icon: 'Check', label: '标记为已解决', run: stageFile },
  unstage: { icon: 'Minus', label: '取消暂存', run: (file) => unstage([file]) },
  discard: { icon: 'RotateCcw', label: '丢弃更改', run: discard },
}

/** A row in the list of changes. */
export function ChangedFile({ file, onShow }: { file: GitFile; onShow(file: GitFile): void }) {
  const { path, from, index } = file
  // For 'src/a/b.ts' this is 6, which gives the name 'b.ts' and the folder 'src/a/'. Without a
  // slash, lastIndexOf returns -1, so this is 0 and the folder is empty.
  const at = path.lastIndexOf('/') + 1
  const name = path.slice(at)
  const letter = letterOf(file)
  return (
    <ListRow
      mark={<FileIcon name={name} size={15} />}
      label={name}
      detail={path.slice(0, at)}
      title={from === undefined ? path : `${from} → ${path}`}
      onOpen={() => void openChanged(file)}
    >
      {index !== '?' && <IconButton icon="Eye" size={14} label="查看更改" onClick={() => onShow(file)} />}
      {actionsFor(file).map((action) => {
        const { icon, label, run } = actions[action]
        return <IconButton key={action} icon={icon} size={14} label={label} onClick={() => void run(file)} />
      })}
      <i className="git-letter" data-letter={index === '?' ? '?' : letter}>
        {letter}
      </i>
    </ListRow>
  )
}
