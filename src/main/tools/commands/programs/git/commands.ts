import { shellQuoted } from '../../../../base/text/shellQuoted'
import { settingWithCommand } from '../../../../workspace/trust/settingsWithoutPrograms'
import type { ShellWord } from '../../reading/words/ShellWord'
import type { GivenCommand, ReadProjectFile } from '../Program'

/** Returns the commands in the options and settings of a call, as in `git -c alias.x='!rm a'`. */
export function commandsIn(words: readonly string[]): GivenCommand[] {
  const forCall = words.flatMap((word, at) => {
    const [, name = '', value = ''] = (words[at - 1] === '-c' && /^([^=]+)=([^]*)$/.exec(word)) || []
    const text = commandInSetting(name, value)
    return text ? { text, isHidden: /^alias\./i.test(name) || /[;&|`$(]/.test(text) } : []
  })
  // Later calls of git run the command, including the user's own ones.
  const [name = '', value = ''] =
    words[0] === 'config' ? words.slice(1).filter((word) => !/^(?:-.*|set)$/.test(word)) : []
  const stored = commandInSetting(name, value)
  const inOptions = words.flatMap((word) => {
    const text =
      /^--(?:upload-pack|receive-pack|exec|extcmd)=([^]*)$/.exec(word)?.[1] ?? /^ext::([^]*)$/.exec(word)?.[1]
    return text ? { text, isHidden: /[;&|`$(]/.test(text) } : []
  })
  return [
    ...forCall,
    ...(stored ? [{ text: stored, isHidden: false }] : []),
    ...inOptions,
    ...repeatedCommands(words).map((text) => ({ text, isHidden: false })),
  ]
}

/** Returns the commands that git runs for each commit or submodule. */
function repeatedCommands([name, ...words]: readonly string[]): string[] {
  if (name === 'rebase') return words.filter((_, at) => /^(?:-x|--exec)$/.test(words[at - 1] ?? ''))
  const start = { bisect: 'run', submodule: 'foreach' }[name ?? '']
  if (!start || words[0] !== start) return []
  return [words.slice(words[1] === '--recursive' ? 2 : 1).join(' ')]
}

/** Returns the command that git runs because of a setting, if it has one. */
function commandInSetting(name: string, value: string): string | undefined {
  if (/^alias\./i.test(name)) return /^!([^]*)$/.exec(value)?.[1]
  return settingWithCommand.test(name) ? value.replace(/^!/, '') : undefined
}

/** The hooks that git runs for its commands. */
const hooks: Record<string, string> = {
  commit: 'pre-commit prepare-commit-msg commit-msg post-commit',
  'checkout switch': 'post-checkout',
  'merge pull': 'pre-merge-commit post-merge',
  rebase: 'pre-rebase post-rewrite',
  push: 'pre-push',
}

/** Returns the hooks that a call runs. */
export function hooksOf(args: readonly ShellWord[], read: ReadProjectFile): string[] {
  const command = args.find(({ text }) => !text.startsWith('-'))?.text ?? ''
  const names = Object.entries(hooks).find(([commands]) => commands.split(' ').includes(command))?.[1]
  if (!names) return []
  const folder = /^\s*hookspath\s*=\s*(.+)$/im.exec(read('.git/config') ?? '')?.[1]?.trim() ?? '.git/hooks'
  return names.split(' ').flatMap((name) => {
    // The files in ".husky/_" only run those beside it.
    const file = `${folder.replace(/\/_$/, '')}/${name}`
    return read(file) === undefined ? [] : [shellQuoted(file)]
  })
}
