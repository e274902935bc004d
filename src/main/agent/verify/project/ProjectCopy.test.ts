import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { ProjectCopy } from './ProjectCopy'

const folder = mkdtempSync(join(tmpdir(), 'copied-'))
afterAll(() => rmSync(folder, { recursive: true }))

it.each(['shop/node_modules', 'packages'])(
  'writing to a copy does not change the project, with packages in %s',
  async (place) => {
    const modules = join(folder, place)
    const files = ['client/index.js', '.pnpm/client@1/index.js', '.cache/large', 'target/index.js']
    for (const name of files) {
      mkdirSync(dirname(join(modules, name)), { recursive: true })
      writeFileSync(join(modules, name), 'old')
    }
    const project = join(folder, 'shop')
    mkdirSync(project, { recursive: true })
    writeFileSync(join(project, 'package.json'), '{}')
    if (place === 'packages') {
      rmSync(join(project, 'node_modules'), { recursive: true, force: true })
      symlinkSync(modules, join(project, 'node_modules'))
    }
    const copy = await ProjectCopy.make(project)
    const inCopy = files.map((name) => join(copy.folder, 'node_modules', name))
    expect(inCopy.map((path) => existsSync(path))).toEqual([true, true, false, true])
    writeFileSync(inCopy[0]!, 'new')
    expect(readFileSync(join(modules, files[0]!), 'utf8')).toBe('old')
    copy.remove()
  },
)
