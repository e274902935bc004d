import { join } from 'node:path'
import { findProgram, isProgram, programNames } from '../../base/processes/findProgram'
import { extendSearchPath } from '../../base/processes/searchPath'
import { getAppRoot } from '../../base/program/appFolders'

/** Returns the path of a language server: the one installed with the program or, if there is none, the user's own. */
export function findServerProgram(command: string): string | undefined {
  const ours = join(getAppRoot() ?? '', 'node_modules', '.bin')
  const own = programNames(command).map((name) => join(ours, name))
  return (
    own.find(isProgram) ?? findProgram(command, { ...process.env, PATH: extendSearchPath(process.env.PATH) })
  )
}
