import { isFile } from '../../../base/files/fileEntry'
import { NO_EFFECTS } from '../../registry/BaseTool'
import type { CallEffects } from '../../registry/types'
import { readCommands } from '../reading/readCommands'
import type { ShellCommand } from '../reading/ShellCommand'
import { fixedFolder, placesOf } from '../reading/ShellWord'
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
    reads: [...new Set(commands.filter(({ name }) => showsText.test(name)).flatMap(filesNamedBy))],
    named: [...new Set(named)].filter((path) => path !== workspace),
    mayWriteAnything: effects.length > 0 || !commands.every(isLook),
    usesNetwork: true,
    isInOrder: true,
  }
}

const showsText = /^(?:cat|head|tail|less|more|bat|nl|[ef]?grep|rg|ag|g?sed|[gm]?awk|get-content|type)$/

function isLook({ name, args }: ShellCommand): boolean {
  const isGitLook =
    name === 'git' && /^(?:status|log|diff|show|blame|ls-files|rev-parse|grep)$/.test(args[0]?.text ?? '')
  return isGitLook || onlyLooks(name)
}

function filesNamedBy({ args, folders }: ShellCommand): string[] {
  return args
    .flatMap((word) => (word.isUnknown || word.isPattern ? [] : placesOf(word, folders)))
    .filter(isFile)
}
