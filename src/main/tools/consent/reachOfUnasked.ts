import { reachOf } from '../commands/reach/reachOf'
import type { Command, CommandPlace } from '../commands/types'
import { questionAboutReach } from './questionAboutReach'

/**
 * Returns which personal files a command would read or where it would send data, as a sentence for the user. The
 * program itself doesn't run such commands, because the user hasn't asked for them.
 */
export async function reachOfUnasked(command: Command, place: CommandPlace): Promise<string | undefined> {
  const question = questionAboutReach(await reachOf(command, place), {
    said: [],
    repositories: [],
    workspace: place.workspace,
    permissions: { reads: [], changes: [], hosts: [] },
  })
  return question?.reason
}
