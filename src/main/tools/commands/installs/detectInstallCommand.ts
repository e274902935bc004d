import { deployment } from '../../../../shared/deployment'
import { readCommands } from '../reading/readCommands'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { isLoneCommand } from '../reading/lineShape'

const INSTALL_TIMEOUT = 600_000

export interface InstallCommandInfo {
  timeout: number
  /** The mirror to ask, unless the project or the user has a registry of their own. */
  registry: string | null
  /** Options that let slow downloads finish. */
  fetchFlags: string | null
}

/** Says how to run a command that installs packages; null for any other. */
export function detectInstallCommand(command: string): InstallCommandInfo | null {
  const install = findInstall(command)
  if (!install) return null
  const isLone = isLoneCommand(command) && !hasReason(command)
  const setsTimeout = /--(?:fetch-)?timeout/.test(command)
  return {
    timeout: INSTALL_TIMEOUT,
    registry: isLone && !command.includes('--registry') ? deployment.mirrorRegistryUrl || null : null,
    fetchFlags:
      isLone && install.name === 'npm' && !setsTimeout ? '--fetch-timeout=600000 --fetch-retries=5' : null,
  }
}

export function findInstall(command: string, folder = '/'): ShellCommand | undefined {
  return readCommands(command, folder).find(
    ({ name, args, wrappers }) =>
      /^(?:npm|pnpm|yarn)$/.test(name) &&
      /^(?:install|i|ci|add)$/i.test(args[0]?.text ?? '') &&
      !wrappers.includes('npx'),
  )
}

/** A remark at the end, by which the model says why it wants what was not needed. */
export function hasReason(command: string): boolean {
  return /\s#\s*\S/.test(command)
}
