/*
 * Runs the plugin operations from end to end, with real folders, a local test registry and real
 * plugin code; the question to the user is mocked. Tests call operations through a TestWindow
 * connected to the Bridge, then check the answers, the ToolRegistry and the files on disk. Before
 * each test, start builds a new bridge and tool registry over an empty plugin folder, and calling
 * it again within a test imitates a restart. The folder outside is shared by the tests and shows
 * whether anything was written beyond the plugin folder.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { PluginSummary } from '../../shared/hostApi/plugin'
import { Bridge } from '../bridge/bridge'
import { TestWindow } from '../bridge/testWindow'
import { ToolRegistry } from '../tools/registry/ToolRegistry'
import { hasCrashedProgram } from './activateCode'
import { PluginManager } from './PluginManager'
import { registerPluginOperations } from './registerPluginOperations'
import { filesOf, startRegistry, type TestPackage } from './testRegistry'

const root = mkdtempSync(join(tmpdir(), 'plugins-'))
const outside = join(root, 'outside')
mkdirSync(outside)
afterAll(() => rmSync(root, { recursive: true }))
for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})

/**
 * The code passes empty options, so the description found later must come from the manifest. The
 * answer is a parameter so that versions of the plugin can be told apart.
 */
const greeter = (answer: string) => ({
  'plugin.json': {
    ...{ id: 'greeter', name: 'quorvel-greeter', version: '1.2.0', main: 'index.js' },
    contributes: { tools: [{ name: 'greet', description: '问候', inputSchema: { required: ['name'] } }] },
  },
  'index.js': `exports.activate = (api) => {
    api.registerTool('greet', ({ name }) => '${answer} ' + name, {})
  }`,
})
/**
 * Each script below would create this file, so its absence proves that none of them ran.
 */
const ranScript = join(root, 'ran')
const scripts = Object.fromEntries(
  ['preinstall', 'install', 'prepare', 'prepack', 'postpack'].map((name) => [name, `touch '${ranScript}'`]),
)
/**
 * Adds entries to a complete plugin, so that a missing plugin.json can't be the reason why its
 * installation fails.
 */
const withGreeter = (...entries: TestPackage['entries']) => [...filesOf(greeter('x')), ...entries]
/**
 * These packages are kept in a constant because test.each reads them while tests are collected,
 * before beforeAll runs. The order of entries matters in through-link: the link has to exist
 * before a file is written through it.
 */
const hostile: TestPackage[] = [
  { name: 'is-link', entries: [{ path: 'package', linkTo: outside }] },
  { name: 'holds-link', entries: withGreeter({ path: 'package/lib', linkTo: outside }) },
  {
    name: 'through-link',
    entries: withGreeter({ path: 'package/lib', linkTo: outside }, { path: 'package/lib/new', text: 'x' }),
  },
  { name: 'above', entries: withGreeter({ path: '../../../../outside/new', text: 'x' }) },
  {
    name: 'hard-link',
    entries: withGreeter({ path: 'package/a', linkTo: join(outside, 'kept'), isHard: true }),
  },
]

let registry: Awaited<ReturnType<typeof startRegistry>>
beforeAll(async () => {
  // No package is called x-404. As a development dependency of shouter it must be ignored, while
  // lonely really needs it and must fail.
  const packages: TestPackage[] = [
    {
      name: '@lin/greeter',
      description: 'For Quorvel',
      entries: filesOf({ ...greeter('你好'), 'package.json': { scripts } }),
    },
    { name: 'greeter-cards', entries: filesOf({ 'package.json': {} }) },
    {
      name: 'shouter',
      entries: filesOf({
        'plugin.json': { id: 'shouter', main: 'lib' },
        'package.json': {
          ...{ name: 'shouter', version: '1.0.0', scripts },
          ...{ dependencies: { 'loud-words': '^1.0.0' }, devDependencies: { 'x-404': '1' } },
        },
        'lib/index.js': `const loud = require('loud-words')
          exports.activate = (api) => { api.registerTool('shout', ({ text }) => loud(text)) }`,
      }),
    },
    {
      name: 'loud-words',
      entries: filesOf({
        'package.json': { name: 'loud-words', version: '1.0.0', scripts },
        'index.js': 'module.exports = (text) => text.toUpperCase()',
      }),
    },
    {
      name: 'lonely',
      entries: filesOf({
        'plugin.json': { id: 'lonely' },
        'package.json': { name: 'lonely', version: '1.0.0', dependencies: { 'x-404': '1' } },
      }),
    },
    ...hostile,
  ]
  registry = await startRegistry(packages)
})
afterAll(() => registry.stop())

const messageBox = vi.fn()
let folder: string
/**
 * A restart replaces this registry, so the helpers below read the variable at each call instead of
 * keeping the object.
 */
