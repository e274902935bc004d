import { killProcessTree } from '../../../base/processes/processTree'
import { readCommands } from '../reading/readCommands'
import { listPortsOf } from './probes/portOwners'
import { livingMember, untilGroupEnds } from './processGroup'

/** They open something for the user, who may still be at it when the program ends. */
const openers = new Set(
  `xdg-open open gio gnome-open start explorer code cursor subl idea webstorm firefox google-chrome chromium
   libreoffice soffice`.split(/\s+/),
)

/** What plain commands have left running. */
export class LeftBehind {
  /** The folder and the command that have started it, by process group. */
  private readonly groups = new Map<number, { folder: string; command: string }>()

  /** @returns whether anything of the group still runs */
  async add(group: number | undefined, folder: string, command: string): Promise<boolean> {
    if (group === undefined || (await livingMember(group)) === undefined) return false
    this.groups.set(group, { folder, command })
    void untilGroupEnds(group).then(() => this.groups.delete(group))
    return true
  }

  async endAll(): Promise<void> {
    const groups = [...this.groups].map(async ([group, { folder, command }]) => {
      const isForUser = readCommands(command, folder).some(({ name }) => openers.has(name))
      await (isForUser ? endServer(group) : killProcessTree(group))
    })
    await Promise.all(groups)
  }

  /** Ends the servers of a command that is run again and would find its port taken. */
  async endServersOf(folder: string, command: string): Promise<void> {
    const same = [...this.groups].filter(([, own]) => own.folder === folder && own.command === command)
    await Promise.all(same.map(([group]) => endServer(group)))
  }
}

async function endServer(group: number): Promise<void> {
  if ((await listPortsOf(group)).length > 0) await killProcessTree(group)
}
