import { dirname } from 'node:path'
import type { DesktopShell } from '../../desktop/DesktopShell'

/**
 * Runs an action on a path. If the system denies access, asks the user to choose the folder and runs the action once
 * more. `reason` tells the user what needs the access; aborting `signal` closes the question.
 */
export type WithFolderGrantRetry = <Answer>(
  reason: string,
  path: string,
  action: () => Promise<Answer>,
  signal?: AbortSignal,
) => Promise<Answer>

/** Only macOS grants access to a folder because the user chooses it in a dialog. */
const grantsByChoosing = process.platform === 'darwin'

export function createFolderGrant(
  shell: Pick<DesktopShell, 'chooseFolder'>,
  isOfUse = grantsByChoosing,
): WithFolderGrantRetry {
  if (!isOfUse) return (_reason, _path, action) => action()
  return async (reason, path, action, signal) => {
    try {
      return await action()
    } catch (error) {
      if (!isAccessRefused(error)) throw error
      const folder = dirname(path)
      const granted = await shell.chooseFolder({
        title: '需要授权访问文件夹',
        buttonLabel: '授权访问',
        message: `${reason}：\n${folder}`,
        defaultPath: folder,
        signal,
      })
      if (granted === null) throw new Error(`${error.message}（已取消授权）`, { cause: error })
      return action()
    }
  }
}

/** Whether an error means that the system denied access. */
export function isAccessRefused(error: unknown): error is Error {
  if (!(error instanceof Error)) return false
  const { code } = error as NodeJS.ErrnoException
  return (
    code === 'EACCES' || code === 'EPERM' || /operation not permitted|permission denied/i.test(error.message)
  )
}
