import { isInOutputFolder } from '../../../fileTypes/paths'

/** Too much else lies there. */
const BROAD_NAMES = new Set(
  'Users home Desktop Documents Downloads tmp var etc usr opt Library'
    .split(' ')
    .map((name) => name.toLowerCase()),
)

/** The folders in which files lie. A finished document's place was not chosen by anybody. */
export function foldersOfFiles(paths: readonly string[]): string[] {
  const folders = paths
    .filter((path) => !isInOutputFolder(path))
    .map((path) => path.replaceAll('\\', '/').replace(/\/[^/]*$/, ''))
  return [...new Set(folders)]
}

/** The one folder that holds them all, unless it is one in which everything lies. */
export function commonFolder(folders: readonly string[]): string | undefined {
  const [first = '', ...others] = folders.map((folder) => folder.split('/'))
  if (!first) return undefined
  const length = others.reduce((length, folder) => {
    const differs = first.findIndex((name, at) => name !== folder[at])
    return differs < 0 ? length : Math.min(length, differs)
  }, first.length)
  const common = first.slice(0, length)
  return isTooBroad(common.filter(Boolean)) ? undefined : common.join('/')
}

function isTooBroad(names: string[]): boolean {
  const isUsers = /^(?:users|home|[a-z]:)$/i.test(names[0] ?? '')
  return names.length === 0 || (isUsers && names.length <= 3) || BROAD_NAMES.has(names.at(-1)!.toLowerCase())
}
