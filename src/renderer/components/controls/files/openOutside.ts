import { failure, type OperationResult } from '../../../../shared/result'
import { showToast } from '../overlays/Toast'

/** Opens a file in the system's default program. */
export const openOutside = (path: string) => tellFailure(hostApi.workspace.openFile(path))

/** Shows a file in the system's file manager. */
export const showInFolder = (path: string) => tellFailure(hostApi.workspace.reveal(path))

/** Opens a web address in the user's browser. */
export const openAddress = (address: string) => tellFailure(hostApi.preview.openExternal(address))

async function tellFailure(opening: Promise<OperationResult>): Promise<void> {
  const opened = await opening.catch(failure)
  if (!opened.success) showToast(opened.error)
}
