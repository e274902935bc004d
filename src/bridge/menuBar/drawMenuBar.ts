/*
 * Builds the menu bar from the menus that the main process sends, and carries out entries chosen
 * by mouse or by keys. The closure of `drawMenuBar` holds the state: the latest menus, the index
 * of the open one or -1, and the element to give the focus back to. `draw` rebuilds the whole bar,
 * while `open` and `close` only show or hide panels that exist. Clicks and shortcuts both end in
 * `choose`, which closes the menu before it hands the entry on.
 */
import type { DrawnMenu, DrawnMenuEntry, DrawnMenuItem } from '../../shared/hostApi/desktop'
import type { HostApi } from '../../shared/hostApi/hostApi'
import { element } from '../element'
import { editText } from './editText'
import { entryForKeys, isForShell, keysLabel } from './menuKeys'

/** Whether an open dialog blocks a menu command. A page's dialog can list commands that stay available. */
function isBlockedByDialog({ command }: DrawnMenuEntry): boolean {
  const dialog = [...document.querySelectorAll<HTMLElement>('dialog:modal')].at(-1)
  // A dialog of the host blocks each entry, and without a modal dialog nothing is blocked. In a
  // page's dialog, entries without a `command` pass, and with the list "save close" the command
  // "save" passes but "open" doesn't.
  if (!dialog || dialog.matches('.host-dialog')) return dialog !== undefined
  return command !== undefined && !dialog.dataset.commands?.split(' ').includes(command)
}

/** Places a submenu beside its entry, but within the window. */
function placeBeside(button: HTMLElement, panel: HTMLElement): void {
  const { right, top } = button.getBoundingClientRect()
  // In a window 600 high, a panel of 200 may start at 392 at most, so an entry at 500 gets 392
  // instead of 495. For a panel taller than the window this is negative, and the outer `max` keeps
  // the top at 8.
  const lowest = innerHeight - panel.offsetHeight - 8
  panel.style.left = `${right - 2}px`
  panel.style.top = `${Math.max(8, Math.min(top - 5, lowest))}px`
}

