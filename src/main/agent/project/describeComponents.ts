/*
 * Follows imports two levels down from the first entry file found and lists each file with its
 * export signatures. A set of known paths runs through both levels, so a file is listed at the
 * level where it is first taken.
 */
import { join, relative } from 'node:path'
import { isFile } from '../../base/files/fileEntry'
import { isSubPath } from '../../base/files/paths'
import { readBeginning } from '../../workspace/files/readBeginning'
import { importedFiles } from '../../workspace/locate/importedFiles'
import { extractExportSignatures } from './extractExportSignatures'

/**
 * Order is priority: src/main.tsx comes first, and src/App.vue counts only if no main or index
 * file exists.
 */
const entryFiles = ['main', 'index', 'App'].flatMap((name) =>
  (name === 'App' ? ['.tsx', '.vue', '.jsx', '.js'] : ['.tsx', '.ts', '.jsx', '.js']).map(
    (ending) => `src/${name}${ending}`,
  ),
)

const scannedLength = 4000
const maxChildren = 15
const scannedChildren = 3
const maxImportsOfChild = 5
const maxGrandchildren = 12

/** Describes the files that a project's entry file imports, and the files that these import, each with its exports. */
export async function describeComponents(folder: string): Promise<string> {
  const entry = entryFiles
    .map((name) => join(folder, name))
    .find((path) => isFile(path) && isSubPath(folder, path))
  if (!entry) return ''
  const known = new Set([entry])
  const children = await newImportsOf(folder, entry, maxChildren, known)
  const grandchildren: string[] = []
  // One child after another, because each call reads and extends known. Three children with five
  // imports each give up to 15 files, of which 12 are described.
  for (const child of children.slice(0, scannedChildren))
    grandchildren.push(...(await newImportsOf(folder, child, maxImportsOfChild, known)))
  const lines = await Promise.all([
    ...children.map((path) => describe(folder, path, '  ')),
    ...grandchildren.slice(0, maxGrandchildren).map((path) => describe(folder, path, '      ')),
  ])
  if (lines.length === 0) return ''
  const heading = '## 入口文件引用的模块'
  return [heading, `入口文件: ${relative(folder, entry)}`, ...lines].join('\n')
}

async function newImportsOf(
  folder: string,
  file: string,
  limit: number,
  known: Set<string>,
): Promise<string[]> {
  const imported = importedFiles(file, await readBeginning(file, scannedLength))
  // Filtering before the cut keeps known files and files outside the folder from using up the
  // limit.
  const taken = imported.filter((path) => !known.has(path) && isSubPath(folder, path)).slice(0, limit)
  // Files beyond the limit aren't marked, so a later file that imports them can still bring them
  // in.
  for (const path of taken) known.add(path)
  return taken
}

async function describe(folder: string, path: string, indent: string): Promise<string> {
  const signatures = await extractExportSignatures(path)
  return [`${indent}└─ ${relative(folder, path)}`, ...signatures].join('\n')
}
