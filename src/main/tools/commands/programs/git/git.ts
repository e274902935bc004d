/*
 * Joins what is known of git into one entry. Fixed patterns sort the calls by their text, while
 * questions that depend on the single arguments go to functions: the neighbouring modules find
 * effects, inner commands, hooks, logins and push targets, and those below find the folder of a
 * clone, the hosts and the output.
 */
import { readOptions } from '../../reading/words/readOptions'
import { wordsOf, type ShellCommand } from '../../reading/words/ShellCommand'
import { anyName, plainWord, unknownPart, unknownValue, type ShellWord } from '../../reading/words/ShellWord'
import { noFiles } from '../FileRule'
import { readMail } from '../mail'
import { isAddress, type Connection, type Program } from '../Program'
import { gitEffects } from './changes'
import { commandsIn, hooksOf } from './commands'
import { keyringOf, keysFor, passwordsFor } from './logins'
import { pushedTo } from './pushes'

/**
 * `-C` sets the folder only in first place, because it means something else after a subcommand:
 * `git commit -C HEAD` reuses a message.
 */
export const git: Program = {
  names: 'git',
  hasTextArguments: true,
  onlyReads: /^(?:status|log|diff|show|blame|ls-files|rev-parse|grep)(?: |$)/,
  runs: { folderOption: '-C', isFolderFirst: true, commands: commandsIn, hooks: hooksOf },
  changes: {
    files: noFiles,
    effects: gitEffects,
    makesFolders: /^(?!.*\bconfig )/,
    newFolders: clonedTo,
    // Settings are changed by replacing their file, but not in an editor, which a project could define.
    outside: /^config (?!(?:.* )?(?:-\w*e|--e\w*|edit)(?: |$))/,
  },
  sends: { connects: connectionOf, toRepositories: pushedTo },
  needs: [
    { use: 'reads', what: 'SSH 密钥', places: keysFor },
    {
      calls: /push|pull|fetch|clone|ls-remote/,
      ...{ use: 'reads', what: '密码库', places: keyringOf, isService: true },
    },
    { calls: /^(?:-\S+ )*push\b/, use: 'reads', what: 'Git 密码', places: passwordsFor },
  ],
  prints: {
    only: /^(?:branch|remote|tag|describe|shortlog)(?: -|$)/,
    secrets: [[/^credential(?:-\S+)? (?:fill|get)\b/, '.git-credentials']],
    output: printedBy,
  },
}

function clonedTo(args: readonly ShellWord[]): ShellWord[] {
  if (args[0]?.text !== 'clone') return []
  const [, from, to] = args.filter(({ text }) => !text.startsWith('-'))
  // A given folder wins. Otherwise the name is derived as git does it: `host:team/app.git` loses
  // everything up to the last slash or colon and then `.git`, which leaves `app`.
  return [to ?? plainWord(from?.text.replace(/^.*[/:]|\.git$/g, '') ?? '')]
}

function connectionOf(call: ShellCommand): Connection {
  const { args } = call
  if (args[0]?.text === 'send-email') return readMail(call)
  // Removes the option name first, so that the address in `--remote=` of `git archive` is found
  // too.
  const addresses = args.map(({ text }) => text.replace(/^--?[\w-]+=/, '')).filter(isAddress)
  const { operands, options } = readOptions(args, { valued: '-c -C', endsAtOperand: true })
  const isConnecting = /^(?:clone|fetch|pull|ls-remote|archive|submodule)$/.test(operands[0]?.text ?? '')
  // Only options before the subcommand are read here. An extra header set with `-c` goes along
  // with the request, so the call sends more than the URL.
  const isSending = options.some(({ value }) => /^http\..*extraheader=/i.test(value?.text ?? ''))
  // For other subcommands, a URL may be mere text, such as in a commit message, so it is only a
  // possible address. Pushes are handled by `pushedTo`.
  return { addresses: isConnecting ? addresses : [], isSending, possible: addresses }
}

function printedBy(args: readonly ShellWord[], folders: readonly string[]) {
  const line = wordsOf({ args })
  // The result is this folder or one above it. Only its location within the project matters.
  if (line === 'rev-parse --show-toplevel') return { text: folders[0] ?? unknownPart, isPattern: false }
  // The exact output isn't known, but for these calls it is treated as some name and not as a
  // wholly unknown value.
  return /^(?:ls-files|diff .*--name-only|rev-parse|describe|branch|log|config --get)\b/.test(line)
    ? anyName
    : unknownValue
}
