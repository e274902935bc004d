import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join, resolve } from 'node:path'
import { expect, it } from 'vitest'
import { Program, removeFolder } from './program'

const vite = resolve('node_modules/vite/bin/vite.js')

function isFree(port: number, host: string): Promise<boolean> {
  return new Promise((answer) => {
    const server = createServer()
    server.once('error', () => answer(false))
    server.listen(port, host, () => server.close(() => answer(true)))
  })
}

it('ends the development servers of the agent when the program quits', async () => {
  const program = await Program.start()
  const workspacePath = join(program.home, 'project')
  mkdirSync(workspacePath)
  writeFileSync(
    join(workspacePath, 'package.json'),
    JSON.stringify({ scripts: { dev: `node "${vite}" --port 47330` } }),
  )
  writeFileSync(join(workspacePath, 'index.html'), '<h1>Hello</h1>')
  const answer = await program.page.evaluate(
    (context) => hostApi.tools.execute({ name: 'shell-exec', args: { command: 'npm run dev' }, context }),
    { workspacePath },
  )
  expect(answer).toMatchObject({ success: true, data: { success: true, devServerStatus: 'healthy' } })
  const { url } = (answer as { data: { url: string } }).data
  expect(await (await fetch(url)).text()).toContain('<h1>Hello</h1>')
  await program.quit()
  expect(
    await Promise.all(['127.0.0.1', '::1'].map((host) => isFree(Number(new URL(url).port), host))),
  ).toEqual([true, true])
  await removeFolder(program.home)
}, 60_000)
