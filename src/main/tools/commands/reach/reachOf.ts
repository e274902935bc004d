import { NO_REACH } from '../../registry/BaseTool'
import type { Reach } from '../../registry/types'
import { judgeCommand } from '../guards/judgeCommand'
import { readCommands } from '../reading/readCommands'
import { scriptReader } from '../reading/scriptFiles'
import type { Command, CommandPlace } from '../types'
import { readsOutside } from './readsOutside'
import { sendingsOf } from './sendingsOf'

/**
 * Returns which files a command reads outside of the task's folders, and where it sends data, as far as its text
 * shows that.
 */
export async function reachOf(command: Command, place: CommandPlace): Promise<Reach> {
  const commands = readCommands(command, place.folder, { readFile: scriptReader(place) })
  const reach = { reads: readsOutside(commands, place), sends: await sendingsOf(commands, place.workspace) }
  if (reach.reads.length + reach.sends.length === 0) return reach
  // A command that will be refused needs no consent.
  return (await judgeCommand(command, place)).kind === 'refused' ? NO_REACH : reach
}
