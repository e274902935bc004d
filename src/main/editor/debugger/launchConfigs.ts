/*
 * Reads and extends the `launch.json` of a folder, and proposes configurations for folders without
 * one. Reading and adding both go through the same strict parser, which reports the line of a
 * syntax error. Additions are made as text edits, so comments and foreign fields survive.
 * Proposals come from `package.json` and the open file, and nothing is written for them.
 */
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { applyEdits, modify, parse, type ParseError } from 'jsonc-parser'
import type { DebugApi, LaunchConfig } from '../../../shared/hostApi/debug'
import { isRecord, listOf } from '../../../shared/record'
import { resultWith, failure } from '../../../shared/result'
import { ignoreMissing } from '../../base/files/fileEntry'
import { textOf } from '../../workspace/files/textFormat'
import { notePath } from '../../workspace/folders/ownNotes'
import { saveText } from '../../workspace/history/saveText'
import { fillVariables } from './launchVariables'

/** The configuration file. Users add comments to it, and other editors add their own fields. */
const fileOf = (folder: string) => join(folder, '.vscode', 'launch.json')
/**
 * Starting text for a folder without the file; the additions are then inserted into its empty
 * list.
 */
const emptyFile = '{\n  "version": "0.2.0",\n  "configurations": []\n}\n'
const formattingOptions = { insertSpaces: true, tabSize: 2 }
const offeredScripts = new Set(['start', 'dev', 'build', 'test'])

/**
 * Answers null if there is no file, and an error text if it can't be read or parsed.
 */
export async function readLaunchConfig(folder: string): ReturnType<DebugApi['readLaunchConfig']> {
  try {
    const text = await textAt(fileOf(folder))
    if (text === undefined) return null
    return { configurations: configsIn(text).map((config) => adaptConfig(config, folder)) }
  } catch (error) {
    return { error: failure(error).error }
  }
}

/** Adapts a configuration of another editor, in which every Node program is debugged. */
function adaptConfig(config: LaunchConfig, folder: string): LaunchConfig {
  // No open file is passed, so variables for it stay as written and are filled at the start.
  const read = fillVariables(config, { folder })
  const isDebugged = config.type === 'node' && 'request' in config && config.request === 'launch'
  // `inspect` comes before the spread, so an explicit `inspect: false` in the file wins.
  return isDebugged ? { inspect: true, ...read } : read
}

/** Adds configurations to the file. A file with errors is never changed. */
export async function addLaunchConfigs(
  folder: string,
  configs: LaunchConfig[],
): ReturnType<DebugApi['addLaunchConfigs']> {
  return resultWith(async () => {
    const path = notePath(folder, '.vscode', 'launch.json')
    let text = (await textAt(path)) ?? emptyFile
    // Called only for its error: a file with a syntax error is left before anything is edited or
    // saved.
    configsIn(text)
    const hasList = Array.isArray((parse(text) as Record<string, unknown>).configurations)
    if (!hasList) text = applyEdits(text, modify(text, ['configurations'], [], { formattingOptions }))
    for (const config of configs) {
      const end = ['configurations', -1]
      // Index -1 appends. Each edit is computed on the text left by the one before, because its
      // offsets shift with every insertion.
      text = applyEdits(text, modify(text, end, config, { isArrayInsertion: true, formattingOptions }))
    }
    await mkdir(dirname(path), { recursive: true })
    await saveText(path, text)
    return { path }
  })
}

/** Returns configurations for the scripts and files of a folder that has none of its own. */
export async function generateBuiltinConfigs(folder: string, currentFile = ''): Promise<LaunchConfig[]> {
  // A missing, unreadable or malformed `package.json` counts as no project.
  const project: unknown = await textAt(join(folder, 'package.json'))
    .then((text) => (text === undefined ? undefined : JSON.parse(text)))
    .catch(() => undefined)
  const { scripts, main } = isRecord(project) ? project : {}
  const names = isRecord(scripts) ? Object.keys(scripts).filter((name) => offeredScripts.has(name)) : []
  const ownProgram = isRecord(project) ? [typeof main === 'string' && main ? main : 'index.js'] : []
  // The set offers a program once if the open file is also the main one.
  const nodePrograms = new Set([...(/\.[cm]?js$/.test(currentFile) ? [currentFile] : []), ...ownProgram])
  return [
    ...names.map((name) => ({ name: `npm ${name}`, type: 'shell', command: `npm run ${name}` })),
    ...(currentFile.endsWith('.py')
      ? [{ name: `Python: ${currentFile}`, type: 'python', program: currentFile }]
      : []),
    ...[...nodePrograms].map((program) => ({
      name: `Node.js: ${program}`,
      type: 'node',
      program,
      inspect: true,
    })),
    ...ownProgram.map((program) => ({
      name: `Node.js (无调试): ${program}`,
      type: 'node',
      program,
      inspect: false,
    })),
  ]
}

async function textAt(path: string): Promise<string | undefined> {
  const bytes = await readFile(path).catch(ignoreMissing)
  return bytes && textOf(bytes)
}

function configsIn(text: string): LaunchConfig[] {
  const errors: ParseError[] = []
  const file: unknown = parse(text, errors, { allowTrailingComma: true })
  const [error] = errors
  if (error || !isRecord(file)) {
    const line = text.slice(0, error?.offset ?? 0).split('\n').length
    throw new Error(`launch.json 第 ${line} 行有语法错误，请先改正`)
  }
  // Entries that aren't objects are dropped; their fields aren't checked.
  return listOf(file.configurations).filter(isRecord) as unknown as LaunchConfig[]
}
