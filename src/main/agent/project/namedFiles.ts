import { existsSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { isFile } from '../../base/files/fileEntry'
import { expandHomePath, isNamedInside } from '../../base/files/paths'
import { findFilesNamed } from '../../workspace/locate/findFilesNamed'
import { fileWithLongestEnding } from '../../workspace/locate/projectFileFor'

interface NamedFiles {
  /** The files that are certainly meant, with the line that the goal names. */
  files: Map<string, number | undefined>
  /** By the name in the goal, all files that it fits, if there are several. */
  namesakes: Map<string, string[]>
}

/** Matches a file name with an extension, optionally followed by a line number, also as in Python's stack traces. */
const fileMention =
  /([^\s"'`“”「」<>|*?，。；：！？、（）()]{0,300}\.[A-Za-z][A-Za-z0-9]*)(?:(?::|", line )(\d{1,6}))?/g

/**
 * Finds the files that a goal mentions. A path is resolved in the workspace first. Otherwise it may omit its upper
 * folders, or have those of another machine, if exactly one file of the project fits.
 */
export async function filesNamedIn(goal: string, workspace: string): Promise<NamedFiles> {
  const mentions = [...goal.matchAll(fileMention)].map(([, named = '', line]) => {
    const names = possibleNames(expandHomePath(named.replaceAll('\\', '/')))
    const existing = names.find((name) => isFile(resolve(workspace, name)))
    return { names, existing, line: line ? Number(line) : undefined }
  })
  const isComplete = ({ existing }: (typeof mentions)[number]) => existing?.includes('/')
  const searched = mentions.filter((mention) => !isComplete(mention)).flatMap(({ names }) => names)
  const found =
    searched.length > 0
      ? await findFilesNamed(
          searched.map((name) => basename(name)),
          workspace,
        )
      : undefined
  const fitting = (name: string): string[] => {
    const all = found?.get(basename(name)) ?? []
    if (!isForeign(name, workspace)) return all.filter((path) => path.endsWith(sep + join(name)))
    const meant = fileWithLongestEnding(name, all, workspace)
    return meant ? [meant] : all
  }
  const named: NamedFiles = { files: new Map(), namesakes: new Map() }
  for (const mention of mentions) {
    const { names, existing, line } = mention
    const name = isComplete(mention) ? undefined : names.find((name) => fitting(name).length > 0)
    const paths = name === undefined ? [] : fitting(name)
    if (name !== undefined && paths.length > 1) named.namesakes.set(name, paths)
    const path =
      existing === undefined ? (paths.length === 1 ? paths[0] : undefined) : resolve(workspace, existing)
    if (path) named.files.set(path, line ?? named.files.get(path))
  }
  return named
}

/** Whether a path comes from another machine. */
const isForeign = (path: string, workspace: string): boolean =>
  (isAbsolute(path) || /^[A-Za-z]:\//.test(path)) &&
  !isNamedInside(workspace, path) &&
  !existsSync(dirname(path))

/**
 * Returns the possible file names in a match. Chinese text often precedes a name without a space, so each Chinese
 * character may be the last one before the name.
 */
function possibleNames(named: string): string[] {
  const starts = [...named.matchAll(/[\u4e00-\u9fff]/g)].map(({ index }) => index + 1).slice(0, 20)
  return [0, ...starts].map((start) => named.slice(start)).filter((name) => !name.startsWith('.'))
}

const maxNamesakes = 10

/** Lists files of the same name for the model, the most recently changed first. */
export function listNamesakes(name: string, paths: readonly string[], workspace: string): string {
  const changedAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
  const latest = paths
    .map((path) => ({ path, time: changedAt(path) }))
    .toSorted((a, b) => b.time - a.time)
    .slice(0, maxNamesakes)
  const heading = `工作区里有 ${paths.length} 个 ${name}，最近改过的在前：`
  return [heading, ...latest.map(({ path }) => `- ${relative(workspace, path).split(sep).join('/')}`)].join(
    '\n',
  )
}

/** If the goal may mean another file than the new one with the same name, returns a remark for the model. */
export async function remarkOnNewFile(path: string, goal: string, workspace: string): Promise<string> {
  if (!goal.includes(basename(path))) return ''
  const { namesakes } = await filesNamedIn(goal, workspace)
  const [name, paths = []] = [...namesakes].find(([, paths]) => paths.includes(path)) ?? []
  const others = paths.filter((other) => other !== path)
  return name && others.length > 0
    ? `这是一个新文件。原来就有同名的，用户说的若是其中一个，请改那一个，并删除新文件。\n${listNamesakes(name, others, workspace)}`
    : ''
}
