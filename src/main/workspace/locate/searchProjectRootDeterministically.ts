import { readdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import { isMetaOrLogDir } from './isMetaOrLogDir'

const markers =
  `pyproject.toml requirements.txt go.mod Cargo.toml pom.xml build.gradle .git src source`.split(' ')
const absolutePath = /\/(?:[\w.-]+\/){2,}[\w.-]*/g

interface SearchedRoot {
  /** A folder of logs or notes in which the agent has ended up. */
  wrongDir: string
  conversationText: string
}

/** The likeliest project among the folders that a conversation names and those around the wrong one. */
export async function searchProjectRootDeterministically(search: SearchedRoot): Promise<string | undefined> {
  const scores = new Map<string, number>()
  const sight = async (path: string, worth: number) => {
    const score = await projectScore(path)
    if (score > 0) scores.set(path, Math.max(scores.get(path) ?? 0, score + worth))
  }
  const named = new Set((search.conversationText.match(absolutePath) ?? []).map((path) => resolve(path)))
  for (const path of named) await sight(path, 3)
  const around = outsideMetaFolders(search.wrongDir)
  await sight(around, 1)
  for (const path of await entriesOf(around)) {
    await sight(path, 2)
    if (isFolder(path) && !isMetaOrLogDir(path))
      for (const inner of await entriesOf(path)) await sight(inner, 1)
  }
  const [best] = [...scores].sort(([a, scoreA], [b, scoreB]) => scoreB - scoreA || a.length - b.length)
  return best?.[0]
}

/** Whether a folder holds what projects begin with. */
export async function isProject(folder: string): Promise<boolean> {
  return (await projectScore(folder)) > 0
}

async function projectScore(folder: string): Promise<number> {
  if (isMetaOrLogDir(folder) || !isFolder(folder)) return 0
  const names: string[] = await readdir(folder).catch(() => [])
  return (names.includes('package.json') ? 3 : 0) + (markers.some((name) => names.includes(name)) ? 1 : 0)
}

function outsideMetaFolders(folder: string): string {
  let path = resolve(folder)
  while (isMetaOrLogDir(path) && dirname(path) !== path) path = dirname(path)
  return path
}

async function entriesOf(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => []) // gone, or not for this user
  return names.map((name) => join(folder, name))
}
