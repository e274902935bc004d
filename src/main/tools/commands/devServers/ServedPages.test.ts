/*
 * Starts a small web server without `DevServers`, as a user would, and checks that `ServedPages`
 * finds it by its working directory and matches files to URLs by their titles. The pages therefore
 * need different titles.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ServedPages } from './ServedPages'

/**
 * The system reports working directories with links resolved, and the temporary folder can be a
 * link.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'served-')))
/**
 * Without addresses from the agent, only the search of the machine can find the server.
 */
const pages = new ServedPages({ addresses: () => [] })
const page = (title: string) => `<!doctype html><title>${title}</title>`

/** A server for the files in "public". It returns the first page for unknown paths. */
const program = `const { readFileSync } = require('node:fs')
const server = require('node:http').createServer(({ url }, response) => {
  const read = (name) => readFileSync('public/' + name)
  try { response.end(read(url.slice(1))) } catch { response.end(read('index.html')) }
}).listen(0, () => console.log(server.address().port))`

let address: string
/**
 * It starts before the files exist, which works because it reads them on each request.
 */
const server = spawn(process.execPath, ['-e', program], { cwd: folder })
beforeAll(async () => {
  mkdirSync(join(folder, 'public'))
  mkdirSync(join(folder, 'notes'))
  writeFileSync(join(folder, 'package.json'), '{ "scripts": { "test": "x", "start": "node server.js" } }')
  writeFileSync(join(folder, 'public/index.html'), page('茶店'))
  writeFileSync(join(folder, 'public/admin.html'), page('后台'))
  writeFileSync(join(folder, 'notes/plan.html'), page('计划'))
  const port = await new Promise((resolve) => server.stdout.once('data', resolve))
  address = `http://localhost:${String(port).trim()}/`
})
afterAll(() => {
  server.kill()
  rmSync(folder, { recursive: true })
})

// Windows doesn't report the working directory of a process.
it.skipIf(process.platform === 'win32')('finds the pages of a server that the user has started', async () => {
  expect(await pages.inFolder(folder)).toBe(address.slice(0, -1))
  // The server runs in the parent folder, not inside `notes`.
  expect(await pages.inFolder(join(folder, 'notes'))).toBeUndefined()
  expect(await pages.ofFile(join(folder, 'public/index.html'))).toBe(address)
  expect(await pages.ofFile(join(folder, 'public/admin.html'))).toBe(`${address}admin.html`)
  // The server answers with its first page here, whose title differs from the file's.
  expect(await pages.ofFile(join(folder, 'notes/plan.html'))).toBeUndefined()
})

it('returns the command that starts the server of a project', () => {
  // `public` has no manifest, so the search goes up; `test` isn't a start script.
  expect(pages.startCommandOf(join(folder, 'public/index.html'))).toBe('npm start')
})
