import { join } from 'node:path'
import { isRecord, parseRecord } from '../../../../shared/record'
import { outputOf } from '../../../base/processes/outputOf'
import type { ShellWord } from '../reading/words/ShellWord'
import { noFiles } from './FileRule'
import type { Cache, Need, Program, ReadProjectFile } from './Program'

const installs = /^(?:install|i|ci|add)(?: |$)/i
const newProjects = /^(?:create|init)(?: |$)/
const publishing = 'publish|unpublish|deprecate|yank !--dry-run'
const removingGlobally = `-g|--global|global uninstall|remove|rm|un|r
  uninstall|remove|rm|un -g|--global`
const sends: Program['sends'] = { files: [[/^(?:npm )?publish\b/, 'npm']] }
const settings: [RegExp, string][] = [
  [/^(?:config )?(?:set|delete|unset|rm|edit) (?!pkg\b)(?!.*--location=project)/, '.npmrc'],
]
const login: Need = {
  calls:
    /^(?!.*--dry-run)(?:publish|unpublish|deprecate|dist-tag|login|logout|adduser|whoami|token|owner|access|config (?:set|delete|edit)|set) /,
  ...{ use: 'changes', what: 'npm 登录信息', places: '.npmrc' },
}
const npmCache: Cache = { variable: 'npm_config_cache', usual: '.npm', parts: '.' }

export const npm: Program = {
  names: 'npm',
  hasSubcommands: true,
  installs,
  runs: {
    folderOption: '-C --prefix',
    installed: 'exec x',
    scripts: scriptsOf('npm'),
    servers: /^(?:run (?:dev|serve|start|watch|build-watch)|start$)/i,
  },
  changes: {
    files: noFiles,
    lasting: { remote: `${publishing}\nowner|dist-tag add|rm|remove`, system: removingGlobally },
    ...{ settings, newProjects },
  },
  sends,
  needs: [
    login,
    {
      calls: /^(?=.* (?:-g|--global|--location=global)\b)(?!ls|list|root|prefix)/,
      ...{ use: 'changes', what: '全局程序', places: globalFolders },
    },
  ],
  caches: [npmCache],
  clearsCaches: /^cache (?:clean|rm)/,
  prints: { only: /^(?:ls|list|view|show|info|outdated|why|root|prefix)(?: |$)/, isForShell: true },
}

export const pnpm: Program = {
  names: 'pnpm',
  hasSubcommands: true,
  installs,
  runs: {
    ...{ folderOption: '-C --dir', installed: 'exec dlx', runsInstalledDirectly: true },
    ...{ scripts: scriptsOf('pnpm'), servers: /^(?:dev|serve|start|watch)/i },
  },
  changes: {
    files: noFiles,
    lasting: { remote: publishing, system: removingGlobally },
    ...{ settings, newProjects },
  },
  sends,
  needs: [login],
  caches: [
    { variable: 'PNPM_HOME', usual: '.local/share/pnpm', parts: 'store' },
    { variable: 'XDG_STATE_HOME', usual: '.local/state', parts: 'pnpm' },
  ],
  clearsCaches: /^(?:cache clean|store prune)/,
  prints: { only: /^(?:ls|list|view|info|outdated|why|root)(?: |$)/ },
}

export const yarn: Program = {
  names: 'yarn',
  hasSubcommands: true,
  installs,
  runs: {
    ...{ folderOption: '--cwd', installed: 'exec dlx', runsInstalledDirectly: true },
    ...{ scripts: scriptsOf('yarn'), servers: /^(?:dev|serve|start|watch)/i },
  },
  changes: {
    files: noFiles,
    lasting: { remote: publishing, system: removingGlobally },
    settings: [[/^config (?:set|delete|unset) /, '.yarnrc']],
    newProjects,
  },
  sends,
  needs: [login],
  caches: [npmCache, { variable: 'YARN_GLOBAL_FOLDER', usual: '.yarn/berry', parts: '.' }],
  clearsCaches: /^(?:cache clean|store prune)/,
  prints: { only: /^(?:list|info|outdated|why)(?: |$)/ },
}

const bunCache: Cache = { variable: 'BUN_INSTALL', usual: '.bun', parts: 'install/cache' }

export const bun: Program = {
  names: 'bun',
  hasSubcommands: true,
  runs: {
    ...{ folderOption: '--cwd', installed: 'x', runsInstalledDirectly: true, code: 'script' },
    ...{ scripts: scriptsOf('bun'), servers: /^(?:.*[\s/\\])?server\.[cm]?[jt]s(?:\s|$)/i },
  },
  changes: { files: noFiles, lasting: { remote: publishing }, newProjects },
  sends,
  needs: [login],
  caches: [bunCache],
}

export const npx: Program = {
  names: 'npx',
  runs: { command: { valued: '-p --package' } },
  changes: { files: noFiles },
  caches: [npmCache],
}

export const bunx: Program = {
  names: 'bunx',
  runs: { command: { valued: '-p --package' } },
  caches: [bunCache],
}

const installing = new Set('install i ci add'.split(' '))
const shortNames = new Set('test start stop restart'.split(' '))

function scriptsOf(manager: string) {
  return (args: readonly ShellWord[], read: ReadProjectFile): string[] => {
    const words = args.map(({ text }) => text).filter((text) => !text.startsWith('-'))
    return packageScripts(scriptCalled(manager, words), read)
  }
}

function scriptCalled(
  manager: string,
  [first = manager === 'yarn' ? 'install' : '', second]: string[],
): string | undefined {
  if (/^(?:run|run-script|rum|urn)$/.test(first)) return second
  if (first === 't' || first === 'tst') return 'test'
  if (installing.has(first)) return 'install'
  // The other package managers run any script without `run`.
  return shortNames.has(first) || manager !== 'npm' ? first : undefined
}

/** Returns the commands of a package script, and those that run before and after it. */
export function packageScripts(called: string | undefined, read: ReadProjectFile): string[] {
  const scripts = called ? parseRecord(read('package.json') ?? '')?.scripts : undefined
  if (!isRecord(scripts)) return []
  return [`pre${called}`, called!, `post${called}`, ...(called === 'install' ? ['prepare'] : [])]
    .map((name) => scripts[name])
    .filter((script) => typeof script === 'string')
}

async function globalFolders(): Promise<string[]> {
  const prefix = (await outputOf('npm', ['prefix', '-g'], 10_000)).trim()
  return prefix ? [join(prefix, 'lib/node_modules'), join(prefix, 'bin')] : []
}
