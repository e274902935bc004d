import { isFile } from '../../../base/files/fileEntry'
import { NO_EFFECTS } from '../../registry/BaseTool'
import type { CallEffects } from '../../registry/types'
import { readCommands } from '../reading/readCommands'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { fixedFolder, placesOf } from '../reading/words/ShellWord'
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
    canWriteAnything: effects.length > 0 || !commands.every(isLook),
    isReadOnlyCommand: effects.length === 0 && commands.every(onlyShows),
    usesNetwork: true,
    mustRunInOrder: true,
  }
}

const showsText = /^(?:cat|head|tail|less|more|bat|nl|[ef]?grep|rg|ag|g?sed|[gm]?awk|get-content|type)$/

function isLook({ name, args }: ShellCommand): boolean {
  const isGitLook =
    name === 'git' && /^(?:status|log|diff|show|blame|ls-files|rev-parse|grep)$/.test(args[0]?.text ?? '')
  return isGitLook || onlyLooks(name, args)
}

const showing: Record<string, RegExp> = {
  git: /^(?:branch|remote|tag|describe|shortlog)$/,
  npm: /^(?:ls|list|view|show|info|outdated|why|root|prefix)$/,
  pnpm: /^(?:ls|list|view|info|outdated|why|root)$/,
  yarn: /^(?:list|info|outdated|why)$/,
  pip: /^(?:list|show|freeze)$/,
  docker: /^(?:ps|images|logs|inspect|version)$/,
}
const printers = /^(?:g?sed|sort|uniq|yq)$/
/** What they find out is no part of this machine: it was tried. */
const probes = /^(?:ping|dig|nslookup)$/

/** As it is usually called; a copy of what it might change is kept all the same. */
function onlyShows(command: ShellCommand): boolean {
  const { name, args } = command
  const [first = '', second] = args.map(({ text }) => text)
  if (isLook(command)) return !probes.test(name)
  if (printers.test(name) || (!second && /^(?:-v|-V|--?version|--help)$/.test(first))) return true
  return showing[name]?.test(first) === true && (name !== 'git' || !second || second.startsWith('-'))
}

function filesNamedBy({ args, folders }: ShellCommand): string[] {
  return args
    .flatMap((word) => (word.isUnknown || word.isPattern ? [] : placesOf(word, folders)))
    .filter(isFile)
}
