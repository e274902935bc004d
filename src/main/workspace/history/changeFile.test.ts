import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'

import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { changeFile } from './changeFile'

it.skipIf(process.platform !== 'linux')(
  'writes nothing outside if a folder becomes a link during the change',
  async () => {
    const top = realpathSync(mkdtempSync(join(tmpdir(), 'links-')))
    for (const name of ['outside', 'project/src']) mkdirSync(join(top, name), { recursive: true })
    for (const name of ['outside', 'project/src']) writeFileSync(join(top, name, 'a.txt'), 'old')
    const change = changeFile(join(top, 'project/src/a.txt'), { withoutHistory: true }, () => {
      renameSync(join(top, 'project/src'), join(top, 'project/lib'))
      symlinkSync(join(top, 'outside'), join(top, 'project/src'))
      return { text: 'new' }
    })
    await expect(change).rejects.toThrow('链接指向允许的目录之外')
    expect(readFileSync(join(top, 'outside/a.txt'), 'utf8')).toBe('old')
    await changeFile(join(top, 'project/new/b.txt'), { withoutHistory: true }, () => ({ text: 'new' }))
    expect(existsSync(join(top, 'project/new/b.txt'))).toBe(true)
  },
)
