import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { findInstall } from '../../../tools/commands/installs/detectInstallCommand'
import { readCommands } from '../../../tools/commands/reading/readCommands'

const DEPENDENCY_STATE_FILES = [
  'package-lock.json',
  'pnpm-lock.yaml',
  'yarn.lock',
  'npm-shrinkwrap.json',
  'requirements.txt',
  'pyproject.toml',
  'poetry.lock',
  'Pipfile.lock',
  'uv.lock',
  'Cargo.lock',
]

/** Of each file or folder that tells which packages a project uses, what it holds. */
type DependencyState = ReadonlyMap<string, string>

export async function snapshotDependencyState(folder: string): Promise<DependencyState> {
  const entries = await Promise.all(
    [
      ...DEPENDENCY_STATE_FILES.map(async (name) => [name, await readFile(join(folder, name))] as const),
      packagesIn(folder, 'node_modules'),
    ].map((entry) => Promise.resolve(entry).catch(() => undefined)),
  )
  return new Map(
    entries.flatMap((entry) =>
      entry ? [[entry[0], createHash('sha1').update(entry[1]).digest('hex').slice(0, 16)] as const] : [],
    ),
  )
}

/** Hidden entries are caches of the tools. */
async function packagesIn(folder: string, name: string): Promise<readonly [string, string]> {
  const packages = await readdir(join(folder, name))
  return [
    name,
    packages
      .filter((entry) => !entry.startsWith('.'))
      .sort()
      .join('\n'),
  ]
}

export function isSameState(before: DependencyState, after: DependencyState): boolean {
  return before.size === after.size && [...before].every(([name, digest]) => after.get(name) === digest)
}

const managers = /^(?:npm|pnpm|yarn|bun|pip3?|poetry|pipenv|uv|cargo|go|composer|bundle|gem|conda|mamba)$/

/** Whether a command is meant to change the packages, or may change all files. */
export function mayChangeDependencies(command: string, folder: string): boolean {
  if (findInstall(command, folder) || /install|setup|bootstrap|\binit\b|\bdeps\b/i.test(command)) return true
  return readCommands(command, folder).some(({ name, args }) => {
    const words = args.map(({ text }) => text ?? '')
    if (name === 'git')
      return /^(?:checkout|switch|pull|merge|rebase|reset|restore|stash|clone|apply|revert|cherry-pick)$/.test(
        words.find((word) => !word.startsWith('-')) ?? '',
      )
    if (/^python3?$/.test(name)) return words.includes('pip')
    return managers.test(name) && !/^(?:run|test|start|build|exec|vet|fmt|check)$/.test(words[0] ?? '')
  })
}

/** Answers whether a command has changed the packages though nobody asked it to. */
export async function watchDependencies(command: string, folder: string): Promise<() => Promise<boolean>> {
  if (mayChangeDependencies(command, folder)) return async () => false
  const before = await snapshotDependencyState(folder)
  return async () => !isSameState(before, await snapshotDependencyState(folder))
}
