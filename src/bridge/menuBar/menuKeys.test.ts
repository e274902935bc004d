/*
 * Checks how a key press is matched to an entry of the drawn menus, how a shortcut is spelled for
 * each system, and when a focused terminal keeps a key for itself. Presses and events are plain
 * objects, so the cases need no browser.
 */
import { expect, test } from 'vitest'
import type { DrawnMenu } from '../../shared/hostApi/desktop'
import { entryForKeys, isForShell, keysLabel } from './menuKeys'

/**
 * F5 occurs twice on purpose: the disabled entry comes first, so a match must skip it and return
 * 5. Entry 3 is found only by descending into the submenu.
 */
const menus: DrawnMenu[] = [
  {
    label: '文件',
    items: [
      { id: 1, label: '新建', keys: 'CmdOrCtrl+N' },
      'separator',
      { id: 2, label: '更多', items: [{ id: 3, label: '拆分', keys: 'CmdOrCtrl+Shift+5' }] },
      { id: 4, label: '继续', keys: 'F5', disabled: true },
      { id: 5, label: '启动', keys: 'F5' },
      { id: 6, label: '放大', keys: 'CmdOrCtrl+=' },
    ],
  },
]
const none = { ctrlKey: false, metaKey: false, shiftKey: false, altKey: false }

// Ctrl+Shift+5 arrives as "%" with code Digit5; the code turns it into "ctrl+shift+5", which
// matches entry 3. For "+", Shift is dropped and the key becomes "=", which gives entry 6.
test.each([
  [{ ...none, ctrlKey: true, key: 'n', code: 'KeyN' }, false, 1],
  [{ ...none, metaKey: true, key: 'n', code: 'KeyN' }, true, 1],
  [{ ...none, ctrlKey: true, key: 'n', code: 'KeyN' }, true, undefined],
  [{ ...none, ctrlKey: true, shiftKey: true, key: 'N', code: 'KeyN' }, false, undefined],
  [{ ...none, ctrlKey: true, shiftKey: true, key: '%', code: 'Digit5' }, false, 3],
  [{ ...none, ctrlKey: true, shiftKey: true, key: '+', code: 'Equal' }, false, 6],
  [{ ...none, key: 'F5', code: 'F5' }, false, 5],
  [{ ...none, key: 'n', code: 'KeyN' }, false, undefined],
])('finds the entry for %o on a Mac: %s', (press, isMac, id) => {
  expect(entryForKeys(menus, press, isMac)?.id).toBe(id)
})

test('labels use the symbols of the system', () => {
  expect(keysLabel('CmdOrCtrl+Shift+F', false)).toBe('Ctrl+Shift+F')
  expect(keysLabel('CmdOrCtrl+Shift+F', true)).toBe('⇧⌘F')
})

test.each([
  ['.terminal-view', {}, true],
  ['.terminal-view', { shiftKey: true }, false],
  ['.terminal-view', { code: 'Backquote' }, false],
  ['.terminal-view', { code: 'Backslash' }, true],
  ['.terminal-view', { ctrlKey: false, code: 'F9' }, true],
  ['.terminal-view', { ctrlKey: false, code: 'F5' }, false],
  ['.editor-pane', {}, false],
])('within %s, Ctrl with %o belongs to the shell: %s', (place, press, expected) => {
  // Stands in for the focused element, which lies within just the one given place.
  const target = { closest: (selector: string) => (selector === place ? {} : null) }
  const event = { ...none, ctrlKey: true, code: 'KeyW', target, ...press }
  expect(isForShell(event as unknown as KeyboardEvent)).toBe(expected)
})
