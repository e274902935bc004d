import { deployment } from '../../../../shared/deployment'
import { readCommands } from '../reading/readCommands'
import { programOf } from '../programs/programs'
import { wordsOf, type ShellCommand } from '../reading/words/ShellCommand'
import { isLoneCommand } from '../reading/lineShape'

const INSTALL_TIMEOUT = 600_000

export interface InstallCommandInfo {
  timeout: number
  /** The mirror registry to use, or null if the command or project selects a registry. */
  registry: string | null
  /** Options that allow slow downloads to finish. */
  fetchFlags: string | null
}

/** Returns settings for a command that installs packages, or null for any other command. */
export function detectInstallCommand(command: string): InstallCommandInfo | null {
  const install = findInstall(command)
  if (!install) return null
  const isLone = isLoneCommand(command) && !hasExplanation(command)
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
    (call) => programOf(call.name)?.installs?.test(wordsOf(call)) && !call.wrappers.includes('npx'),
  )
}

/**
 * Whether the command ends with a comment. The model uses it to explain why an install is needed although it was
 * refused.
 */
export function hasExplanation(command: string): boolean {
  return /\s#\s*\S/.test(command)
}
