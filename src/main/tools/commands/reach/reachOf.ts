import { NO_REACH } from '../../registry/BaseTool'
import type { Reach } from '../../registry/types'
import { judgeCommand, scriptReader } from '../guards/judgeCommand'
import { readCommands } from '../reading/readCommands'
import type { Command, CommandPlace } from '../types'
import { readsOutside } from './readsOutside'
import { sendingsOf } from './sendingsOf'

/** What a command reads outside the task's folders, and where it sends something, as far as its text tells. */
export async function reachOf(command: Command, place: CommandPlace): Promise<Reach> {
  const commands = readCommands(command, place.folder, { readFile: scriptReader(place) })
  const reach = { reads: readsOutside(commands, place), sends: await sendingsOf(commands) }
  if (reach.reads.length + reach.sends.length === 0) return reach
  // Nobody needs to agree to what won't run.
  return (await judgeCommand(command, place)).kind === 'refused' ? NO_REACH : reach
}
