import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { DeployTool } from './DeployTool'

const top = mkdtempSync(join(tmpdir(), 'deploy-'))
const placeholder = 'echo "Error: no deploy specified"'

/** Fake programs, so that the tests publish nothing. */
beforeAll(() => {
  for (const name of ['npx', 'yarn'])
    writeFileSync(join(top, name), `#!/bin/sh\necho ran ${name} "$@"\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${top}${delimiter}${process.env.PATH}`)
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(top, { recursive: true })
})

it.each([
  {
    project: 'own script',
    scripts: { deploy: 'echo published' },
    files: ['yarn.lock'],
    platform: 'vercel',
    answer: { success: true, deployed: true, output: 'ran yarn run deploy' },
  },
  {
    project: 'failing script',
    scripts: { deploy: 'exit 3' },
    answer: { success: false, deployed: false, detail: 'deploy 脚本执行失败，请查看上方输出定位问题' },
  },
  {
    project: 'platform in a script',
    scripts: { deploy: placeholder, build: 'vercel build' },
    answer: { success: true, platform: 'Vercel', output: 'ran npx vercel --prod --yes' },
  },
  {
    project: 'named platform',
    scripts: {},
    platform: 'edgeone',
    answer: { success: true, platform: 'EdgeOne Pages', output: 'ran npx edgeone pages deploy' },
  },
  {
    project: 'placeholder only',
    scripts: { deploy: placeholder, publish: 'gh-pages -d dist' },
    answer: { success: false, deployed: false, platform: 'GitHub Pages' },
  },
  {
    project: 'nothing to go by',
    scripts: {},
    platform: 'gh-pages',
    answer: {
      success: false,
      deployed: false,
      detail: expect.stringContaining('当前项目没有可用的部署脚本'),
    },
  },
])('$project', async ({ project, scripts, files = [], platform, answer }) => {
  const folder = join(top, project)
  mkdirSync(folder)
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts }))
  for (const name of files) writeFileSync(join(folder, name), '')
  expect(await new DeployTool().execute({ platform }, { workspacePath: folder })).toMatchObject(answer)
})

it('asks before a script that changes files outside of the project', async () => {
  const folder = join(top, 'harmful')
  mkdirSync(folder)
  const deploy = 'cp README.md ~/.bashrc'
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { deploy } }))
  const consent = await new DeployTool().consentFor({}, { workspacePath: folder })
  expect(consent).toMatchObject({
    subject: 'npm run deploy',
    folder,
    reason: expect.stringContaining('.bashrc'),
  })
})
