import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { MenuItem, MenuTemplate } from '../DesktopShell'
import { buildChatMenu } from './buildChatMenu'
import { buildEditorMenu } from './buildEditorMenu'

const page = 'src/renderer/components'
const tables = readdirSync(page, { recursive: true, encoding: 'utf8' })
  .filter((name) => /\.tsx?$/.test(name))
  .map((name) => readFileSync(join(page, name), 'utf8'))
  .join('\n')

const state = {
  view: 'editor',
  signedIn: true,
  sidebarVisible: true,
  fullscreen: false,
  autoSave: true,
  isDebugging: false,
} as const

/** Returns the commands that the page receives when every entry is chosen. */
function commandsOf(build: typeof buildChatMenu): string[] {
  const sent: string[] = []
  const other = () => {}
  const recent = { openRecent: other, openRecentFile: other }
  const act = { ...recent, openFolder: other, toggleFullscreen: other, zoom: other, quit: other }
  const choose = (item: MenuItem) => {
    if (item === 'separator') return
    if (item.command) sent.push(item.command)
    else item.action?.()
    item.items?.forEach(choose)
  }
  const menus: MenuTemplate = build(
    state,
    { folders: [], files: [] },
    { ...act, send: (command) => sent.push(command) },
  )
  for (const { items } of menus) items.forEach(choose)
  return sent
}

it.each([
  ['chat', buildChatMenu],
  ['editor', buildEditorMenu],
])('the page handles every menu command of the %s', (_, build) => {
  const commands = commandsOf(build)
  expect(commands.length).toBeGreaterThan(5)
  expect(commands.filter((command) => !tables.includes(`'${command}':`))).toEqual([])
})
