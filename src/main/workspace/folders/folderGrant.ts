import { dirname } from 'node:path'
import type { DesktopShell } from '../../desktop/DesktopShell'

/**
 * Runs an action on a path. When the system refuses access, the user is asked to choose the folder, and
 * the action runs once more. `reason` says what needs the access; `signal` closes the question.
 */
export type WithFolderGrantRetry = <Answer>(
  reason: string,
  path: string,
  action: () => Promise<Answer>,
  signal?: AbortSignal,
) => Promise<Answer>

/** Only macOS gives access to what the user chooses; elsewhere the question would change nothing. */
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

/** Whether an error says that the system refused the access. */
export function isAccessRefused(error: unknown): error is Error {
  if (!(error instanceof Error)) return false
  const { code } = error as NodeJS.ErrnoException
  return (
    code === 'EACCES' || code === 'EPERM' || /operation not permitted|permission denied/i.test(error.message)
  )
}
