/*
 * Lists a task's files and offers actions on them. A click on a row reads docx and md files in the
 * app and opens other types through the host, while separate buttons open any file or show it in
 * its folder. Long lists start shortened until the user expands them, and the last failure to open
 * a file appears below the rows.
 */
import { useState } from 'react'
import type { GeneratedFile } from '../../../../../shared/agent/work'
import { isInFolder } from '../../../../../shared/isInFolder'
import { artifactIconName } from '../../../../theme/artifactTypes'
import { Button } from '../../../controls/Button'
import { ListRow } from '../../../controls/ListRow'
import { readDocument } from '../../chatStore'

const MOST_FILES = 6

/** What a task has made. Documents can be read here; all else opens in its own program. */
export function RunFiles({ files, folder }: { files: GeneratedFile[]; folder?: string }) {
  // Both hooks run before the return for an empty list, because React needs the same hooks on each
  // render.
  const [isWhole, setWhole] = useState(false)
  const [problem, setProblem] = useState('')
  if (files.length === 0) return null
  const open = async ({ path }: GeneratedFile) => {
    const answer = await hostApi.workspace.openFile(path)
    // A later success clears the message from an earlier failure.
    setProblem(answer.success ? '' : answer.error)
  }
  // The button for the rest takes the sixth row, so it stands for at least two files: 6 files are
  // all shown, while 7 give 5 rows and a button for 2 more.
  const shown = isWhole || files.length <= MOST_FILES ? files : files.slice(0, MOST_FILES - 1)
  return (
    <ul className="run-files">
      {shown.map((file) => {
        const { name, path, type } = file
        const isReadable = type === 'docx' || type === 'md'
        return (
          <li key={path}>
            <ListRow
              icon={artifactIconName(type)}
              label={name}
              detail={placeOf(path, folder)}
              title={path}
              onOpen={() => (isReadable ? readDocument(file) : open(file))}
            >
              {isReadable && (
                <Button kind="quiet" onClick={() => readDocument(file)}>
                  阅读
                </Button>
              )}
              <Button kind="quiet" onClick={() => open(file)}>
                打开
              </Button>
              <Button kind="quiet" onClick={() => hostApi.workspace.reveal(path)}>
                在文件夹中显示
              </Button>
            </ListRow>
          </li>
        )
      })}
      {shown.length < files.length && (
        <li>
          <Button kind="quiet" onClick={() => setWhole(true)}>
            还有 {files.length - shown.length} 个文件
          </Button>
        </li>
      )}
      {problem && <li role="alert">{problem}</li>}
    </ul>
  )
}

/** The file's folder, from the one on in which the task has worked. */
function placeOf(path: string, folder = ''): string {
  // Cuts the last separator and the name after it. A path without a separator stays as it is.
  const parent = path.replace(/[\\/][^\\/]*$/, '')
  // Keeps the task folder's own name: for `C:/work/shop/src` in `C:/work/shop`, the 8 characters
  // of `C:/work/` are cut, leaving `shop/src`. Without a folder nothing is cut.
  return isInFolder(parent, folder) ? parent.slice(folder.replace(/[^\\/]*$/, '').length) : parent
}
