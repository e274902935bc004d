import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { documentsFolder, homeFolder } from '../../../base/program/appFolders'
import { readBeginning } from '../../../workspace/files/readBeginning'
import { SKIPPED_BY_TOOLS } from '../../../workspace/folders/skippedFolders'
import { describeComponents } from './describeComponents'

const keyFiles =
  `package.json vite.config.ts vite.config.js index.html next.config.js tsconfig.json pyproject.toml
  requirements.txt Cargo.toml go.mod`.split(/\s+/)
const keyFileLength = 2500
const treeDepth = 5
const treeLines = 120

/** Folders that hold everything a user has, and no project. */
const ownFolders = ['Desktop', 'Documents', 'Downloads', 'Pictures', 'Music', 'Movies', 'Library']

/** What a project looks like: its settings, its folders, its components. Empty where there is none. */
export async function exploreProjectContext(folder: string): Promise<string> {
  if (!folder || !isFolder(folder) || isPersonalFolder(folder)) return ''
  const [files, tree, components] = await Promise.all([
    Promise.all(keyFiles.map((name) => describeKeyFile(folder, name))),
    describeTree(folder),
    describeComponents(folder),
  ])
  const sections = [...files, tree, components].filter(Boolean)
  if (sections.length === 0) return ''
  return `## 项目真实结构（请基于此规划，勿凭空假设文件位置）\n${sections.join('\n')}`
}

function isPersonalFolder(folder: string): boolean {
  const home = homeFolder()
  const personal = [home, documentsFolder(), ...ownFolders.map((name) => join(home, name))]
  return personal.includes(resolve(folder))
}

async function describeKeyFile(folder: string, name: string): Promise<string> {
  const text = await readBeginning(join(folder, name), keyFileLength)
  return text && `### 文件: ${name}\n\`\`\`\n${text}\n\`\`\``
}

async function describeTree(folder: string): Promise<string> {
  const lines: string[] = []
  await addTree(folder, 0, lines)
  return lines.length > 0 ? `### 项目目录结构（前两层）\n\`\`\`\n${lines.join('\n')}\n\`\`\`` : ''
}

async function addTree(folder: string, depth: number, lines: string[]): Promise<void> {
  for (const entry of await entriesOf(folder)) {
    if (lines.length === treeLines) return
    const isFolder = entry.isDirectory()
    lines.push(`${'  '.repeat(depth)}${isFolder ? '📁' : '📄'} ${entry.name}${isFolder ? '/' : ''}`)
    if (isFolder && depth + 1 < treeDepth) await addTree(join(folder, entry.name), depth + 1, lines)
  }
}

const inOrder = new Intl.Collator().compare

/** Folders first. */
async function entriesOf(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const rank = (entry: Dirent) => (entry.isDirectory() ? 0 : 1)
  return entries
    .filter(({ name }) => !name.startsWith('.') && !SKIPPED_BY_TOOLS.has(name))
    .sort((a, b) => rank(a) - rank(b) || inOrder(a.name, b.name))
}
