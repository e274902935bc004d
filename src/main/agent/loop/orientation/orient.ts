import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { askForFolders } from './askForFolders'
import { askForPlaces } from './askForPlaces'
import { explainJsonError } from './explainJsonError'

/** Before a request: asks the user for places that the work needs, and shows where a JSON file is broken. */
export async function orient(state: LoopState, run: LoopRun): Promise<LoopState> {
  if (state.continuations > 0) return state // a text that was cut off goes on first
  return explainJsonError(await askForPlaces(await askForFolders(state, run), run), run)
}
