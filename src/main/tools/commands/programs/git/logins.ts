import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { homeFolder } from '../../../../base/program/appFolders'
import { runGit } from '../../../../workspace/runGit'
import { readOptions } from '../../reading/words/readOptions'
import type { ShellCommand } from '../../reading/words/ShellCommand'

const inHome = (...names: string[]): string[] =>
  names.map((name) => join(homeFolder(), name)).filter((path) => existsSync(path))

const sshAddress = /^(?:git\+)?ssh:\/\/|^(?!\w+:\/\/)[\w.@-]{2,}:(?!\\)/

/** Whether a git call uses SSH, according to the URL in its arguments or those of the project's remotes. */
async function usesSsh({ args, folders }: ShellCommand): Promise<boolean> {
  const { operands } = readOptions(args, { valued: '-c -C --git-dir --work-tree', endsAtOperand: true })
  const [command = '', ...words] = operands.map(({ text }) => text)
  if (!/^(?:push|pull|fetch|clone|ls-remote|submodule|remote|lfs)$/.test(command)) return false
  if (command === 'remote' && !/^(?:update|show|prune)$/.test(words[0] ?? '')) return false
  // The branches after the remote can contain a colon, too.
  const [first = ''] = words.filter((word) => !word.startsWith('-'))
  const isTransfer = /^(?:push|pull|fetch)$/.test(command)
  const address = isTransfer ? first : words.find((word) => /[:/]/.test(word) && !word.startsWith('-'))
  if (address && /[:/]/.test(address)) return sshAddress.test(address)
  const output = await runGit(['remote', '-v'], { folder: folders[0] }).catch(() => '')
  const remotes = output.split('\n').map((line) => line.split(/\s+/))
  const named = remotes.filter(([name]) => isTransfer && first && name === first)
  return (named.length > 0 ? named : remotes).some(([, url = '']) => sshAddress.test(url))
}

/** Returns the folder of the SSH keys if a call uses them. */
export const keysFor = async (call: ShellCommand): Promise<string[]> =>
  (await usesSsh(call)) ? inHome('.ssh') : []

/** Returns the folder of the keyring if git stores passwords in it. */
export async function keyringOf(call: ShellCommand): Promise<string[]> {
  const settings = ['config', '--get-all', 'credential.helper']
  const helpers = await runGit(settings, { folder: call.folders[0] }).catch(() => '')
  return /libsecret|secretservice|manager/.test(helpers) ? inHome('.local/share/keyrings') : []
}

/** Returns the files with the passwords that git uses, unless it signs in with SSH. */
export async function passwordsFor(call: ShellCommand): Promise<string[]> {
  if (await usesSsh(call)) return []
  const names = ['.git-credentials', '.config/git/credentials', '.netrc', '.config/gh']
  return inHome(...names)
}
