import { create } from 'zustand'
import { failure, type OperationResult } from '../../../../../shared/result'
import { showToast } from '../../../controls/overlays/Toast'
import { folderPath } from '../../folder/useFolder'
import { isAutoSaveOn } from '../../tabs/autoSave'
import { saveSilently } from '../../tabs/saveTab'
import { refreshGit } from '../useGit'
import { ensureAuthor } from './ensureAuthor'

/** The number of running Git commands, and whether one waits for a server. */
export const useGitWork = create<{ count: number; isConnecting: boolean }>()(() => ({
  count: 0,
  isConnecting: false,
}))

interface CommandMessages {
  /** Messages for the user. `before` is shown while the command runs. */
  before?: string
  done?: string
  /** Shown before Git's error message. */
  failed: string
  /** The command connects to a server. The user can stop it. */
  connects?: boolean
  /** A commit needs the author's name and email. */
  makesCommit?: boolean
}

/** Runs a Git command in the open folder, shows a message about the result, and refreshes the Git state. */
export async function runGit(
  run: (folder: string) => Promise<OperationResult>,
  { before, done, failed, connects = false, makesCommit }: CommandMessages,
): Promise<boolean> {
  const folder = folderPath()
  if (!folder || (makesCommit && !(await ensureAuthor(folder)))) return false
  if (before) showToast(before)
  if (isAutoSaveOn()) await saveSilently() // Git only sees saved files
  if (connects) useGitWork.setState({ isConnecting: true })
  const result = await countRunning(run(folder))
  if (connects) useGitWork.setState({ isConnecting: false })
  if (!result.success) showToast(`${failed}${result.error}`)
  else if (done) showToast(done)
  await refreshGit() // a failed merge also changes files
  return result.success
}

async function countRunning(result: Promise<OperationResult>): Promise<OperationResult> {
  useGitWork.setState(({ count }) => ({ count: count + 1 }))
  try {
    return await result.catch(failure)
  } finally {
    useGitWork.setState(({ count }) => ({ count: count - 1 }))
  }
}
