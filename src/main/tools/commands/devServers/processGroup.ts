import { setTimeout as wait } from 'node:timers/promises'
import { hasMembers, isProcessAlive, listProcessTree } from '../../../base/processes/processTree'

/** Returns the first running process of a group, preferably its leader. */
export async function findRunningMember(group: number): Promise<number | undefined> {
  const hasGroups = process.platform !== 'win32'
  if (hasGroups && !hasMembers(group)) return undefined
  const members = [...(await listProcessTree(group))]
  // Listing the processes can fail on a busy machine.
  const isUnlisted = hasGroups && members.length === 1 && hasMembers(group)
  return members.find(isProcessAlive) ?? (isUnlisted ? group : undefined)
}

/**
 * Resolves when all processes of the group have ended. Lists the processes only when the one that it knows has ended,
 * because listing them starts a program, on Windows a slow one.
 */
export async function untilGroupEnds(group: number): Promise<void> {
  let member: number | undefined = group
  for (let pause = 200; ; pause = Math.min(pause * 1.5, 5000)) {
    if (!isProcessAlive(member)) member = await findRunningMember(group)
    if (member === undefined) return
    await wait(pause, undefined, { ref: false })
  }
}