let tools: ToolRegistry
let call: TestWindow['call']
/** Registers the operations as at the start of the program. */
function start(): void {
  const bridge = new Bridge()
  tools = new ToolRegistry()
  registerPluginOperations(bridge, { shell: { messageBox }, toolRegistry: tools, folder })
  const window = new TestWindow(bridge)
  call = (operation, ...args) => window.call(`plugin.${operation}`, ...args)
}
beforeEach(() => {
  // Node caches modules by URL. A new path for each test lets a plugin with the same id be loaded
  // afresh.
  folder = mkdtempSync(join(root, 'user-'))
  // The answer 1 means that the user agrees, and 0 that the user declines.
  messageBox.mockReset().mockResolvedValue(1)
  start()
})

const toolNames = () => tools.listTools().map(({ name }) => name)
const greet = () => tools.executeTool('plugin:greeter:greet', { name: '小林' })

function write(name: string, files: Record<string, string | object>): string {
  const place = join(root, name)
  for (const [path, content] of Object.entries(files)) {
    // The parent folder of the file is created first: for lib/index.js that is lib.
    mkdirSync(join(place, path, '..'), { recursive: true })
    writeFileSync(join(place, path), typeof content === 'string' ? content : JSON.stringify(content))
  }
  return place
}

test('installs a plugin from a registry after the user agrees, and removes its tool when it is uninstalled', async () => {
  // The package has no keywords and is recognized by its description. greeter-cards has no such
  // mark, so it must not be listed.
  expect(await call('searchNpm', 'greeter', registry.address)).toEqual({
    success: true,
    results: [
      { name: '@lin/greeter', version: '1.0.0', description: 'For Quorvel', publisher: 'lin', keywords: [] },
    ],
  })
  // Declines just the next question; after that, the default answer 1 applies again.
  messageBox.mockResolvedValueOnce(0)
  expect(await call('installNpm', '@lin/greeter', registry.address)).toMatchObject({ isDeclined: true })
  expect(readdirSync(folder)).toEqual([])

  // The trailing slash checks that registryAddress removes it.
  const answer = await call('installNpm', '@lin/greeter', `${registry.address}/`)
  expect(answer).toMatchObject({ success: true, plugin: { status: 'installed' } })
  expect(messageBox).toHaveBeenLastCalledWith(
    expect.objectContaining({
      text: expect.stringContaining('@lin/greeter'),
      detail: expect.stringContaining('lin'),
    }),
  )
  // Installing alone must not make tools available; that takes activation.
  expect(toolNames()).toEqual([])
  await call('activate', 'greeter')
  expect(tools.getToolDefinitions()).toMatchObject([
    { description: '问候', input_schema: { type: 'object' } },
  ])
  expect(await greet()).toBe('你好 小林')

  await call('deactivate', 'greeter')
  expect(toolNames()).toEqual([])
  // The deactivation doesn't outlast a restart: the new start finds the plugin in the folder and
  // activates it. That happens in the background, so greet is repeated until it succeeds.
  start()
  await vi.waitFor(greet) // it is activated automatically at the start
  expect(await call('uninstall', 'greeter')).toEqual({ success: true })
  expect([toolNames(), readdirSync(folder), existsSync(ranScript)]).toEqual([[], [], false])
})

test('installs a plugin’s dependencies without executing their scripts', async () => {
  expect(await call('installNpm', 'shouter', registry.address)).toMatchObject({ success: true })
  expect(await call('activate', 'shouter')).toEqual({ success: true })
  // This result needs loud-words, so it proves that the dependency was installed and can be
  // required from the plugin's folder.
  expect(await tools.executeTool('plugin:shouter:shout', { text: 'hey' })).toBe('HEY')
  expect(existsSync(ranScript)).toBe(false)
})

test.each(hostile)('unpacking the package $name writes nothing outside of its folder', async ({ name }) => {
  // The hard link points to this file, so it must exist before the package is unpacked.
  writeFileSync(join(outside, 'kept'), 'x')
  expect(await call('installNpm', name, registry.address)).toMatchObject({ success: false })
  expect([readdirSync(folder), readdirSync(outside)]).toEqual([[], ['kept']])
})

// Besides paths that lead elsewhere, the list has names that Windows treats specially: con is a
// device there, and a final dot is dropped.
test.each(['../outside', '.npm-install-tmp', 'con', 'a/b', '..', 'x.', ''])(
  'a plugin can’t have its folder called %j',
  async (id) => {
    const source = write('named', { 'plugin.json': { id } })
    expect(await call('install', source)).toMatchObject({ success: false })
    // The file kept was left by the tests above, so this test depends on running after them.
    expect([readdirSync(folder), readdirSync(outside)]).toEqual([[], ['kept']])
  },
)

