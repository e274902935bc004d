import { once } from 'node:events'
import { chmodSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import type { Server } from 'node:net'
import { join } from 'node:path'
import { realPathOf } from '../../../base/files/paths'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { sessionFolder, userDataFolder } from '../../../base/program/appFolders'

/** Longer paths of sockets are cut off by the system. */
const maxAddressBytes = 107

/**
 * Lets a server listen at a socket that commands can connect to, but not remove or replace. Returns its address, which ends
 * with the id of this process.
 */
export async function listenForCommands(server: Server, name: string): Promise<string> {
  let failure: unknown
  for (const folderOf of socketFolders) {
    try {
      const folder = realPathOf(folderOf(name))
      const address = join(folder, `${process.pid}.sock`)
      if (Buffer.byteLength(address) > maxAddressBytes) throw new Error(`路径太长：${address}`)
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      chmodSync(folder, 0o700)
      removeLeftSockets(folder)
      await once(server.listen(address).unref(), 'listening')
      process.once('exit', () => rmSync(address, { force: true }))
      return address
    } catch (error) {
      failure = error // some disks can't hold sockets, and not every system has a folder for the session
    }
  }
  throw failure
}

/** Commands can change only the last of these folders. */
const socketFolders: ((name: string) => string)[] = [
  (name) => join(userDataFolder(), 'sockets', name),
  (name) => join(sessionFolder(), 'quorvel', name),
  privateTempFolder,
]

/** Removes the sockets of killed programs, and one of an earlier program with the id of this one. */
function removeLeftSockets(folder: string): void {
  for (const name of readdirSync(folder)) {
    const id = Number.parseInt(name)
    if (id === process.pid || !isRunning(id)) rmSync(join(folder, name), { force: true })
  }
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
