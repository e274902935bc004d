import { existsSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isFolder } from '../../../base/files/fileEntry'
import { isNamedInside, isSubPath, realPathOf } from '../../../base/files/paths'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { homeFolder, ownOutputFolder, userDataFolder } from '../../../base/program/appFolders'
import { isOffLimits } from '../../../workspace/folders/pathRules'
import { programs } from '../programs/programs'
import { readTextOf } from '../projectFiles'

const inHome = (names: string) => names.split(' ').map((name) => join(homeFolder(), name))

/** Folders with keys, logins, browser profiles, mail, chats and wallets. */
const secrets = [
  '.ssh .gnupg .aws .azure .kube .password-store .config/gcloud .config/op .local/share/keyrings',
  '.local/share/kwalletd .config/keepassxc .config/1Password .config/Bitwarden',
  '.config/gh .config/glab-cli .config/netlify .local/share/com.vercel.cli .config/.wrangler .fly .config/doctl',
  '.config/rclone .aliyun .tccli',
  '.mozilla .thunderbird .config/google-chrome .config/chromium .config/microsoft-edge',
  '.config/BraveSoftware .config/vivaldi .config/opera',
  '.var/app snap/firefox snap/chromium snap/brave snap/opera snap/thunderbird snap/telegram-desktop snap/slack',
  'snap/discord snap/signal-desktop .local/share/evolution .config/evolution .local/share/geary Maildir',
  '.local/share/TelegramDesktop .config/Signal .config/Slack .config/discord .config/Element .config/QQ .xwechat',
  '.bitcoin .ethereum .electrum .monero .config/solana .config/Exodus',
].join(' ')

/** Files with passwords, and with what the user has typed. */
const secretFiles = [
  '.npmrc .netrc .git-credentials .config/git/credentials .config/hub .pgpass .my.cnf .pypirc .s3cfg .ossutilconfig',
  '.bash_history .zsh_history .local/share/fish/fish_history .python_history .node_repl_history .psql_history',
  '.mysql_history .sqlite_history .rediscli_history',
].join(' ')

/** Whether a path is such a file. Many programs try to read them without need. */
export const isSecretFile = (path: string): boolean => inHome(secretFiles).map(realPathOf).includes(path)

/** Returns the user's folders and files that commands can't read without consent. */
const secretFolders = () => inHome(`${secrets} ${secretFiles}`).map(realPathOf)

/** Returns all folders that commands can't read, including those for which the user can't give consent. */
export const closedFolders = () => withoutTemporary([...secretFolders(), realPathOf(userDataFolder())])

/** Removes the paths in temporary folders, which are open to all commands. Tests have a home folder there. */
export function withoutTemporary(paths: readonly string[]): string[] {
  const open = temporaryFolders().map(realPathOf)
  return paths.filter((path) => !open.some((folder) => isNamedInside(folder, path)))
}

/** Whether a folder contains a closed one. Then the sandbox gives access only to the existing files and folders in it. */
export function containsClosed(folder: string): boolean {
  const path = realPathOf(folder)
  return closedFolders().some((closed) => closed !== path && isNamedInside(path, closed))
}

/** Returns the parts of closed folders that commands may read. */
export const sharedFolders = () => [realPathOf(ownOutputFolder())]

/** Returns the secret folder that contains a path. */
export function secretFolderOf(path: string): string | undefined {
  return secretFolders().find((folder) => isSubPath(folder, path))
}

/**
 * Whether consent to change a file holds for one call only, because programs start later from what it contains: the
 * user's settings and installed programs, and git's settings and hooks.
 */
export function isForOneCall(path: string): boolean {
  if (/[\\/]\.git[\\/]/.test(path)) return true
  const inside = relative(homeFolder(), path)
  return inside.startsWith('.') && !inside.startsWith('..') && !secretFolderOf(path)
}

/**
 * Returns the folder for which consent is needed so that commands can use a path outside. Returns undefined if that
 * is never allowed.
 */
export function accessFor(path: string): { use: 'reads' | 'changes'; place: string } | undefined {
  if (isOffLimits(path)) return undefined
  const secret = secretFolderOf(path)
  // Commands never get write access to SSH keys, because they could allow others to sign in.
  if (secret) {
    const isExact = existsSync(secret) || isSecretFile(secret)
    return { use: basename(secret) === '.ssh' ? 'reads' : 'changes', place: isExact ? secret : `${secret}/` }
  }
  let place = path
  while (!existsSync(dirname(place))) place = dirname(place)
  if (existsSync(place)) return { use: 'changes', place }
  if (place !== path || path.endsWith('/')) return { use: 'changes', place: place.replace(/\/?$/, '/') }
  // Many programs write a temporary file beside the actual one. So they need their whole folder, but not a shared one.
  const folder = dirname(place)
  const isShared = isSubPath(folder, homeFolder()) || inHome('.config .local .local/share').includes(folder)
  return { use: 'changes', place: isShared ? place : folder }
}

/**
 * The caches of programs: the environment variable that sets the folder, its default in the home folder, and the
 * subfolders that contain only data. Folders with executable files are excluded, because the user could later run a
 * program that a command has changed.
 */
