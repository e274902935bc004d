import { setTimeout as wait } from 'node:timers/promises'
import { hasMembers, isProcessAlive, listProcessTree } from '../../../base/processes/processTree'

/** The first process of a group that still runs, its leader if possible. */
export async function livingMember(group: number): Promise<number | undefined> {
  const hasGroups = process.platform !== 'win32'
  if (hasGroups && !hasMembers(group)) return undefined
  const members = [...(await listProcessTree(group))]
  // A busy machine may fail to list them.
  const isUnlisted = hasGroups && members.length === 1 && hasMembers(group)
  return members.find(isProcessAlive) ?? (isUnlisted ? group : undefined)
}

/** Resolves when nothing of the group runs any more. */
export async function untilGroupEnds(group: number): Promise<void> {
  for (let pause = 200; (await livingMember(group)) !== undefined; pause = Math.min(pause * 1.5, 5000))
    await wait(pause, undefined, { ref: false })
}
