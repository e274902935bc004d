/*
 * Turns the window's drawn menus into palette commands. watchMenus keeps the latest menus in a
 * module variable, which menuCommands reads by default and flattens through commandsOf. Until the
 * first menus have arrived, the list is empty.
 */
import type { DrawnMenu, DrawnMenuItem } from '../../../../shared/hostApi/desktop'
import type { PaletteCommand } from '../layout/pickList'

let menus: DrawnMenu[] = []

/** Keeps the window's current menus. */
export function watchMenus(): void {
  const take = (drawn: DrawnMenu[]) => void (menus = drawn)
  hostApi.desktop.onMenu(take)
  void hostApi.desktop.getMenu().then(take)
}

type MenuCommand = PaletteCommand & { command?: string }

/** Returns all enabled menu items as commands, except those that edit the focused text field. */
export const menuCommands = (drawn = menus): MenuCommand[] =>
  drawn.flatMap(({ label, items }) => items.flatMap((item) => commandsOf(item, label)))

function commandsOf(item: DrawnMenuItem, category: string, group = ''): MenuCommand[] {
  if (item === 'separator' || item.disabled || item.edit) return []
  const { id, label, keys, command, items } = item
  // A submenu yields only its items, with its label as prefix: 主题 with 深色 inside becomes 主题：深色.
  // The category stays that of the top menu.
  if (items) return items.flatMap((inner) => commandsOf(inner, category, `${group}${label}：`))
  const run = () => hostApi.desktop.chooseMenuItem(id)
  return [{ id: `menu.${id}`, label: group + label, category, keys, command, run }]
}
