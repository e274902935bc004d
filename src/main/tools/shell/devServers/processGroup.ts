import { setTimeout as wait } from 'node:timers/promises'
import { isProcessAlive, listProcessTree } from '../../../system/childProcess'

/** The first process of a group that still runs, its leader if possible. */
export async function livingMember(group: number): Promise<number | undefined> {
  return [...(await listProcessTree(group))].find(isProcessAlive)
}

/** Resolves when nothing of the group runs any more. */
export async function untilGroupEnds(group: number): Promise<void> {
  for (let pause = 200; (await livingMember(group)) !== undefined; pause = Math.min(pause * 1.5, 5000))
    await wait(pause, undefined, { ref: false })
}
