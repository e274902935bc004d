import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import { isSubPath } from '../../base/files/paths'
import { documentsFolder, homeFolder } from '../../base/program/appFolders'
import { readBeginning } from '../../workspace/files/readBeginning'
import { outputFolderName, SKIPPED_BY_TOOLS } from '../../workspace/folders/skippedFolders'
import { describeComponents } from './describeComponents'

/** Files that show the kind of a project and how it is built. */
const keyFiles =
  `package.json vite.config.ts vite.config.js index.html next.config.js tsconfig.json pyproject.toml
  requirements.txt Cargo.toml go.mod pom.xml build.gradle build.gradle.kts composer.json Gemfile Podfile
  Package.swift pubspec.yaml CMakeLists.txt Makefile README.md`.split(/\s+/)
const maxContextLength = 8000
/** Of a longer file, only the first `beginningLength` characters are included. */
const maxWholeLength = 5000
const beginningLength = 2500
const maxTreeDepth = 5
const maxTreeLines = 120
const maxLinesPerFolder = 40

/** Folders in the home folder that contain personal files, not a project. */
const personalFolderNames = ['Desktop', 'Documents', 'Downloads', 'Pictures', 'Music', 'Movies', 'Library']

/** Describes a folder for the model: its directory tree and, for a project, its settings and components. */
export async function exploreProjectContext(folder: string): Promise<string> {
  if (!folder || !isFolder(folder)) return ''
  // A personal folder isn't a project, so its first level is enough.
  if (isPersonalFolder(folder)) return withTitle([await describeTree(folder, 1)])
  const [files, tree, components] = await Promise.all([
    Promise.all(keyFiles.map((name) => describeKeyFile(folder, name))),
    describeTree(folder, maxTreeDepth),
    describeComponents(folder),
  ])
  let room = maxContextLength
  const sections = [tree, ...files, components].filter((text) => {
    const fits = text !== '' && text.length < room
    if (fits) room -= text.length
    return fits
  })
  return withTitle(sections)
}

function withTitle(sections: string[]): string {
  const text = sections.filter(Boolean).join('\n')
  return text ? `## 工作区里现有的内容\n${text}` : '工作区是空的。'
}

export function isPersonalFolder(folder: string): boolean {
  const home = homeFolder()
  const personal = [home, documentsFolder(), ...personalFolderNames.map((name) => join(home, name))]
  return personal.includes(resolve(folder))
}

async function describeKeyFile(folder: string, name: string): Promise<string> {
  const path = join(folder, name)
  if (!isSubPath(folder, path)) return '' // a cloned project may contain a link to the user's private files
  const text = await readBeginning(path, maxWholeLength + 1)
  if (text.length <= maxWholeLength) return text && `### 文件: ${name}\n\`\`\`\n${text}\n\`\`\``
  const lines = text.slice(0, beginningLength).split('\n').slice(0, -1)
  if (lines.length === 0) return '' // a single long line, as in minified files
  const rest = `（以上是前 ${lines.length} 行，后面还有；用 file-read 从第 ${lines.length + 1} 行读起）`
  return `### 文件: ${name}\n\`\`\`\n${lines.join('\n')}\n\`\`\`\n${rest}`
}

interface TreeFolder {
  path: string
  depth: number
  lines: (string | TreeFolder)[]
}

/** Lists the tree level by level, so that the line limit doesn't hide the upper folders of a large project. */
async function describeTree(folder: string, levels: number): Promise<string> {
  const root: TreeFolder = { path: folder, depth: 0, lines: [] }
  const branches = [root]
  let room = maxTreeLines
  for (const branch of branches) {
    if (room <= 0) break
    const { path, depth, lines } = branch
    const entries = await entriesOf(path)
    const shown = entries.slice(0, Math.min(room, maxLinesPerFolder))
    room -= shown.length
    const indent = '  '.repeat(depth)
    for (const entry of shown) {
      const isFolder = entry.isDirectory()
      lines.push(`${indent}${isFolder ? '📁' : '📄'} ${entry.name}${isFolder ? '/' : ''}`)
      if (!isFolder || depth + 1 === levels) continue
      const below: TreeFolder = { path: join(path, entry.name), depth: depth + 1, lines: [] }
      lines.push(below)
      branches.push(below)
    }
    if (entries.length > shown.length) lines.push(`${indent}…（还有 ${entries.length - shown.length} 项）`)
  }
  const tree = linesOf(root)
  return tree.length > 0 ? `### 项目目录结构\n\`\`\`\n${tree.join('\n')}\n\`\`\`` : ''
}

function linesOf({ lines }: TreeFolder): string[] {
  return lines.flatMap((line) => (typeof line === 'string' ? line : linesOf(line)))
}

const compareNames = new Intl.Collator().compare

/** Returns the entries of a folder that the agent's searches include: folders, files, and finished documents last. */
export async function entriesOf(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const rank = (entry: Dirent) => (entry.name === outputFolderName ? 2 : entry.isDirectory() ? 0 : 1)
  return entries
    .filter(({ name }) => name === outputFolderName || !(name.startsWith('.') || SKIPPED_BY_TOOLS.has(name)))
    .sort((a, b) => rank(a) - rank(b) || compareNames(a.name, b.name))
}
