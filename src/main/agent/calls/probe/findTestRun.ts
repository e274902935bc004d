import { parseRecord } from '../../../../shared/record'
import { redirectEffects } from '../../../tools/commands/effects/fileEffects'
import { onlyLooks } from '../../../tools/commands/effects/fileRules'
import { placeOf } from '../../../tools/commands/placeOf'
import { scriptReader } from '../../../tools/commands/guards/judgeCommand'
import { readCommands } from '../../../tools/commands/reading/readCommands'
import { commandLine, type ShellCommand } from '../../../tools/commands/reading/words/ShellCommand'
import type { CommandPlace } from '../../../tools/commands/types'
import { parseStackFrames } from '../../../workspace/locate/parseStackFrames'
import type { CallSurroundings } from '../PreparedCall'

interface TestRun {
  command: string
  place: CommandPlace
  /** How long it took, in milliseconds. */
  duration: number
}

const testRunner =
  /^(?:py\.?test|jest|vitest|mocha|python[\d.]* -m (?:pytest|unittest)|node .*--test|(?:npm|pnpm|yarn) (?:run )?t(?:est)?)\b/

/**
 * The last test run of this very task whose errors speak of the file. Tests are made to run again and again: any
 * other program may send or charge something each time, which nobody could see.
 */
export function findTestRun(
  name: string,
  { task, earlierCalls }: Pick<CallSurroundings, 'task' | 'earlierCalls'>,
): TestRun | undefined {
  const { workspacePath, allowedPaths } = task
  for (const call of [...task.toolExecutions, ...earlierCalls].toReversed()) {
    const { command } = call.args
    if (call.name !== 'shell-exec' || typeof command !== 'string' || call.changedFiles?.length) continue
    // Its exit code says little: many lines end in `| tail`.
    const { cwd, stdout, stderr } = parseRecord(call.result) ?? {}
    const output = `${stdout}\n${stderr}`
    if (!output.includes(name) || parseStackFrames(output).length === 0) continue
    const place = placeOf({ command, cwd }, { workspacePath, allowedPaths })
    const commands = readCommands(command, place.folder, { readFile: scriptReader(place) })
    if (commands.some(isTestRun) && commands.every(isRepeatable))
      return { command, place, duration: call.duration }
  }
  return undefined
}

const isTestRun = (call: ShellCommand) => testRunner.test(commandLine(call))

/** What a package script runs counts too: many build something first. */
function isRepeatable(call: ShellCommand): boolean {
  const writes = redirectEffects(call).some(({ target }) => target.text !== '/dev/null')
  return !writes && (onlyLooks(call.name) || isTestRun(call))
}
