import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { isSubPath, realPathOf } from '../../../base/files/paths'
import { homeFolder } from '../../../base/program/appFolders'
import { readTextOf } from '../projectFiles'
import { type Confinement, sandboxSupport } from './landlock'

// Some services start programs for whoever connects to their socket, and these programs run outside of the sandbox.

const userId = () => process.getuid?.() ?? 0
/** The folder with the sockets of the user's session, such as those of systemd, D-Bus and key agents. */
const sessionFolder = () => process.env.XDG_RUNTIME_DIR || `/run/user/${userId()}`

/** Returns the sockets of Docker and similar programs, which have full access to this machine. */
export const containerSockets = () =>
  [
    ...['/run/docker.sock', '/run/podman', '/run/containerd', join(homeFolder(), '.docker/run')],
    ...['docker.sock', 'podman'].map((name) => join(sessionFolder(), name)),
  ].filter((path) => existsSync(path))

/**
 * Returns the sockets and folders with sockets that commands can't use, and those that they can: what many programs
 * need, and what the user has allowed.
 */
export async function socketAccess(
  allowed: readonly string[],
): Promise<Pick<Confinement, 'closedSockets' | 'readable'>> {
  if (!(await sandboxSupport()).closesSockets) return { closedSockets: [], readable: [] }
  const closedSockets = [
    ...['/tmp', '/run/screen', sessionFolder(), ...containerSockets()],
    // There, root could start any program. Other users need a password for that.
    ...(userId() === 0 ? ['/run/dbus', '/run/systemd/private'] : []),
  ]
  const isClosed = (path: string) => closedSockets.some((socket) => isSubPath(socket, path))
  const readable = [...usualSockets(), ...allowed.filter(isClosed), ...allowed.flatMap(agentsOf)]
  return { closedSockets, readable }
}

/** Returns the sockets for windows, sound and databases. */
function usualSockets(): string[] {
  const inSession = namesIn(sessionFolder()).filter((name) => /^(?:wayland|pipewire|pulse)/.test(name))
  const inTemp = readTextOf('/proc/net/unix').match(/(?<= )\/tmp\/(?!tmux-|ssh-|\.?(?:org|com)\.).*$/gm) ?? []
  return [...inSession.map((name) => join(sessionFolder(), name)), ...inTemp]
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** Returns the sockets of the services that use the keys in a secret folder. */
function agentsOf(secretFolder: string): string[] {
  const agent = process.env.SSH_AUTH_SOCK
  if (secretFolder.endsWith('/.ssh')) return agent ? [realPathOf(agent)] : []
  if (secretFolder.endsWith('/.gnupg')) return [join(sessionFolder(), 'gnupg')]
  return secretFolder.endsWith('/keyrings') ? [join(sessionFolder(), 'bus')] : []
}
