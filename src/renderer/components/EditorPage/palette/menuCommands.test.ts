/*
 * Feeds one drawn menu of five entries through menuCommands: the separator, the disabled item and
 * the edit item drop out, the submenu is flattened, and two commands remain.
 */
import { expect, test, vi } from 'vitest'
import { menuCommands } from './menuCommands'

test('lists enabled menu items with the names of their menus', () => {
  const chosen: number[] = []
  vi.stubGlobal('hostApi', { desktop: { chooseMenuItem: (id: number) => chosen.push(id) } })
  const commands = menuCommands([
    {
      label: '文件',
      items: [
        { id: 1, label: '新建文件', keys: 'CmdOrCtrl+N', command: 'file:new' },
        'separator',
        { id: 2, label: '主题', items: [{ id: 3, label: '深色' }] },
        { id: 4, label: '停止调试', disabled: true },
        { id: 5, label: '复制', edit: 'copy' },
      ],
    },
  ])
  expect(commands.map(({ label, category, keys }) => [label, category, keys])).toEqual([
    ['新建文件', '文件', 'CmdOrCtrl+N'],
    ['主题：深色', '文件', undefined],
  ])
  // Running the commands must pass the ids of the menu items, here 1 and 3, to the host and not
  // the prefixed command ids.
  commands.forEach(({ run }) => run())
  expect(chosen).toEqual([1, 3])
})