test('only passes package names to npm', async () => {
  const trap = write('trap', { 'package.json': { name: 'trap', version: '1.0.0', scripts }, ...greeter('x') })
  // Emptied in place, because the registry keeps using the same array. It must still be empty at
  // the end, which shows that the texts were refused before any request.
  registry.asked.length = 0
  // The last part of a.tgz makes it an archive for npm, although it has the form of a package
  // name, so unpackPackage tests for that separately.
  for (const text of [trap, `file:${trap}`, `x@file:${trap}`, 'lin/greeter', '--global', 'x@..', 'a.tgz', ''])
    expect(await call('installNpm', text, registry.address)).toMatchObject({ success: false })
  expect(await call('installNpm', 'greeter', 'file:///')).toMatchObject({ success: false })
  expect([registry.asked, existsSync(ranScript)]).toEqual([[], false])
})

test.each([
  ['x-404', '未找到 npm 包 "x-404"，请检查包名是否正确'],
  ['greeter-cards', 'npm 安装失败: "greeter-cards" 不是有效的 Quorvel 插件（缺少 plugin.json）'],
  ['lonely', 'npm 安装失败: 没能安装它依赖的包：未找到 npm 包 "x-404"，请检查包名是否正确'],
])('explains why %s can’t be installed', async (name, error) => {
  // The message of an NpmFailure appears unchanged. For lonely, installDependencies wraps it in an
  // ordinary Error, which is why that message has the general prefix.
  expect(await call('installNpm', name, registry.address)).toEqual({ success: false, error })
})

test('replaces an older version from a folder completely or not at all', async () => {
  // The entries .git and lib/.env are hidden and must be left out of the copy.
  const source = write('source', { ...greeter('早'), '.git/x': '', 'lib/.env': '', 'lib/a.js': '' })
  // This link leads to a folder beside it, so it is copied as a real folder with its own a.js.
  symlinkSync(join(source, 'lib'), join(source, 'linked'))
  // This link leads back to the source itself. copyPlugin finds that path among the parents and
  // skips it; otherwise the copying would go round in circles.
  symlinkSync(source, join(source, 'lib/self'))
  // write puts its first argument below root, so root is cut off first: with root /tmp/p, the
  // folder /tmp/p/user-1 becomes /user-1. The file old.js must be gone after the replacement.
  write(`${folder.slice(root.length)}/greeter`, { ...greeter('旧'), 'old.js': '' })
  expect(await call('install', source)).toMatchObject({ success: true })
  const installed = () => readdirSync(join(folder, 'greeter'), { recursive: true }).sort()
  expect(await call('install', source)).toMatchObject({ success: true })
  const question = { detail: expect.stringContaining('替换已安装的：quorvel-greeter 1.2.0') }
  expect(messageBox).toHaveBeenLastCalledWith(expect.objectContaining(question))
  const files = ['index.js', 'lib', 'lib/a.js', 'linked', 'linked/a.js', 'plugin.json']
  expect(installed()).toEqual(files)

  // copyPlugin calls stat, which follows links and fails if the target is missing. The copy thus
  // breaks off, and the installed version must remain without leftovers beside it.
  symlinkSync(join(root, 'nowhere'), join(source, 'broken'))
  expect(await call('install', source)).toMatchObject({ success: false })
  expect([installed(), readdirSync(folder)]).toEqual([files, ['greeter']])
})

test('loads ES modules and CommonJS once, reports errors, and loads fixed code again', async () => {
  // Plugin a has no plugin.json and exports activate as a method of its default export, so
  // loadActivate finds it at the second place where it looks.
  write(`${folder.slice(root.length)}/a`, {
    'package.json': { name: 'a', main: 'a.mjs' },
    'a.mjs': `export default { async activate(api) {
      globalThis.starts = (globalThis.starts ?? 0) + 1
      api.registerTool('t', () => 1, {})
    } }`,
  })
  const broken = { 'plugin.json': { id: 'b', main: 'b.cjs' }, 'b.cjs': 'exports.activate = (' }
  const place = write(`${folder.slice(root.length)}/b`, broken)
  write(`${folder.slice(root.length)}/c`, {
    'plugin.json': { id: 'c', main: 'c.js' },
    'c.js': `exports.activate = () => { throw new Error('no licence') }`,
  })
  // The plugins were written after the start, so the program has to look for them again.
  await call('scan')
  // Two simultaneous activations must share one run of the code, which the counter shows.
  const both = await Promise.all([call('activate', 'a'), call('activate', 'a')])
  expect([both, (globalThis as { starts?: number }).starts]).toEqual([
    [{ success: true }, { success: true }],
    1,
  ])
  // The handler returns the number 1. PluginTool passes on strings and records as they are, but
  // wraps other values in an object.
  expect(await tools.executeTool('plugin:a:t', {})).toEqual({ result: 1 })

  // An error thrown by activate itself keeps its message, whereas one from loading the code gets a
  // prefix.
  expect(await call('activate', 'c')).toEqual({ success: false, error: 'no licence' })
  const refusal = { success: false, error: expect.stringMatching(/^它的代码无法加载：./) }
  expect(await call('activate', 'b')).toEqual(refusal)
  const { plugins } = (await call('list')) as { plugins: PluginSummary[] }
  expect(plugins.find(({ id }) => id === 'b')).toMatchObject({ status: 'error', error: refusal.error })
  // The path stays the same. After one failure, loadActivate adds try=1 to the URL, so Node reads
  // the file again instead of repeating the cached error.
  writeFileSync(join(place, 'b.cjs'), `exports.activate = (api) => { api.registerTool('t', () => 'b', {}) }`)
  expect(await call('activate', 'b')).toEqual({ success: true })
  expect(await tools.executeTool('plugin:b:t', {})).toBe('b')
})

