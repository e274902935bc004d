// `npm run bench`: measures what users wait for, in the real program.
//   npm run bench -- window search     only the measurements of these names
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { makeReady } from './ready.js'

await makeReady()
const { build } = await import('vite')
const { root } = await import('./build.js')
const outDir = join(root, 'out/bench')
await build({
  root,
  configFile: false,
  logLevel: 'warn',
  build: { ssr: join(root, 'test/bench/index.ts'), outDir, emptyOutDir: true, target: 'node20' },
})
const { status } = spawnSync(process.execPath, [join(outDir, 'index.js'), ...process.argv.slice(2)], {
  cwd: root,
  stdio: 'inherit',
})
process.exit(status ?? 1)
