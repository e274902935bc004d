import { basename, dirname, extname, relative } from 'node:path'
import type { LaunchConfig } from '../../../shared/hostApi/debug'
import { environmentFor } from '../../base/processes/environmentFor'
import { mapTexts } from '../../base/text/mapTexts'

interface Place {
  folder: string
  /** The file that is open in the editor. */
  file?: string
}

/** Variables that other editors support in configurations. */
const variables: Record<string, (folder: string, file: string) => string> = {
  workspaceFolder: (folder) => folder,
  workspaceRoot: (folder) => folder,
  workspaceFolderBasename: (folder) => basename(folder),
  file: (_, file) => file,
  relativeFile: (folder, file) => relative(folder, file),
  relativeFileDirname: (folder, file) => relative(folder, dirname(file)) || '.',
  fileDirname: (_, file) => dirname(file),
  fileBasename: (_, file) => basename(file),
  fileBasenameNoExtension: (_, file) => basename(file, extname(file)),
  fileExtname: (_, file) => extname(file),
}
const fileVariable = /\$\{(?:file|relativeFile)\w*\}/

/** Replaces the variables in a configuration. Variables for the open file are kept if there is none. */
export function fillVariables(config: LaunchConfig, { folder, file }: Place): LaunchConfig {
  const fill = (text: string) =>
    text.replace(/\$\{(env:)?([^}]+)\}/g, (written, isEnvironment: string | undefined, name: string) => {
      if (isEnvironment) return environmentFor('command')[name] ?? ''
      const isKnown = Object.hasOwn(variables, name) && (file !== undefined || !fileVariable.test(written))
      return isKnown ? variables[name]!(folder, file ?? '') : written
    })
  return mapTexts(config, fill)
}

/** Returns the first variable that needs an open file. */
export const missingFile = (config: LaunchConfig): string | undefined =>
  fileVariable.exec(JSON.stringify(config))?.[0]
