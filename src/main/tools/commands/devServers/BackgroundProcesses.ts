import { killProcessTree } from '../../../base/processes/processTree'
import { readCommands } from '../reading/readCommands'
import { listPortsOf } from './probes/portOwners'
import { findRunningMember, untilGroupEnds } from './processGroup'

/** Programs that open something for the user, who may still be using it when this program ends. */
const userPrograms = new Set(
  `xdg-open open gio gnome-open start explorer code cursor subl idea webstorm firefox google-chrome chromium
   libreoffice soffice`.split(/\s+/),
)

/** The processes that ordinary commands have left running. */
export class BackgroundProcesses {
  /** The folder and command that started them, by process group. */
  private readonly groups = new Map<number, { folder: string; command: string }>()

  /** @returns whether a process of the group is still running */
  async add(group: number | undefined, folder: string, command: string): Promise<boolean> {
    if (group === undefined || (await findRunningMember(group)) === undefined) return false
    this.groups.set(group, { folder, command })
    void untilGroupEnds(group).then(() => this.groups.delete(group))
    return true
  }

  async endAll(): Promise<void> {
    const groups = [...this.groups].map(async ([group, { folder, command }]) => {
      const isForUser = readCommands(command, folder).some(({ name }) => userPrograms.has(name))
      await (isForUser ? endServer(group) : killProcessTree(group))
    })
    await Promise.all(groups)
  }

  /** Stops the servers of a previous call of the same command, because it would find its port in use. */
  async endServersOf(folder: string, command: string): Promise<void> {
    const same = [...this.groups].filter(([, own]) => own.folder === folder && own.command === command)
    await Promise.all(same.map(([group]) => endServer(group)))
  }
}

async function endServer(group: number): Promise<void> {
  if ((await listPortsOf(group)).length > 0) await killProcessTree(group)
}