const caches: [program: RegExp, variable: string, usual: string, parts: string][] = [
  [/^/, 'XDG_CACHE_HOME', '.cache', '.'],
  [/^/, 'XDG_RUNTIME_DIR', '.cache', 'dconf'],
  ...programs.flatMap(({ names, caches = [] }) =>
    caches.map(({ variable, usual, parts }): [RegExp, string, string, string] => [
      new RegExp(`\\b(?:${names.replaceAll(' ', '|')})\\b`),
      ...([variable, usual, parts] as const),
    ]),
  ),
  [/\bcargo\b/, 'CARGO_HOME', '.cargo', 'registry git'],
  [/\bgo\b/, 'GOPATH', 'go', 'pkg'],
  [/\bgradlew?\b/, 'GRADLE_USER_HOME', '.gradle', 'caches wrapper daemon native notifications .tmp'],
  [/\bmvnw?\b/, '', '.m2', 'repository wrapper'],
  [/\bdotnet\b/, 'NUGET_PACKAGES', '.nuget/packages', '.'],
  [/\bdotnet\b/, 'XDG_DATA_HOME', '.local/share', 'NuGet'],
  [/chrom/, 'XDG_CONFIG_HOME', '.config', 'chromium-headless google-chrome-headless'],
  [/\bcomposer\b/, 'COMPOSER_HOME', '.composer', 'cache'],
  [/\b(?:flutter|dart)\b/, 'PUB_CACHE', '.pub-cache', 'hosted git _temp'],
]
/** Lock files next to the caches, and files in which programs store information about updates. */
const notes = '.cargo/.package-cache .cargo/.package-cache-mutate .cargo/.global-cache .config/configstore'

/**
 * Returns the existing cache folders. Creates those of the programs in the text, because permissions can only be given for
 * existing folders.
 */
export function cacheFolders(text: string): string[] {
  for (const folder of cacheFoldersOf(text)) makeFolder(folder)
  return [...new Set(caches.flatMap(foldersOf))].filter((path) => existsSync(path))
}

/** Returns the cache folders of the programs in a text. */
export const cacheFoldersOf = (text: string): string[] => [
  ...new Set(caches.filter(([program]) => program.test(text)).flatMap(foldersOf)),
]

function foldersOf([, variable, usual, parts]: (typeof caches)[number]): string[] {
  const top = process.env[variable] || join(homeFolder(), usual)
  return parts.split(' ').map((part) => join(top, part))
}

/** Returns small files beside the caches that programs change. */
export const cacheNotes = () => inHome(notes).filter((path) => existsSync(path))

/** Creates a folder. Failures are ignored, because the program that needs it will report them. */
function makeFolder(path: string): void {
  try {
    mkdirSync(path, { recursive: true })
  } catch {
    // Reported by the program that needs the folder.
  }
}

/** Returns environment variables that make the programs in a command use folders that they have access to. */
export function environmentSettings(text: string, folder: string): Record<string, string> {
  return {
    // Sessions of the user would run the commands outside of the sandbox, and the user's sessions could end up in it.
    ...{ TMUX: '', TMUX_TMPDIR: privateTempFolder('tmux'), STY: '', SCREENDIR: privateTempFolder('screen') },
    ...(/\bpnpm\b/.test(text) && packageStore(folder)),
    // The default profile contains macros, which would run whenever the user opens a document.
    ...(/office/.test(text) && {
      UserInstallation: pathToFileURL(privateTempFolder('office-profile')).href,
    }),
  }
}

/**
 * Sets the folder of pnpm's package store, unless the user has configured one. By default, pnpm tests where it can
 * create the store, and would create one in the project.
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

const temporaryFolders = () => [tmpdir(), '/tmp', '/var/tmp']

/** Returns the temporary folders and devices that all commands can use. */
export const temporaryPlaces = () => [
  ...temporaryFolders(),
  ...devices.split(' ').map((name) => `/dev/${name}`),
  // There, root could change the settings of the whole system.
  ...(process.getuid?.() === 0 ? [] : ['/proc']),
]

/**
 * Returns the git data of the repositories that contain a folder, because a commit changes it even if the folder is
 * only a part of the project.
 */
export function repositoryFolders(folder: string): string[] {
  const found: string[] = []
  for (let place = resolve(folder); dirname(place) !== place; place = dirname(place)) {
    const entry = join(place, '.git')
    const data = isFolder(entry) ? entry : mainRepositoryOf(entry)
    if (data) found.push(data)
  }
  return found.filter((path) => !isNamedInside(folder, path))
}

/**
 * Returns the main repository of a git worktree. Both have to refer to each other, because a project could contain a
 * wrong path.
 */
function mainRepositoryOf(worktreeFile: string): string | undefined {
  const data = /^gitdir: (.+)/.exec(readTextOf(worktreeFile))?.[1]
  if (!data || !isAbsolute(data)) return undefined
  return readTextOf(join(data, 'gitdir')).trim() === worktreeFile ? dirname(dirname(data)) : undefined
}
