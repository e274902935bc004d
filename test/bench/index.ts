/*
 * Runs the measurements named on the command line, or all of them without arguments, one at a time
 * in the order of the table, and turns their results into the exit code.
 */
import { measureSearch } from './search'
import { measureAgentRounds } from './agentRounds'
import { measureRequests } from './requests'
import { measureFrames } from './frames'
import { measureConversations } from './conversations'
import { measureWindow } from './window'

/** Each measurement prints its values, and returns whether they are within their limits. */
const measurements: Record<string, () => Promise<boolean>> = {
  window: measureWindow,
  rounds: measureAgentRounds,
  requests: measureRequests,
  frames: measureFrames,
  search: measureSearch,
  conversations: measureConversations,
}

const wanted = process.argv.slice(2)
let isWithin = true
for (const [name, measure] of Object.entries(measurements)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue
  // The call stands first, so a failed measurement doesn't keep the later ones from running.
  isWithin = (await measure()) && isWithin
}
process.exit(isWithin ? 0 : 1)
