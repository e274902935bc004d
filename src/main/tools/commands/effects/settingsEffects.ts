import { join } from 'node:path'
import { homeFolder } from '../../../base/program/appFolders'
import { programOf } from '../programs/programs'
import { commandLine, wordsOf, type ShellCommand } from '../reading/words/ShellCommand'
import { plainWord } from '../reading/words/ShellWord'
import type { FileEffect } from './Effect'

/** Calls that change a program's settings, with the changed file or folder in the home folder. */
const settingsFiles: [call: RegExp, name: string][] = [
  [/^pip[\d.]* config (?!.*--(?:site|global)\b)(?:-\S+ )*(?:set|unset|edit)\b/, '.config/pip/'],
  [/^conda config (?!.*--(?:env|file)\b).*--(?:set|add|append|prepend|remove)/, '.condarc'],
]

/** Returns the settings that a package manager changes in the home folder without naming the file. */
export function settingsEffects(call: ShellCommand): FileEffect[] {
  const line = commandLine(call)
  const own = (programOf(call.name)?.changes?.settings ?? []).filter(([calls]) => calls.test(wordsOf(call)))
  return [...own, ...settingsFiles.filter(([calls]) => calls.test(line))].map(([, name]) =>
    changeOf(join(homeFolder(), name)),
  )
}

function changeOf(path: string): FileEffect {
  return { kind: 'write', target: plainWord(path), places: [path] }
}
