import { dirname, isAbsolute, relative, sep } from 'node:path'
import { domainToUnicode } from 'node:url'
import { homeFolder } from '../../base/program/appFolders'
import { isNamedInside, isSubPath } from '../../base/files/paths'
import { literalPattern } from '../../base/text/literalPattern'
import { environment } from '../commands/reach/namedPaths'
import { nameInFolder } from '../registry/consentToDelete'
import type { Permissions, Reach, Sending } from '../registry/types'
import { canBeWorkspace } from '../../workspace/folders/pathRules'

/** The places that a task may use without a question. */
export interface KnownPlaces {
  /** The user's own words, and the addresses in their settings. What files, pages and tools say is none of it. */
  said: readonly string[]
  /** The repositories to which the project could be pushed when the task began. */
  repositories: readonly string[]
  permissions: Permissions
  workspace: string
}

export interface ReachQuestion {
  reason: string
  permits: Pick<Permissions, 'reads' | 'hosts'>
}

/** What the user is asked before a call reads their files outside or sends something; nothing where all is known. */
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
    permits: { reads: places, hosts },
  }
}

function mayRead(path: string, { said, permissions: { reads, changes }, workspace }: KnownPlaces): boolean {
  if ([...reads, ...changes].some((allowed) => isSubPath(allowed, path))) return true
  const names = [path, shownPath(path, workspace)].flatMap(withFoldersAbove)
  return said.some((text) => names.some((name) => stands(name, text, '[/.][\\w.-]*\\w')))
}

/** "/a", "/a/b" and "/a/b/c", but not the home folder itself. */
function withFoldersAbove(path: string): string[] {
  const above = dirname(path)
  return above === path || isNamedInside(above, homeFolder()) || above === '~'
    ? [path]
    : [path, ...withFoldersAbove(above)]
}

/** Whoever has allowed one file of a folder is asked for the folder next, and then no more. */
function placeOf(path: string, { permissions: { reads } }: KnownPlaces): string {
  const folder = dirname(path)
  return canBeWorkspace(folder) && reads.some((allowed) => dirname(allowed) === folder) ? folder : path
}

function maySend({ to, what = [], isAlwaysAsked }: Sending, known: KnownPlaces): boolean {
  const { said, repositories, permissions, workspace } = known
  if (permissions.hosts.includes(to)) return true
  if (isAlwaysAsked || what.some((path) => isSecret(shownPath(path, workspace), said))) return false
  const isRepository = to.includes('/')
  if (repositories.some((address) => (isRepository ? address === to : address.startsWith(`${to}/`))))
    return true
  const host = to.replace(/\/.*/, '')
  const names = isRepository
    ? [to, to.replace('/', ':')]
    : [to, domainToUnicode(to), `www.${to}`, to.replace(/^www\./, '')]
  return said.some(
    (text) =>
      names.some((name) => name !== '' && stands(name, text, '\\.(?!git\\b)\\w')) ||
      // A host alone stands for all of its repositories, the address of one for no other.
      (isRepository && stands(host, text, '[./:]\\w')),
  )
}

/** Whether a text holds a name as a whole, not as a part of a longer one, which goes on with `more`. */
function stands(name: string, text: string, more: string): boolean {
  return new RegExp(`(?<![\\w.-]|[\\w.~-]/)${literalPattern(name)}(?![\\w-]|${more})`, 'i').test(text)
}

/** Whoever names a host for their report doesn't mean `.env`. */
const isSecret = (name: string, said: readonly string[]) =>
  (name === environment || /(?:^|[/\\])\.[^./\\]/.test(name)) && !said.some((text) => text.includes(name))

function shownPath(path: string, workspace: string): string {
  if (!isAbsolute(path)) return path
  const home = homeFolder()
  if (workspace && isNamedInside(workspace, path)) return nameInFolder(path, workspace)
  return isNamedInside(home, path)
    ? ['~', ...relative(home, path).split(sep)].filter(Boolean).join('/')
    : path
}

function listed(names: readonly string[]): string {
  return names.length > 3 ? `${names.slice(0, 3).join('、')} 等 ${names.length} 处` : names.join('、')
}
