import type { DrawnMenu, DrawnMenuEntry, DrawnMenuItem } from '../../shared/hostApi/desktop'

interface KeyPress {
  key: string
  code: string
  ctrlKey: boolean
  metaKey: boolean
  shiftKey: boolean
  altKey: boolean
}

/** Returns the first entry whose shortcut was pressed; undefined if the page should handle the keys. */
export function entryForKeys(
  menus: DrawnMenu[],
  press: KeyPress,
  isMac: boolean,
): DrawnMenuEntry | undefined {
  const pressed = describePress(press)
  return entries(menus).find((entry) => entry.keys && normalize(entry.keys, isMac) === pressed)
}

/** Whether a terminal has the focus and uses the keys itself: Ctrl with a letter, and the editor's F8, F9 and F12. */
export const isForShell = ({ target, code, ctrlKey, altKey, shiftKey }: KeyboardEvent): boolean =>
  !altKey &&
  (ctrlKey ? !shiftKey && /^(?:Key.|Backslash)$/.test(code) : /^F(?:8|9|12)$/.test(code)) &&
  (target as Element | null)?.closest?.('.terminal-view') != null

function* allEntries(items: DrawnMenuItem[]): Generator<DrawnMenuEntry> {
  for (const item of items) {
    if (item === 'separator' || item.disabled) continue
    yield item
    if (item.items) yield* allEntries(item.items)
  }
}

function entries(menus: DrawnMenu[]): DrawnMenuEntry[] {
  return menus.flatMap((menu) => [...allEntries(menu.items)])
}

function describePress(press: KeyPress): string {
  const modifiers = [
    press.ctrlKey && 'ctrl',
    press.metaKey && 'meta',
    press.altKey && 'alt',
    press.shiftKey && press.key !== '+' && 'shift', // many keyboards have "+" above "="
  ]
  return [...modifiers.filter(Boolean), keyName(press)].join('+')
}

/** Returns the key as printed on the keyboard, because Shift or another layout can turn "5" into "%". */
function keyName({ key, code }: KeyPress): string {
  if (key === '+') return '='
  const printed = /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? codes[code] ?? key
  return printed.toLowerCase()
}

const codes: Record<string, string> = { Backquote: '`', Minus: '-', Equal: '=', Comma: ',', Backslash: '\\' }

function normalize(keys: string, isMac: boolean): string {
  const words = keys.toLowerCase().split('+')
  const has = (name: string) => words.includes(name)
  const command = has('cmdorctrl')
  const modifiers = [
    (has('ctrl') || (command && !isMac)) && 'ctrl',
    (has('cmd') || (command && isMac)) && 'meta',
    has('alt') && 'alt',
    has('shift') && 'shift',
  ]
  return [...modifiers.filter(Boolean), words.at(-1)].join('+')
}

/** Returns a shortcut as shown in a menu, such as "Ctrl+Shift+F" or "⇧⌘F". */
export function keysLabel(keys: string, isMac: boolean): string {
  if (!isMac) return keys.replace('CmdOrCtrl', 'Ctrl')
  const signs: Record<string, string> = { CmdOrCtrl: '⌘', Cmd: '⌘', Ctrl: '⌃', Alt: '⌥', Shift: '⇧' }
  const order = '⌃⌥⇧⌘'
  const words = keys.split('+').map((word) => signs[word] ?? word)
  const modifiers = words.slice(0, -1).sort((a, b) => order.indexOf(a) - order.indexOf(b))
  return modifiers.join('') + words.at(-1)
}
