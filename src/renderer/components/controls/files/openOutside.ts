import { failure } from '../../../../shared/result'
import { showToast } from '../overlays/Toast'

/** Shows a file in the program that the system has for its kind. */
export async function openOutside(path: string): Promise<void> {
  const opened = await hostApi.workspace.openFile(path).catch(failure)
  if (!opened.success) showToast(opened.error)
}