/** Draws the window's menu bar above the page, and handles its keyboard shortcuts. */
export function drawMenuBar(hostApi: HostApi, runCommand: (id: string) => void): void {
  const isMac = hostApi.platform === 'darwin'
  const bar = element('nav', { class: 'menu-bar', role: 'menubar', 'aria-label': '应用菜单' })
  let menus: DrawnMenu[] = []
  let openIndex = -1
  let focusBefore: HTMLElement | null = null
  /** Whether the mouse button is pressed on the menu bar. */
  let isPressed = false

  const choose = (entry: DrawnMenuEntry) => {
    // Gives the focus back to the page before the command runs.
    close()
    if (entry.edit) editText(entry.edit, hostApi)
    else if (entry.command) runCommand(entry.command)
    else void hostApi.desktop.chooseMenuItem(entry.id)
  }

  const drawItem = (item: DrawnMenuItem): HTMLElement => {
    if (item === 'separator') return element('hr', {})
    const keys = item.keys ? element('kbd', {}, keysLabel(item.keys, isMac)) : ''
    const button = element(
      'button',
      {
        type: 'button',
        disabled: item.disabled ?? false,
        ...(item.isChecked === undefined
          ? { role: 'menuitem' }
          : { role: 'menuitemcheckbox', 'aria-checked': String(item.isChecked) }),
      },
      element('span', {}, item.label),
      keys,
    )
    if (!item.items) {
      button.addEventListener('click', () => choose(item))
      return button
    }
    const panel = drawPanel(item.items)
    const group = element('div', { class: 'menu-sub' }, button, panel)
    // Worked out anew on each entry by mouse or focus, since the window's size may have changed.
    for (const event of ['mouseenter', 'focusin'])
      group.addEventListener(event, () => placeBeside(button, panel))
    return group
  }

  const drawPanel = (items: DrawnMenuItem[]) =>
    element('div', { class: 'menu-panel', role: 'menu' }, ...items.map(drawItem))

  const draw = () => {
    bar.replaceChildren(
      ...menus.map((menu, index) => {
        const title = element(
          'button',
          { type: 'button', class: 'menu-title', 'aria-haspopup': 'menu' },
          menu.label,
        )
        title.addEventListener('click', () => (openIndex === index ? close() : open(index)))
        // Hovering switches between menus only once one has been opened.
        title.addEventListener('mouseenter', () => openIndex >= 0 && open(index))
        return element('div', { class: 'menu' }, title, drawPanel(menu.items))
      }),
    )
    // The new panels aren't hidden yet. Applying `openIndex` again also keeps a menu open when an
    // update arrives.
    showOpen()
  }

  const panels = () => [...bar.querySelectorAll<HTMLElement>(':scope > .menu > .menu-panel')]
  const showOpen = () => panels().forEach((panel, index) => (panel.hidden = index !== openIndex))

  const open = (index: number) => {
    // Recorded only when going from closed to open. Moving on to another menu must not overwrite
    // it.
    if (openIndex < 0) focusBefore = document.activeElement as HTMLElement | null
    // Wraps at both ends: with 5 menus, -1 becomes 4 and 5 becomes 0.
    openIndex = (index + menus.length) % menus.length
    showOpen()
  }

  const close = () => {
    // Mouse presses outside the bar also call this, and they must not move the focus when no menu
    // is open.
    if (openIndex < 0) return
    openIndex = -1
    showOpen()
    focusBefore?.focus()
  }

  const moveInPanel = (step: number) => {
    const all = panels()[openIndex]?.querySelectorAll<HTMLButtonElement>('button:not(:disabled)') ?? []
    // The query also finds entries of submenus, so those not on display are left out.
    const buttons = [...all].filter((button) => button.checkVisibility())
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement)
    // With no entry focused, `at` is -1: down gives 0, the first, and up takes the last. Among 4
    // entries, up from 0 gives -1, which `at()` reads as the last, and down from 3 gives 0. An
    // empty list focuses nothing.
    buttons.at(at < 0 && step < 0 ? -1 : (at + step) % buttons.length)?.focus()
  }

  const onKeyWhileOpen = (event: KeyboardEvent) => {
    const moves: Record<string, () => void> = {
      Escape: close,
      ArrowLeft: () => open(openIndex - 1),
      ArrowRight: () => open(openIndex + 1),
      ArrowDown: () => moveInPanel(1),
      ArrowUp: () => moveInPanel(-1),
    }
    const move = moves[event.key]
    // Other keys, such as Enter, go on to the focused button.
    if (!move) return
    event.preventDefault()
    event.stopPropagation()
    move()
  }

  window.addEventListener(
    'keydown',
    (event) => {
      if (openIndex >= 0) return onKeyWhileOpen(event)
      if (isForShell(event)) return
      const entry = entryForKeys(menus, event, isMac)
      if (!entry || entry.edit || entry.keysPass) return // the text field handles these itself
      // Done even if a dialog blocks the entry, so that neither the page nor the browser acts on
      // its keys instead.
      event.preventDefault()
      event.stopPropagation()
      if (!isBlockedByDialog(entry)) choose(entry)
    },
    { capture: true },
  )
  bar.addEventListener('mousedown', (event) => {
    event.preventDefault() // so that the text field keeps the focus
    isPressed = true
  })
  window.addEventListener('mouseup', () => (isPressed = false))
  window.addEventListener('mousedown', (event) => !bar.contains(event.target as Node) && close())
  window.addEventListener('blur', close)

  // While the mouse button is held on the bar, drawing waits for its release, and `setTimeout`
  // puts it after the click that follows. The delayed `draw` reads `menus` when it runs, so it
  // shows the latest list.
  const show = (drawn: DrawnMenu[]) => {
    menus = drawn
    // The browser reports no click on an entry that was replaced before the mouse button is released.
    if (isPressed) window.addEventListener('mouseup', () => setTimeout(draw), { once: true })
    else draw()
  }
  hostApi.desktop.onMenu(show)
  void hostApi.desktop.getMenu().then(show)
  document.body.prepend(bar)
}
