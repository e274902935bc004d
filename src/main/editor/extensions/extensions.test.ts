/*
 * Tests the extension operations from the window's side: calls go over a bridge to the real
 * handlers, which talk to a TestGallery on this machine and write to a temporary folder. What a
 * test wants offered goes into gallery.offered before the call. The tests compare the answers and,
 * in places, the files left on disk. Gallery, folder and window are made anew before each test.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ExtensionApi } from '../../../shared/hostApi/extension'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { registerExtensionOperations } from './registerExtensionOperations'
import { extensionFiles, TestGallery } from './testGallery'

let gallery: TestGallery
let folder: string
let window: TestWindow

beforeEach(async () => {
  gallery = await TestGallery.start()
  // The address is read from the environment at each call, so a test can change it midway.
  vi.stubEnv('QUORVEL_EXTENSION_GALLERY', gallery.address)
  folder = mkdtempSync(join(tmpdir(), 'extensions-'))
  const bridge = new Bridge()
  window = new TestWindow(bridge)
  // The extensions folder doesn't exist yet, so listing must cope with its absence until install
  // creates it.
  registerExtensionOperations(bridge, join(folder, 'extensions'))
})

afterEach(async () => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
  await gallery.stop()
})

const call = <Name extends keyof ExtensionApi>(name: Name, ...args: Parameters<ExtensionApi[Name]>) =>
  window.call<Awaited<ReturnType<ExtensionApi[Name]>>>(`extension.${name}`, ...args)

it('installs an extension from the gallery, lists what it contributes, and removes it completely', async () => {
  const menus = { 'explorer/context': [{ command: 'tea.brew', when: 'resourceLangId == json', group: 'z' }] }
  const commands = [{ command: 'tea.brew', title: '%brew%' }]
  // The package spells its id Lin.Tea while the gallery offers lin.tea, so this also covers
  // comparisons that ignore case. The Chinese texts lack brew, so its title must come from
  // package.nls.json.
  gallery.offered.push({
    publisher: 'lin',
    name: 'tea',
    files: {
      ...extensionFiles('Lin', 'Tea', { displayName: '%name%', contributes: { menus, commands } }),
      'extension/package.nls.json': '{"name":"Tea","brew":"Brew"}',
      'extension/package.nls.zh-cn.json': '{"name":"茶"}',
    },
  })
  const found = await call('search', 'TEA', 1, 20)
  expect(found).toMatchObject({
    success: true,
    totalCount: 1,
    extensions: [
      { id: 'lin.tea', displayName: 'tea', publisherName: 'LIN', installCount: 1500, hasReadme: false },
    ],
  })
  expect(await call('install', 'lin.tea')).toEqual({ success: true, id: 'Lin.Tea' })
  expect(await call('listInstalled')).toMatchObject([{ id: 'Lin.Tea', displayName: '茶', version: '1.0.0' }])
  expect(await call('getMenuContributions', 'explorer/context')).toEqual([
    {
      command: 'tea.brew',
      title: 'Brew',
      when: 'resourceLangId == json',
      group: 'z',
      extensionId: 'Lin.Tea',
    },
  ])
  expect(await call('uninstall', 'lin.tea')).toEqual({ success: true })
  expect(await call('listInstalled')).toEqual([])
  // Hidden names are listed too, so a work folder left by install would fail this.
  expect(readdirSync(join(folder, 'extensions'))).toEqual([])
})

it.each([
  ['pictures', { iconPath: './a.svg' }, true],
  ['letters of a font, which are never drawn', { fontCharacter: '\\E001' }, undefined],
])('lists whether an extension has an icon theme of %s', async (_, icon, hasFileIcons) => {
  const contributes = { iconThemes: [{ id: 'icons', path: './icons.json' }] }
  const files = {
    ...extensionFiles('p', 'icons', { contributes }),
    'extension/icons.json': JSON.stringify({ iconDefinitions: { a: icon }, file: 'a' }),
  }
  gallery.offered.push({ publisher: 'p', name: 'icons', files })
  await call('install', 'p.icons')
  const [extension] = await call('listInstalled')
  expect(extension).toMatchObject({ id: 'p.icons' })
  // Without pictures the field is left out, not set to false.
  expect(extension!.hasFileIcons).toBe(hasFileIcons)
})

it('separates extensions of the same name from different publishers', async () => {
  for (const publisher of ['a', 'b'])
    gallery.offered.push({ publisher, name: 'foo', files: extensionFiles(publisher, 'foo') })
  await call('install', 'a.foo')
  await call('install', 'b.foo')
  // Each folder is named after the full id, so removing b.foo must not touch a.foo.
  await call('uninstall', 'b.foo')
  expect(await call('listInstalled')).toMatchObject([{ id: 'a.foo' }])
})

it.each([
  ['leads out of its folder', { ...extensionFiles('a', 'foo'), '../../escaped.txt': 'x' }],
  ['holds a link', { ...extensionFiles('a', 'foo'), 'extension/etc.link': '/etc' }],
  ['is another extension', extensionFiles('a', 'bar')],
  ['holds none', { 'readme.txt': 'x' }],
])('refuses a package that %s, and leaves no files behind', async (_, files) => {
  gallery.offered.push({ publisher: 'a', name: 'foo', files })
  expect(await call('install', 'a.foo')).toMatchObject({ success: false })
  // From the unpacked folder inside the work folder, ../../escaped.txt would land here, so this
  // covers it as well.
  expect(readdirSync(join(folder, 'extensions'))).toEqual([])
  expect(existsSync(join(folder, 'escaped.txt'))).toBe(false)
})

it('follows redirects only to safe addresses', async () => {
  gallery.offered.push({ publisher: 'a', name: 'foo', packageAt: 'http://example.com/foo.vsix' })
  const error = expect.stringContaining('不安全的下载地址')
  expect(await call('install', 'a.foo')).toEqual({ success: false, error })
})

it('reports why a search fails', async () => {
  // The search now posts to /readme/_apis/public/gallery/extensionquery, which the test server
  // takes for the readme of an unknown extension _apis. It sends back an empty body, which isn't
  // JSON.
  vi.stubEnv('QUORVEL_EXTENSION_GALLERY', `${gallery.address}/readme`)
  const noList = expect.stringContaining('不是扩展列表')
  expect(await call('search', '', 1, 20)).toEqual({ success: false, error: noList })
  vi.stubEnv('QUORVEL_EXTENSION_GALLERY', gallery.address)
  // With the server gone the connection itself fails, which must give another message. afterEach
  // stops the server again, which stop allows.
  await gallery.stop()
  const error = expect.stringContaining('无法连接扩展市场')
  expect(await call('search', '', 1, 20)).toEqual({ success: false, error })
})

it('stores the address of a gallery that the user enters', async () => {
  vi.stubEnv('QUORVEL_EXTENSION_GALLERY', '')
  gallery.offered.push({ publisher: 'a', name: 'foo' })
  expect(await call('getGallery')).toEqual({ address: null, isFixed: false })
  expect(await call('search', '', 1, 20)).toMatchObject({ success: false })
  // The first is no URL, the second is http to another machine, and the third is neither http nor
  // https.
  for (const wrong of ['市场', 'http://example.com', 'file:///etc'])
    expect(await call('setGallery', wrong)).toMatchObject({ success: false })
  // Spaces are trimmed before the address is stored; the slash is stored and cut when the address
  // is used.
  expect(await call('setGallery', ` ${gallery.address}/ `)).toEqual({ success: true })
  expect(await call('search', '', 1, 20)).toMatchObject({ success: true, totalCount: 1 })
  // The address is stored in .gallery inside the extensions folder, where the leading dot keeps it
  // out of this list.
  expect(await call('listInstalled')).toEqual([])
})
