import type { DrawnMenu, DrawnMenuItem } from '../../../shared/hostApi/desktop'
import type { PartOf } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { MenuItem, MenuTemplate } from '../DesktopShell'

interface DrawnMenuBar {
  menus: DrawnMenu[]
  /** Also of the menus before: an entry may be chosen while its menu is being drawn anew. */
  actions: Map<number, () => unknown>
}

const mostActions = 500

/** Each window's page draws its menu bar and tells which entry was chosen. */
export class Menus {
  private nextId = 1
  private readonly bars = new WeakMap<ShellWindow, DrawnMenuBar>()

  constructor(private readonly bridge: Bridge) {}

  /** What the page that draws the menu bar calls. */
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
      // The menu bar tells the page of a command by itself; others, such as the palette, choose it here.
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
