import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { runProgram } from '../../../base/processes/childProcess'
import type { ProgramStart } from '../../../base/processes/helperSandbox'
import { homeFolder } from '../../../base/program/appFolders'
import type { MayConnect, Permissions } from '../../registry/types'
import { confinementOf } from './confinementOf'
import { confined } from './landlock'

/** Language servers get descriptions of common configuration files here. */
const schemaHosts = ['www.schemastore.org', 'json.schemastore.org', 'raw.githubusercontent.com']

const mayConnect: MayConnect = async (host) => (schemaHosts.includes(host) ? 'allowed' : 'refused')

/** Confines a program that the user hasn't asked for like a command, but without any questions. */
export async function confineHelper(start: ProgramStart, folder: string): Promise<ProgramStart> {
  const call = { program: start.program, args: [...start.args] }
  const keys = start.program === 'git' ? await signingKeys() : undefined
  const permissions = { reads: [], changes: [], hosts: [], ...keys }
  const place = { folder, workspace: folder, permissions, mayConnect }
  const confinement = await confinementOf(call, place, { kind: 'allowed' })
  if (!confinement) return start
  return { ...confined(call, confinement), env: { ...confinement.settings, ...start.env } }
}

/**
 * Returns the folder with the key with which git signs all commits of the user. The settings of a repository don't count,
 * because a command can have written them.
 */
async function signingKeys(): Promise<Partial<Permissions>> {
  const names = ['config', '--global', '--get-regexp', '^(commit\\.gpgsign|gpg\\.format)$']
  const { stdout } = await runProgram('git', names)
  if (!/^commit\.gpgsign (?:true|1|yes|on)$/im.test(stdout)) return {}
  const isSsh = /^gpg\.format ssh$/im.test(stdout)
  const folder = join(homeFolder(), isSsh ? '.ssh' : '.gnupg')
  if (!existsSync(folder)) return {}
  return isSsh ? { reads: [folder] } : { changes: [folder] }
}
