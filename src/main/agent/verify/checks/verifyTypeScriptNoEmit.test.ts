import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import type { RunCheck } from './checkRunner'
import { verifyTypeScriptNoEmit } from './verifyTypeScriptNoEmit'

const root = mkdtempSync(join(tmpdir(), 'types-'))
vi.stubEnv('TMPDIR', root) // where the compiler's state is kept
afterAll(() => rmSync(root, { recursive: true }))

it('checks a new copy of a project from the state of the last check, and finds what a change breaks elsewhere', async () => {
  const hadState: boolean[] = []
  const run: RunCheck = async (command, { folder }) => {
    if (typeof command === 'string') throw new Error(command)
    hadState.push(existsSync(join(folder, command.args.at(-1)!)))
    const { status, stdout } = spawnSync(command.program, command.args, { cwd: folder, encoding: 'utf8' })
    return { kind: 'exited', exitCode: status ?? -1, stdout, output: stdout }
  }
  const check = async (copy: string, price: string) => {
    const folder = join(root, copy)
    mkdirSync(folder)
    symlinkSync(resolve('node_modules'), join(folder, 'node_modules'), 'junction')
    writeFileSync(join(folder, 'tsconfig.json'), '{ "compilerOptions": { "types": [] } }')
    writeFileSync(join(folder, 'price.ts'), `export const price = ${price}\n`)
    writeFileSync(
      join(folder, 'total.ts'),
      "import { price } from './price'\nexport const total: number = price\n",
    )
    const { ok, output } = await verifyTypeScriptNoEmit({ folder, original: join(root, 'shop') }, run)
    expect(readdirSync(folder)).toHaveLength(4) // the state is not left among the project's files
    return { ok, output }
  }
  expect(await check('first', '3')).toMatchObject({ ok: true })
  const broken = { ok: false, output: expect.stringContaining('total.ts(2,14): error TS2322') }
  expect(await check('second', "'three'")).toMatchObject(broken)
  expect(await check('third', "'three'")).toMatchObject(broken)
  expect(await check('fourth', '4')).toMatchObject({ ok: true })
  expect(hadState).toEqual([false, true, true, true])
})
