import { create } from 'zustand'
import { failure, type OperationResult } from '../../../../../shared/result'
import { showToast } from '../../../controls/overlays/Toast'
import { folderPath } from '../../folder/useFolder'
import { isAutoSaveOn } from '../../tabs/autoSave'
import { saveSilently } from '../../tabs/saveTab'
import { refreshGit } from '../useGit'
import { isAuthorKnown } from './author'

/** How many things git is doing for the user. */
export const useGitWork = create<{ count: number }>()(() => ({ count: 0 }))

interface Course {
  /** Said while it is under way. */
  before?: string
  done?: string
  /** Stands before git's own words. */
  failed: string
  /** git wants to know by whom. */
  makesCommit?: boolean
}

/** Has git do something in the open folder, says how it went, and looks at the folder again. */
export async function act(
  run: (folder: string) => Promise<OperationResult>,
  { before, done, failed, makesCommit }: Course,
): Promise<boolean> {
  const folder = folderPath()
  if (!folder || (makesCommit && !(await isAuthorKnown(folder)))) return false
  if (before) showToast(before)
  if (isAutoSaveOn()) await saveSilently() // git knows only what is in the files
  const answer = await working(run(folder))
  if (!answer.success) showToast(`${failed}${answer.error}`)
  else if (done) showToast(done)
  await refreshGit() // a merge that fails changes files, too
  return answer.success
}

async function working(answer: Promise<OperationResult>): Promise<OperationResult> {
  useGitWork.setState(({ count }) => ({ count: count + 1 }))
  try {
    return await answer.catch(failure)
  } finally {
    useGitWork.setState(({ count }) => ({ count: count - 1 }))
  }
}
