import { readdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { isFile } from '../../../../base/files/fileEntry'
import type { ReadFile } from '../words/LineFiles'
import { readOptions } from '../words/readOptions'
import type { ShellWord } from '../words/ShellWord'
import type { CodeLanguage } from './codeTokens'

export interface CodeStart {
  text: string
  /** The folder in which relative imports start. */
  folder: string
  /** The absolute paths of files that are executed as well. */
  files?: readonly string[]
}

/** Enough for the tests or scripts of most projects. Larger ones aren't read completely, because that takes time. */
const maxFiles = 30

/** Returns the texts of the project's files that a program executes because they are imported, also by others. */
export function importedCode(
  { text, folder, files = [] }: CodeStart,
  language: CodeLanguage,
  readFile: ReadFile,
): string[] {
  if (language !== 'script' && language !== 'python') return []
  const texts: string[] = []
  // Paths that are added while the set is iterated are visited, too.
  const paths = new Set([...files, ...importsOf(text, folder, language)])
  for (const path of paths) {
    const imported = texts.length < maxFiles && isFile(path) ? readFile(path) : undefined
    if (imported === undefined) continue
    texts.push(imported)
    for (const next of importsOf(imported, dirname(path), language)) paths.add(next)
  }
  return texts
}

const endings = ['', '.js', '.ts', '.mjs', '.cjs', '.tsx', '.jsx', '/index.js', '/index.ts']

/** Returns the possible paths of the files that a code imports by a relative or absolute path. */
function importsOf(text: string, folder: string, language: CodeLanguage): string[] {
  if (language === 'python')
    return Array.from(text.matchAll(/(?:^|[;\n"'])\s*(?:from|import)\s+(\.*)([\w.]+)/g), ([, , name = '']) =>
      name.replaceAll('.', '/'),
    ).flatMap((name) => [`${name}.py`, `${name}/__init__.py`].map((path) => join(folder, path)))
  return Array.from(
    text.matchAll(/\b(?:from|import|require)\s*\(?\s*["'`](\.{0,2}\/[^"'`]+)["'`]/g),
    ([, path = '']) => path,
  ).flatMap((path) => endings.map((ending) => resolve(folder, path + ending)))
}

const testFile = /(?:^test.*\.py|_test\.py|\.(?:test|spec)\.[cm]?[jt]sx?)$/

/** Returns the test files that a test runner executes. */
export function testFilesOf(name: string, args: readonly ShellWord[], folder = ''): string[] {
  const words = args.map(({ text }) => text)
  const isRunner =
    /^(?:pytest|jest|vitest|mocha|ava)$/.test(name) ||
    (name === 'node' && words.includes('--test')) ||
    (/^python/.test(name) && words[0] === '-m' && /^(?:unittest|pytest)$/.test(words[1] ?? ''))
  if (!isRunner) return []
  const named = readOptions(args, { valued: '-m -t -k -c' }).operands.map(({ text }) => resolve(folder, text))
  return [...named, ...['', 'test', 'tests', 'src'].map((place) => join(folder, place))].flatMap(testsIn)
}

function testsIn(folder: string): string[] {
  try {
    const names = readdirSync(folder).filter((name) => testFile.test(name))
    return names.slice(0, maxFiles).map((name) => join(folder, name))
  } catch {
    return [] // it isn't a folder
  }
}
