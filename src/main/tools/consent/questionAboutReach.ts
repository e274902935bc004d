import { dirname, isAbsolute } from 'node:path'
import { domainToUnicode } from 'node:url'
import { homeFolder } from '../../base/program/appFolders'
import { isNamedInside, isSubPath, shortPath } from '../../base/files/paths'
import { literalPattern } from '../../base/text/literalPattern'
import { environment } from '../commands/reach/namedPaths'
import { nameInFolder } from '../registry/consentToDelete'
import type { Permissions, Reach, Sending } from '../registry/types'
import { canBeWorkspace } from '../../workspace/folders/pathRules'

/** The files and hosts that a task may access without asking. */
export interface KnownPlaces {
  /** The user's own messages and the URLs in their settings, but no text from files, pages or tools. */
  said: readonly string[]
  /** The remote repositories of the project at the start of the task. */
  repositories: readonly string[]
  permissions: Permissions
  workspace: string
}

export interface ReachQuestion {
  reason: string
  permits: Pick<Permissions, 'reads' | 'hosts'>
}

/**
 * Returns the question to ask before a call reads the user's files outside of the workspace or sends data. Returns
 * undefined if the user has mentioned or allowed all of it.
 */
export function questionAboutReach({ reads, sends }: Reach, known: KnownPlaces): ReachQuestion | undefined {
  const { workspace } = known
  const shown = (path: string) => shownPath(path, workspace)
  const places = [
    ...new Set(reads.filter((path) => !mayRead(path, known)).map((path) => placeOf(path, known))),
  ]
  const open = sends.filter((sending) => !maySend(sending, known))
  const hosts = [...new Set(open.map(({ to }) => to))]
  const read = places.length > 0 && `读取工作区以外的 ${listed(places.map(shown))}`
  const what = [...new Set(open.flatMap(({ what = [] }) => what))].filter((path) => !places.includes(path))
  const sent =
    hosts.length > 0 && `把${what.length > 0 ? ` ${listed(what.map(shown))} ` : '内容'}发到 ${listed(hosts)}`
  if (!read && !sent) return undefined
  const reason = `会${[read, sent].filter(Boolean).join('，并')}`
  return {
    reason: reason.replace(/(?<=\p{Script=Han}) (?=\p{Script=Han})/gu, ''),
    permits: {
      reads: places,
      hosts: [...hosts, ...open.flatMap((sending) => secretSendings(sending, known))],
    },
  }
}

/** Whether a command may connect to a host without asking: the user has named or allowed it. */
export function mayConnectTo(host: string, known: KnownPlaces): boolean {
  const { permissions, repositories } = known
  // Consent to use a repository or a service includes the connections that this needs.
  const isCovered = (place: string) =>
    place === host || place.startsWith(`${host}/`) || host.split('.').at(-2) === place
  return [...permissions.hosts, ...repositories].some(isCovered) || maySend({ to: host }, known)
}

function mayRead(path: string, { said, permissions: { reads, changes }, workspace }: KnownPlaces): boolean {
  if ([...reads, ...changes].some((allowed) => isSubPath(allowed, path))) return true
  const names = [path, shownPath(path, workspace)].flatMap(withFoldersAbove)
  return said.some((text) => names.some((name) => containsName(name, text, longerPath)))
}

/** Matches how a path continues that lies in a folder, or has an extension. */
const longerPath = '[/.][\\w.-]*\\w|/[.-]*\\p{L}'

/** Returns a path and the folders that contain it, except for the home folder. */
function withFoldersAbove(path: string): string[] {
  const above = dirname(path)
  return above === path || isNamedInside(above, homeFolder()) || above === '~'
    ? [path]
    : [path, ...withFoldersAbove(above)]
}

/** Returns the path to ask about, which is the whole folder if the user has already allowed another file in it. */
function placeOf(path: string, { permissions: { reads } }: KnownPlaces): string {
  const folder = dirname(path)
  return canBeWorkspace(folder) && reads.some((allowed) => dirname(allowed) === folder) ? folder : path
}

function maySend({ to, what = [], isAlwaysAsked }: Sending, known: KnownPlaces): boolean {
  const { said, repositories, permissions } = known
  const secrets = secretSendings({ to, what }, known)
  if (permissions.hosts.includes(to)) return secrets.every((secret) => permissions.hosts.includes(secret))
  if (isAlwaysAsked || secrets.length > 0) return false
  const isRepository = to.includes('/')
  if (repositories.includes(to)) return true // the rest of its site belongs to others
  const host = to.replace(/\/.*/, '')
  const names = isRepository
    ? [to, to.replace('/', ':')]
    : [to, domainToUnicode(to), `www.${to}`, to.replace(/^www\./, '')]
  // Names such as "README.md" and "install.sh" are also possible hosts.
  const addresses = fileEndings.test(to)
    ? said.map((text) => (text.match(/\w:\/\/\S+/g) ?? []).join(' '))
    : said
  return addresses.some(
    (text) =>
      names.some((name) => name !== '' && containsName(name, text, '\\.(?!git\\b)\\w')) ||
      // Mentioning only the host allows all of its repositories.
      (isRepository && containsName(host, text, '[./:]\\w')),
  )
}

const fileEndings = /\.(?:md|sh|py|rs|pl|pm|ps|cc|so|mk|ml|tf|zip|mov)$/

/** Returns the permissions that hidden files need in addition, because a host that may receive data isn't trusted. */
function secretSendings({ to, what = [] }: Sending, { said, workspace }: KnownPlaces): string[] {
  const names = what.map((path) => shownPath(path, workspace))
  return names.filter((name) => isSecret(name, said)).map((name) => `${to} ← ${name}`)
}

/** Whether a text contains a name that isn't part of a longer one. `more` matches how a longer name would continue. */
function containsName(name: string, text: string, more: string): boolean {
  return new RegExp(`(?<![\\w.-]|[\\w.~-]/)${literalPattern(name)}(?![\\w-]|${more})`, 'iu').test(text)
}

/** Whether a file is hidden and the user hasn't mentioned it. Mentioning a host doesn't allow sending such a file. */
const isSecret = (name: string, said: readonly string[]) =>
  (name === environment || /(?:^|[/\\])\.[^./\\]/.test(name)) && !said.some((text) => text.includes(name))

/** Returns a path as shown to the user: relative to the workspace, or with `~` for the home folder. */
export function shownPath(path: string, workspace: string): string {
  if (!isAbsolute(path)) return path
  if (workspace && isNamedInside(workspace, path)) return nameInFolder(path, workspace)
  return shortPath(path)
}

function listed(names: readonly string[]): string {
  return names.length > 3 ? `${names.slice(0, 3).join('、')} 等 ${names.length} 处` : names.join('、')
}
