import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { realPathOf } from '../../../base/files/paths'
import { homeFolder } from '../../../base/program/appFolders'
import { readTextOf } from '../projectFiles'
import type { Confinement } from './landlock'

/** npm reports a package that needs a login as missing. */
const refusals =
  /\b404\b.*%2f|\b(?:E?401|Unauthorized)\b|could not read (?:Username|Password) for|^User for /i

/** Returns the file that the sandbox has closed, and that holds the login for which a service has asked in vain. */
export function findMissingLogin(output: string, { closed, readable }: Confinement): string | undefined {
  const lines = output.split('\n').filter((line) => refusals.test(line))
  const hosts = lines.flatMap((line) =>
    Array.from(line.matchAll(/(?:https?:\/\/|^User for )(?:[^/@\s]*@)?([\w.-]+)/g), ([, host = '']) => host),
  )
  const isClosed = (path: string) => closed.includes(path) && !readable.includes(path) && existsSync(path)
  const [database, ...files] = [
    '.pgpass',
    '.npmrc',
    '.netrc',
    '.git-credentials',
    '.config/git/credentials',
  ].map((name) => realPathOf(join(homeFolder(), name)))
  if (output.includes('no password supplied') && isClosed(database!)) return database
  return files.filter(isClosed).find((path) => hosts.some((host) => readTextOf(path).includes(host)))
}
