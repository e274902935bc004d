import { killProcessTree } from '../../../base/processes/processTree'
import { listPortsOf } from './probes/portOwners'
import { livingMember, untilGroupEnds } from './processGroup'

/** What plain commands have left running. */
export class LeftBehind {
  /** The call that has started it, by process group. */
  private readonly groups = new Map<number, string>()

  /** @returns whether anything of the group still runs */
  async add(group: number | undefined, call: string): Promise<boolean> {
    if (group === undefined || (await livingMember(group)) === undefined) return false
    this.groups.set(group, call)
    void untilGroupEnds(group).then(() => this.groups.delete(group))
    return true
  }

  /** Ends the servers among it: all, or those of a call that is made again and would find its port taken. */
  async endServers(call?: string): Promise<void> {
    const groups = [...this.groups].filter(([, own]) => call === undefined || own === call)
    await Promise.all(
      groups.map(async ([group]) => {
        if ((await listPortsOf(group)).length > 0) await killProcessTree(group)
      }),
    )
  }
}
