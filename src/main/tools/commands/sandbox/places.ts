import { existsSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isFolder } from '../../../base/files/fileEntry'
import { isNamedInside, isSubPath, realPathOf } from '../../../base/files/paths'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { homeFolder, ownOutputFolder, userDataFolder } from '../../../base/program/appFolders'
import { isOffLimits } from '../../../workspace/folders/pathRules'
import { readTextOf } from '../projectFiles'

const inHome = (names: string) => names.split(' ').map((name) => join(homeFolder(), name))

/** Keys, passwords and the profiles of browsers: nobody's business but the user's. */
const secrets = [
  '.ssh .gnupg .aws .azure .kube .password-store .config/gcloud .config/op .local/share/keyrings',
  '.mozilla .thunderbird .config/google-chrome .config/chromium .config/microsoft-edge',
  '.config/BraveSoftware .config/vivaldi .config/opera',
].join(' ')

/** The folders of the user that commands can't read unless the user opens them. */
export const secretFolders = () => inHome(secrets).map(realPathOf)

/** The same with those that nobody can open. */
export const closedFolders = () => [...secretFolders(), realPathOf(userDataFolder())]

/** What lies in a closed folder and is for everyone. */
export const sharedFolders = () => [realPathOf(ownOutputFolder())]

/** The secret folder in which a path lies. */
export function secretFolderOf(path: string): string | undefined {
  return secretFolders().find((folder) => isSubPath(folder, path))
}

/** What must be opened so that commands can use a path outside; undefined for what nobody can open to them. */
export function placeToOpen(path: string): { use: 'reads' | 'changes'; place: string } | undefined {
  if (isOffLimits(path)) return undefined
  const secret = secretFolderOf(path)
  // A command that could write there would let others sign in.
  if (secret) return { use: basename(secret) === '.ssh' ? 'reads' : 'changes', place: secret }
  let place = path
  while (!existsSync(dirname(place))) place = dirname(place)
  if (existsSync(place)) return { use: 'changes', place }
  if (!isSubPath(dirname(place), homeFolder())) return { use: 'changes', place: dirname(place) }
  const isFolder = place !== path && !place.endsWith('/')
  return { use: 'changes', place: isFolder ? `${place}/` : place }
}

/**
 * What programs keep for the next time: the variable that moves it, where it usually lies in the home folder, and the
 * parts that are data. Folders with programs are none of it: the user would run later what was planted there.
 */
const caches: [program: RegExp, variable: string, usual: string, parts: string][] = [
  [/^/, 'XDG_CACHE_HOME', '.cache', '.'],
  [/\b(?:npm|npx|yarn)\b/, 'npm_config_cache', '.npm', '.'],
  [/\bpnpm\b/, 'PNPM_HOME', '.local/share/pnpm', 'store'],
  [/\bpnpm\b/, 'XDG_STATE_HOME', '.local/state', 'pnpm'],
  [/\byarn\b/, 'YARN_GLOBAL_FOLDER', '.yarn/berry', '.'],
  [/\bbunx?\b/, 'BUN_INSTALL', '.bun', 'install/cache'],
  [/\bcargo\b/, 'CARGO_HOME', '.cargo', 'registry git'],
  [/\bgo\b/, 'GOPATH', 'go', 'pkg'],
  [/\bgradlew?\b/, 'GRADLE_USER_HOME', '.gradle', 'caches wrapper daemon native notifications .tmp'],
  [/\bmvnw?\b/, '', '.m2', 'repository wrapper'],
  [/\bdotnet\b/, 'NUGET_PACKAGES', '.nuget/packages', '.'],
  [/\bdotnet\b/, 'XDG_DATA_HOME', '.local/share', 'NuGet'],
  [/chrom/, 'XDG_CONFIG_HOME', '.config', 'chromium-headless google-chrome-headless'],
  [/\bdocker\b/, 'DOCKER_CONFIG', '.docker', 'buildx'],
  [/\bcomposer\b/, 'COMPOSER_HOME', '.composer', 'cache'],
  [/\b(?:flutter|dart)\b/, 'PUB_CACHE', '.pub-cache', 'hosted git _temp'],
]
/** Locks and notes that lie beside a cache, and what programs note about their updates. */
const notes = '.cargo/.package-cache .cargo/.package-cache-mutate .cargo/.global-cache .config/configstore'

/** The caches, made where a program that the text names has none yet: no right can be given for what isn't there. */
export function cacheFolders(text: string): string[] {
  const folders = caches.flatMap(([program, variable, usual, parts]) => {
    const top = process.env[variable] || join(homeFolder(), usual)
    const all = parts.split(' ').map((part) => join(top, part))
    if (program.test(text)) for (const folder of all) makeFolder(folder)
    return all
  })
  return [...folders, ...inHome(notes)].filter((path) => existsSync(path))
}

/** A read-only home folder gets none: the program says so itself. */
function makeFolder(path: string): void {
  try {
    mkdirSync(path, { recursive: true })
  } catch {
    // The program that wants it tells why.
  }
}

/** Has programs keep to places that they may use, in the environment of a command with this text. */
export function placeSettings(text: string, folder: string): Record<string, string> {
  return {
    ...(/\bpnpm\b/.test(text) && packageStore(folder)),
    // Its usual profile holds macros, which run whenever the user opens a document.
    ...(/office/.test(text) && {
      UserInstallation: pathToFileURL(privateTempFolder('office-profile')).href,
    }),
  }
}

/**
 * pnpm tries out where its store can lie, in the folder of its programs, and else makes one in the project. Told, it
 * needn't; the user may have told it another place.
 */
function packageStore(folder: string): Record<string, string> {
  const settings = [
    ...[join(folder, '.npmrc'), join(folder, 'pnpm-workspace.yaml')],
    ...inHome('.npmrc .config/pnpm/rc'),
  ]
  if (settings.some((file) => /store-?dir/i.test(readTextOf(file)))) return {}
  const store = join(process.env.PNPM_HOME || join(homeFolder(), '.local/share/pnpm'), 'store')
  return { npm_config_store_dir: store, pnpm_config_store_dir: store }
}

const devices = 'null zero full random urandom tty ptmx pts shm dri kvm fuse nvidia0 nvidiactl nvidia-uvm'

/** Places that belong to no one, and hold nothing for long. */
export const temporaryPlaces = () => [
  ...[tmpdir(), '/tmp', '/var/tmp'],
  ...devices.split(' ').map((name) => `/dev/${name}`),
  // There root changes the settings of the whole system.
  ...(process.getuid?.() === 0 ? [] : ['/proc']),
]

/** The data of the repositories to which a folder belongs: a commit changes them, wherever in the project one works. */
export function repositoryFolders(folder: string): string[] {
  const found: string[] = []
  for (let place = resolve(folder); dirname(place) !== place; place = dirname(place)) {
    const entry = join(place, '.git')
    const data = isFolder(entry) ? entry : mainRepositoryOf(entry)
    if (data) found.push(data)
  }
  return found.filter((path) => !isNamedInside(folder, path))
}

/** A worktree names the repository that it belongs to. Only one that names it, too, is believed. */
function mainRepositoryOf(worktreeFile: string): string | undefined {
  const data = /^gitdir: (.+)/.exec(readTextOf(worktreeFile))?.[1]
  if (!data || !isAbsolute(data)) return undefined
  return readTextOf(join(data, 'gitdir')).trim() === worktreeFile ? dirname(dirname(data)) : undefined
}
