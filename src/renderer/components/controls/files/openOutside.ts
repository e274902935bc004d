import { failure, type OperationResult } from '../../../../shared/result'
import { showToast } from '../overlays/Toast'

/** Opens a file in the system's default program. */
export const openOutside = (path: string) => showError(hostApi.workspace.openFile(path))

/** Shows a file in the system's file manager. */
export const showInFolder = (path: string) => showError(hostApi.workspace.reveal(path))

/** Opens a web address in the user's browser. */
export const openAddress = (address: string) => showError(hostApi.preview.openExternal(address))

async function showError(opening: Promise<OperationResult>): Promise<void> {
  const opened = await opening.catch(failure)
  if (!opened.success) showToast(opened.error)
}
