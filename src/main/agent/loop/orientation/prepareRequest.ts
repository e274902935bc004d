import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { askForFolders } from './askForFolders'
import { askForPlaces } from './askForPlaces'
import { explainJsonError } from './explainJsonError'

/**
 * Called before each request. Asks the user for access to folders that the work needs, and shows the model where a JSON
 * file is invalid.
 */
export async function prepareRequest(state: LoopState, run: LoopRun): Promise<LoopState> {
  if (state.continuations > 0) return state // first let the model continue its answer
  return explainJsonError(await askForPlaces(await askForFolders(state, run), run), run)
}