test('doesn’t automatically activate a plugin during whose activation the program ended', async () => {
  // The marker file is written by hand, as if the program had ended during activation. The code
  // exports activate inside exports.default, which after the import is found at the third place,
  // the default of the default.
  const place = write(`${folder.slice(root.length)}/d`, {
    ...{ 'plugin.json': { id: 'd', main: 'd.js' }, '.starting': '' },
    'd.js': `exports.default = { activate: (api) => { api.registerTool('t', () => 'd') } }`,
  })
  start()
  const shown = async () => ((await call('list')) as { plugins: PluginSummary[] }).plugins
  await vi.waitFor(async () => expect(await shown()).toMatchObject([{ id: 'd', status: 'error' }]))
  // The plugin is passed over, so it counts neither as activated nor as failed.
  expect(await call('activateAll')).toEqual({ ok: true, success: [], failed: [] })
  // Activation on request still works, and once it is over the marker is removed.
  await call('activate', 'd')
  expect(await tools.executeTool('plugin:d:t', {})).toBe('d')
  expect(readdirSync(place).sort()).toEqual(['d.js', 'plugin.json'])
})

test('doesn’t automatically activate a plugin that ended the program later', async () => {
  const place = write(`${folder.slice(root.length)}/e`, {
    'plugin.json': { id: 'e', main: 'e.js' },
    'e.js': `exports.activate = (api) => { api.registerTool('end', () => globalThis.endProgram()) }`,
  })
  await call('scan')
  await call('activate', 'e')
  // The listener is found by its function name, so renaming markCrashingPlugin breaks this test.
  // Calling it directly spares the test from ending the process.
  const atEnd = process.listeners('exit').find(({ name }) => name === 'markCrashingPlugin') as () => void
  vi.stubGlobal('endProgram', atEnd)
  // Called from here, the stack trace contains no file of the plugin, so no marker is created.
  atEnd()
  expect(hasCrashedProgram(place)).toBe(false)
  // Now e.js itself makes the call and its path is in the stack trace, as if the plugin had ended
  // the program.
  await tools.executeTool('plugin:e:end', {})
  expect(hasCrashedProgram(place)).toBe(true)
})

test('a plugin can’t break requests to models, and has no tools after it failed', async () => {
  write(`${folder.slice(root.length)}/f`, {
    'plugin.json': { id: 'f', main: 'f.js' },
    'f.js': `exports.activate = (api) => {
      const own = { type: 'object', properties: { a: null, b: { type: 'string' } }, required: 'b' }
      const circular = { ...own, properties: { ...own.properties } }
      circular.properties.self = circular
      api.registerTool('own', () => 1, { inputSchema: own })
      api.registerTool('circular', () => 1, { inputSchema: circular })
      if (globalThis.fails) throw new Error('no')
    }`,
  })
  await call('scan')
  await call('activate', 'f')
  // In the first schema, the null property and the required that isn't a list are dropped. The
  // second can't be converted to JSON, so an empty schema takes its place.
  expect(tools.getToolDefinitions().map(({ input_schema }) => JSON.stringify(input_schema))).toEqual([
    '{"type":"object","properties":{"b":{"type":"string"}}}',
    '{"type":"object","properties":{}}',
  ])
  await call('deactivate', 'f')
  // The code reads this value when activate is called, after registering both tools. They must
  // therefore be removed again when it throws.
  vi.stubGlobal('fails', true)
  expect(await call('activate', 'f')).toMatchObject({ success: false })
  expect(toolNames()).toEqual([])
})

test('keeps a plugin in the list if it can’t be deleted', async () => {
  const manager = new PluginManager(folder, tools)
  // /dev/null isn't a folder, so deleting a path below it fails whatever rights the user has.
  manager.add({ id: 'fixed' }, '/dev/null/fixed')
  await expect(manager.uninstallPlugin('fixed')).rejects.toThrow()
  expect(manager.getPlugin('fixed')).toBeDefined()
})
