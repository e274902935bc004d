import { lstat, rm } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignoreMissing } from '../../base/files/fileEntry'

const longestWaitMs = 5000

/**
 * A browser that was killed leaves its profile locked, and once the machine's name has changed no other one opens it.
 * The profile is this program's alone: what still holds it is the browser of a killed program, which is about to end.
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
