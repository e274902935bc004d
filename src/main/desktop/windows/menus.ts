import type { DrawnMenu, DrawnMenuItem } from '../../../shared/hostApi/desktop'
import type { PartOf } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { MenuItem, MenuTemplate } from '../DesktopShell'

interface DrawnMenuBar {
  menus: DrawnMenu[]
  /** Includes actions of earlier menus, because an entry may be chosen while its menu is redrawn. */
  actions: Map<number, () => unknown>
}

const mostActions = 500

/** Sends each window's menu bar to its page, which draws it, and runs the chosen entries. */
export class Menus {
  private nextId = 1
  private readonly bars = new WeakMap<ShellWindow, DrawnMenuBar>()

  constructor(private readonly bridge: Bridge) {}

  /** The operations that the page calls to draw the menu bar. */
  readonly operations = {
    getMenu: () => this.barOf(this.bridge.callingWindow())?.menus ?? [],
    edit: (command) => this.bridge.callingWindow()?.edit(command),
    chooseMenuItem: async (id) => {
      await this.barOf(this.bridge.callingWindow())?.actions.get(id)?.()
    },
  } satisfies PartOf<'desktop'>

  setMenu(window: ShellWindow, template: MenuTemplate): void {
    const actions = this.bars.get(window)?.actions ?? new Map<number, () => unknown>()
    const draw = (item: MenuItem): DrawnMenuItem => {
      if (item === 'separator') return item
      const { action, items, ...shown } = item
      const { command } = shown
      const id = this.nextId++
      // The menu bar sends commands to the page itself. Other callers, such as the command palette, choose them here.
      const act = action ?? (command && (() => window.send('menu.onAction', command, {})))
      if (act) actions.set(id, act)
      return items ? { id, ...shown, items: items.map(draw) } : { id, ...shown }
    }
    const menus = template.map(({ label, items }) => ({ label, items: items.map(draw) }))
    for (const id of actions.keys()) if (actions.size > mostActions) actions.delete(id)
    this.bars.set(window, { menus, actions })
    window.send('desktop.onMenu', menus)
  }

  private barOf(window: ShellWindow | undefined): DrawnMenuBar | undefined {
    return window && this.bars.get(window)
  }
}
