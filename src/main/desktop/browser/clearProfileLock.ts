import { lstat, rm } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignoreMissing } from '../../base/files/fileEntry'

const longestWaitMs = 5000

/**
 * Removes the lock that a killed browser has left in its profile; after a change of the host name, no browser could
 * open the profile otherwise. Only this program uses the profile, so a browser that still holds the lock is about to
 * end.
 */
export async function clearProfileLock(profile: string): Promise<void> {
  if (!(await lstat(join(profile, 'SingletonLock')).catch(ignoreMissing))) return
  for (const since = Date.now(); await isHeld(profile); await wait(50))
    if (Date.now() - since > longestWaitMs) return
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket'])
    await rm(join(profile, name), { force: true })
}

function isHeld(profile: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(join(profile, 'SingletonSocket'))
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false))
    socket.once('connect', () => socket.destroy())
  })
}
