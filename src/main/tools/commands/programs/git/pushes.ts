import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { runGit } from '../../../../workspace/runGit'
import type { Sending } from '../../../registry/types'
import { hasOption, optionValues, readOptions } from '../../reading/words/readOptions'
import type { ShellCommand } from '../../reading/words/ShellCommand'
import { unknownPart } from '../../reading/words/ShellWord'
import { unknownPlace, type SendingContext } from '../Program'

type Remotes = Map<string, string>

/** Returns the repositories to which a call pushes. */
export async function pushedTo(call: ShellCommand, { before }: SendingContext): Promise<Sending[]> {
  const push = pushIn(call)
  if (!push) return []
  const remotes = await remotesOf(call.folders[0])
  for (const [name, address] of before.flatMap(remoteSetBy)) remotes.set(name, address)
  const { target } = push
  const settings = [...push.settings, ...before.flatMap(addressSetBy)]
  const named = target && (remotes.get(target) ?? target)
  const addresses = named ? [named] : [...remotes.values()]
  return [...addresses, ...settings].flatMap((address) =>
    address.includes(unknownPart) ? [{ to: unknownPlace }] : repositoryAt(address).map((to) => ({ to })),
  )
}

const maxProjects = 20

/**
 * Returns the remote repositories of a folder and of the projects directly below it, in the format of `Sending.to`.
 */
export async function repositoriesIn(folder: string): Promise<string[]> {
  if (!folder) return []
  const entries = await readdir(folder).catch(() => [])
  const projects = entries.map((name) => join(folder, name)).filter((path) => existsSync(join(path, '.git')))
  const all = await Promise.all([folder, ...projects.slice(0, maxProjects)].map(repositoriesOf))
  return all.flat()
}

/** Returns the remote repositories of a folder, in the format of `Sending.to`. */
export async function repositoriesOf(folder: string): Promise<string[]> {
  return [...(await remotesOf(folder)).values()].flatMap(repositoryAt)
}

async function remotesOf(folder: string | undefined): Promise<Remotes> {
  const output = folder ? await runGit(['remote', '-v'], { folder }).catch(() => '') : ''
  return new Map(
    Array.from(output.matchAll(/^(\S+)\t(.+) \(push\)$/gm), ([, name = '', address = '']) => [name, address]),
  )
}

interface Push {
  /** The name or URL of the remote. */
  target?: string
  /** URLs in the settings of this call, which replace the configured ones. */
  settings: string[]
}

function pushIn({ args }: ShellCommand): Push | undefined {
  const own = readOptions(args, {
    valued: '-c -C --git-dir --work-tree --namespace --config-env',
    endsAtOperand: true,
  })
  const given = readOptions(own.operands, {
    valued: '-o --push-option --receive-pack --exec --repo --prefix -P',
  })
  const [command, ...words] = given.operands.map(({ text }) => text)
  const isInner = command === 'subtree' || command === 'lfs'
  if ((isInner ? words.shift() : command) !== 'push' || hasOption(given, '-n --dry-run --help'))
    return undefined
  const settings = optionValues(own, '-c').flatMap(
    ({ text }) => /^(?:remote\..*=|url\.)(.*?)(?:\.\w*insteadof=.*)?$/i.exec(text)?.[1] ?? [],
  )
  return { target: words[0] ?? optionValues(given, '--repo')[0]?.text, settings }
}

/** Returns the URL that `git config url.….insteadOf` uses for later calls instead of the configured one. */
function addressSetBy({ name, args }: ShellCommand): string[] {
  if (name !== 'git' || args[0]?.text !== 'config') return []
  return args.flatMap(({ text }) => /^url\.(.+)\.\w*insteadof$/i.exec(text)?.[1] ?? [])
}

/** Returns the remote that a previous call in the command line adds or changes, as `git remote add` does. */
function remoteSetBy({ name, args }: ShellCommand): [string, string][] {
  const words = args.filter(({ text }) => !text.startsWith('-')).map(({ text }) => text)
  if (name !== 'git') return []
  const [command, action, remote, address] = words
  if (command === 'remote' && /^(?:add|set-url)$/.test(action ?? '') && remote && address)
    return [[remote, address]]
  const set = command === 'config' ? /^remote\.(.+)\.(?:push)?url$/i.exec(action ?? '')?.[1] : undefined
  return set && remote ? [[set, remote]] : []
}

/** Returns the name of a repository such as "github.com/mei/shop" for any form of its URL; none for a local folder. */
function repositoryAt(address: string): string[] {
  const [, host, path = ''] =
    /^(?:[a-z+]+:\/\/)(?:[^@/]*@)?([^/:]+)(?::\d+)?(\/.*)?$/i.exec(address) ??
    /^(?:[^@/:]+@)?([^/:]{2,}):(?!\/\/)(.*)$/.exec(address) ??
    []
  if (!host || /^file:/i.test(address) || /^(?:localhost|127\.[\d.]+)$/.test(host)) return []
  return [`${host}/${path.replace(/^\/+|\/+$/g, '').replace(/\.git$/, '')}`.toLowerCase()]
}
