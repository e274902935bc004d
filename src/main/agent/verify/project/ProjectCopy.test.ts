/*
 * Makes real copies of small projects and checks both sides: a write in the copy must not reach
 * the project, and links between packages must end in the copy. One temporary folder serves all
 * tests, and `shop` is used more than once, so folders are created with `recursive`, which accepts
 * existing ones.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { ProjectCopy } from './ProjectCopy'

const folder = mkdtempSync(join(tmpdir(), 'copied-'))
afterAll(() => rmSync(folder, { recursive: true }))

/** Ordinary users may not create links on Windows, and those of Wine don't work. */
const hasLinks = process.platform !== 'win32'

it.each(['shop/node_modules', ...(hasLinks ? ['packages'] : [])])(
  'writing to a copy does not change the project, with packages in %s',
  async (place) => {
    const modules = join(folder, place)
    // `.cache` is left out among packages too, but `target` is skipped only at the top of a
    // project, so a package of that name must arrive.
    const files = ['client/index.js', '.pnpm/client@1/index.js', '.cache/large', 'target/index.js']
    for (const name of files) {
      mkdirSync(dirname(join(modules, name)), { recursive: true })
      writeFileSync(join(modules, name), 'old')
    }
    const project = join(folder, 'shop')
    mkdirSync(project, { recursive: true })
    writeFileSync(join(project, 'package.json'), '{}')
    if (place === 'packages') {
      // The first case has left a real folder here, which must give way to the link.
      rmSync(join(project, 'node_modules'), { recursive: true, force: true })
      symlinkSync(modules, join(project, 'node_modules'))
    }
    const copy = await ProjectCopy.make(project)
    const inCopy = files.map((name) => join(copy.folder, 'node_modules', name))
    expect(inCopy.map((path) => existsSync(path))).toEqual([true, true, false, true])
    // Writes into the existing file, so a copy that was only a link would change the original too.
    writeFileSync(inCopy[0]!, 'new')
    expect(readFileSync(join(modules, files[0]!), 'utf8')).toBe('old')
    copy.remove()
  },
)

it.runIf(hasLinks)(
  'leads the links of a copy into the copy on Windows, where they are absolute',
  async () => {
    const project = join(folder, 'monorepo')
    const [app, library] = [join(project, 'packages/app'), join(project, 'packages/library')]
    for (const path of [join(app, 'node_modules'), library]) mkdirSync(path, { recursive: true })
    writeFileSync(join(project, 'package.json'), '{"workspaces":["packages/*"]}')
    writeFileSync(join(library, 'index.js'), 'old')
    symlinkSync(library, join(app, 'node_modules/library'))
    // A link without a target must not make the copy fail.
    symlinkSync(join(library, 'gone.js'), join(app, 'node_modules/gone.js'))

    const system = Object.getOwnPropertyDescriptor(process, 'platform')!
    // `ProjectCopy` reads the platform once while loading, so it has to be loaded again after the
    // change.
    vi.resetModules()
    Object.defineProperty(process, 'platform', { ...system, value: 'win32' })
    try {
      const onWindows = (await import('./ProjectCopy')).ProjectCopy
      const copy = await onWindows.make(project)
      writeFileSync(join(copy.folder, 'packages/app/node_modules/library/index.js'), 'new')
      // Reading by the direct path shows that the link led to the copy's own library.
      expect(readFileSync(join(copy.folder, 'packages/library/index.js'), 'utf8')).toBe('new')
      expect(readFileSync(join(library, 'index.js'), 'utf8')).toBe('old')
      copy.remove()
    } finally {
      Object.defineProperty(process, 'platform', system)
    }
  },
)

it('names the files of the project in an output with paths of this or an earlier copy', async () => {
  const project = join(folder, 'shop')
  mkdirSync(project, { recursive: true })
  // Both copies have the same project name but different `run-` folders, and the first must
  // translate the paths of both.
  const [copy, earlier] = [await ProjectCopy.make(project), await ProjectCopy.make(project)]
  const output = [copy, earlier].map(({ folder }) => `${join(folder, 'a.js')}: wrong`).join('\n')
  // `make` resolves links in the project's path, and the temporary folder may itself be behind
  // one.
  const line = `${join(realpathSync(project), 'a.js')}: wrong`
  expect(copy.toOriginal(output)).toBe(`${line}\n${line}`)
  for (const each of [copy, earlier]) each.remove()
})
