import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { extensionFiles, TestGallery } from '../../src/main/editor/extensions/testGallery'
import { folder, page, program, restart, startChat } from '../startChat'
import { openInEditor, showEditor } from '../user'

const gallery = await TestGallery.start()
afterAll(() => gallery.stop())
process.env.QUORVEL_EXTENSION_GALLERY = gallery.address // for every start of the program

startChat({ isConnected: false })

/** Images inside a link's address could once break out of the attribute. */
const hostileReadme = `# 你好
[![x](https://example.com/a.png"onerror="alert\`1\`)](https://example.com/![y](https://example.com/onmouseover=alert(1)//))
[x](javascript:document.title='hacked')
<img src=x onerror="document.title='hacked'"><script>document.title='hacked'</script>
<svg onload="document.title='hacked'"></svg><a href="javascript:document.title='hacked'" onclick="document.title='hacked'">按</a>
<iframe srcdoc="<script>parent.document.title='hacked'</script>"></iframe>
`

gallery.offered.push({
  publisher: 'Acme',
  name: 'tools',
  displayName: '工具箱',
  readme: hostileReadme,
  files: {
    'extension/icons/theme.json': `{ // as authors write it
      "iconDefinitions": { "note": { "iconPath": "./note.svg" } }, "fileExtensions": { "txt": "note" }, }`,
    'extension/icons/note.svg':
      '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><circle r="4" /></svg>',
    ...extensionFiles('acme', 'tools', {
      displayName: '工具箱',
      contributes: {
        iconThemes: [{ id: 'notes', label: 'Notes', path: './icons/theme.json' }],
        commands: [
          { command: 'tools.count', title: '统计行数' },
          { command: 'tools.index', title: '建立索引' },
        ],
        menus: {
          'explorer/context': [
            { command: 'tools.count', when: 'resourceExtname == .txt' },
            { command: 'tools.index', when: 'explorerResourceIsFolder' },
          ],
        },
      },
    }),
  },
})

const menuOf = async (name: string) => {
  await page.locator('.activity-bar [title="资源管理器"]').click()
  await page.locator(`[role="treeitem"] ::-p-text(${name})`).click({ button: 'right' })
  await page.waitForSelector('.explorer > .popup-menu')
}
const entries = () =>
  page.$$eval('.explorer > .popup-menu button:disabled', (buttons) =>
    buttons.map(({ textContent }) => textContent),
  )
const showExtensions = () => page.locator('.activity-bar [title="扩展"]').click()

it('renders a malicious README without running any of it', async () => {
  writeFileSync(join(folder, 'notes.txt'), '')
  await openInEditor(page, folder)
  await showExtensions()
  await page.locator('.extensions [role="tab"]::-p-text(扩展市场)').click()
  await page.locator('.extension-row h3 ::-p-text(工具箱)').click()
  await page.waitForSelector('.extension-detail .markdown h1::-p-text(你好)')
  const active = await page.$$eval('.extension-detail .markdown *', (elements) =>
    elements
      .filter(
        ({ tagName, attributes }) =>
          /^(?:script|iframe)$/i.test(tagName) ||
          [...attributes].some(({ name, value }) => name.startsWith('on') || /^javascript:/i.test(value)),
      )
      .map(({ outerHTML }) => outerHTML),
  )
  expect(active).toEqual([])
  expect(await page.title()).not.toBe('hacked')
})

it('installs an extension, which remains with its menu entries after a restart until it is removed', async () => {
  await page.locator('.extension-row button::-p-text(安装)').click()
  await page.waitForSelector('.extension-row button::-p-text(卸载)')
  await program.quit()
  await restart()
  await showEditor(page) // with the folder that was opened last

  await showExtensions()
  await page.waitForSelector('.extensions [role="tab"]::-p-text(已安装 (1))')
  await page.waitForSelector('.extension-row ::-p-text(已启用)')
  await menuOf('notes.txt')
  await page.waitForSelector('[role="treeitem"] img[src^="data:image/svg+xml"]') // drawn by its icon theme
  await page.waitForSelector('.popup-menu button:disabled')
  expect(await entries()).toEqual(['统计行数'])
  await page.keyboard.press('Escape')

  await showExtensions()
  await page.locator('.extension-row button::-p-text(卸载)').click()
  await page.locator('.dialog button::-p-text(卸载)').click()
  await page.waitForSelector('.extensions ::-p-text(还没有安装扩展)')
  expect(await page.evaluate(() => hostApi.extension.getMenuContributions('explorer/context'))).toEqual([])
  await menuOf('notes.txt')
  expect(await page.$('[role="treeitem"] img')).toBeNull()
  expect(await entries()).toEqual([])
})
