import { NO_EFFECTS } from '../../registry/BaseTool'
import type { CallEffects } from '../../registry/types'
import { readCommands } from '../reading/readCommands'
import type { ShellCommand } from '../reading/ShellCommand'
import { fixedFolder } from '../reading/ShellWord'
import type { CommandPlace } from '../types'
import { effectsOf } from './effectsOf'
import { onlyLooks } from './fileRules'

/** What a line touches, for those who keep a copy of it first. */
export function callEffects(line: string, { folder, workspace }: CommandPlace): CallEffects {
  const commands = readCommands(line, folder)
  const effects = commands.flatMap(effectsOf)
  const places = effects.flatMap((effect) => ('places' in effect ? effect.places : []))
  const named = places.flatMap((path) => fixedFolder(path) ?? []).map((path) => path.replace(/(?<=.)\/$/, ''))
  return {
    ...NO_EFFECTS,
    named: [...new Set(named)].filter((path) => path !== workspace),
    mayWriteAnything: effects.length > 0 || !commands.every(isLook),
    usesNetwork: true,
  }
}

function isLook({ name, args }: ShellCommand): boolean {
  const isGitLook =
    name === 'git' && /^(?:status|log|diff|show|blame|ls-files|rev-parse|grep)$/.test(args[0]?.text ?? '')
  return isGitLook || onlyLooks(name)
}
