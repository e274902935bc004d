import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { StoredList } from './storedList'

it('a change that could not be written has no effect', async () => {
  const root = mkdtempSync(join(tmpdir(), 'list-'))
  const folder = join(root, 'data')
  const names = new StoredList(join(folder, 'names.json'), (name) => typeof name === 'string')
  writeFileSync(folder, 'stands in its way')
  await expect(names.change(() => ['甲'])).rejects.toThrow()
  expect(await names.all()).toEqual([])

  rmSync(folder)
  await names.change((before) => [...before, '乙'])
  expect(JSON.parse(readFileSync(join(folder, 'names.json'), 'utf8'))).toEqual(['乙'])
  rmSync(root, { recursive: true })
})
