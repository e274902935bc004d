/*
 * Shows the staged and the unstaged diff of one file in a dialog. readPatches asks the host for
 * them when the dialog opens or gets another file, and strips the patch headers. Each line's first
 * character goes into data-kind for styling, and the dialog has no content until the patches have
 * arrived.
 */
import { useEffect, useState } from 'react'
import type { GitFile } from '../../../../shared/hostApi/git'
import { Button } from '../../controls/buttons/Button'
import { Dialog } from '../../controls/overlays/Dialog'
import { folderPath } from '../folder/useFolder'
import { isConflicted } from './files'
import { openChanged } from './openChanged'

/**
 * Limits the lines rendered for each patch. Of 3200 lines, the first 3000 are shown, followed by a
 * note that 200 remain.
 */
const MAX_LINES = 3000

interface Patch {
  title: string
  lines: string[]
}

interface ChangeDialogProps {
  file: GitFile
  onClose(): void
}

/** Shows a file's changed lines. */
export function ChangeDialog({ file, onClose }: ChangeDialogProps) {
  const [patches, setPatches] = useState<Patch[]>()
  // React accepts only a cleanup function or undefined from an effect, so void discards the
  // promise.
  useEffect(() => void readPatches(file).then(setPatches), [file])
  const openFile = () => {
    onClose()
    void openChanged(file)
  }
  return (
    <Dialog
      title={file.path}
      width={860}
      onClose={onClose}
      footer={<Button onClick={openFile}>打开文件</Button>}
    >
      {patches?.map(({ title, lines }) => (
        <section key={title} className="git-patch">
          <h3>{title}</h3>
          <pre tabIndex={0}>
            {lines.slice(0, MAX_LINES).map((line, at) => (
              <span key={at} data-kind={line[0]}>
                {line || ' '}
              </span>
            ))}
            {lines.length > MAX_LINES && <span>… 还有 {lines.length - MAX_LINES} 行</span>}
          </pre>
        </section>
      ))}
    </Dialog>
  )
}

/**
 * A space in index or working_dir means no change on that side. A file that was staged and then
 * edited again yields two patches, the staged one first. Conflicted files skip the staged diff.
 */
async function readPatches(file: GitFile): Promise<Patch[]> {
  const { path, from, index, working_dir } = file
  const folder = folderPath()
  if (!folder) return []
  const { git } = hostApi
  const patches: Patch[] = []
  if (index !== ' ' && !isConflicted(file))
    patches.push({ title: '暂存的更改', lines: linesOf(await git.diffStaged(folder, path, from)) })
  if (working_dir !== ' ') patches.push({ title: '更改', lines: linesOf(await git.diff(folder, path)) })
  return patches
}

/**
 * A failed diff becomes a patch of one line, the error text, so it shows in the dialog and the
 * other patch is still read.
 */
const linesOf = (result: { diff: string } | { error: string }): string[] =>
  'error' in result ? [result.error] : changedLines(result.diff)

/** Returns the changed lines of a patch without its header, or the last line if the file is binary. */
function changedLines(patch: string): string[] {
  // If the first hunk header is the fifth line, first is 4 and the four lines before it are
  // dropped. trimEnd prevents an empty last line, which a patch without hunks would otherwise
  // return.
  const lines = patch.trimEnd().split('\n')
  const first = lines.findIndex((line) => line.startsWith('@@'))
  return first < 0 ? lines.slice(-1) : lines.slice(first)
}
