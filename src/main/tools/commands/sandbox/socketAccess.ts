import { join } from 'node:path'
import { entriesIn, entryAt } from '../../../base/files/fileEntry'
import { realPathOf } from '../../../base/files/paths'
import { sessionFolder } from '../../../base/program/appFolders'
import { containerSockets } from '../programs/docker'
import { readTextOf } from '../projectFiles'
import type { SocketAccess } from './landlock'

// Some services start programs for whoever connects to their socket, and these programs run outside of the sandbox.

const userId = () => process.getuid?.() ?? 0

/** Returns how a command may use sockets. `projects` are its own folders, and `allowed` is what the user has allowed. */
export function socketAccess(projects: readonly string[], allowed: readonly string[]): SocketAccess {
  const containers = containerSockets()
  const isSocket = (path: string) => entryAt(path)?.isSocket() || containers.includes(path)
  return {
    open: [
      ...[...projects, ...databases()].map(realPathOf),
      ...[...allowed.filter(isSocket), ...allowed.flatMap(agentsOf)].map(realPathOf),
    ],
    // There, root could start any program. Other users need a password for that.
    closed: [...containers, ...(userId() === 0 ? ['/run/dbus', '/run/systemd/private'] : [])].map(realPathOf),
    screen: ['/tmp/.X11-unix', ...sessionSockets(/^(?:wayland|pipewire|pulse)/)],
  }
}

/** Returns the sockets of databases that the user has started. */
const databases = (): string[] =>
  readTextOf('/proc/net/unix').match(/(?<= )\/tmp\/\.?(?:s\.PGSQL|mysql|mongodb|redis).*$/gm) ?? []

function sessionSockets(names: RegExp): string[] {
  const found = entriesIn(sessionFolder()).filter(({ name }) => names.test(name))
  return found.map(({ name }) => join(sessionFolder(), name))
}

/** Returns the sockets of the services that use the keys in a secret folder. */
function agentsOf(secretFolder: string): string[] {
  const agent = process.env.SSH_AUTH_SOCK
  if (secretFolder.endsWith('/.ssh')) return agent ? [agent] : []
  if (secretFolder.endsWith('/.gnupg')) return [join(sessionFolder(), 'gnupg')]
  return secretFolder.endsWith('/keyrings') ? [join(sessionFolder(), 'bus')] : []
}
