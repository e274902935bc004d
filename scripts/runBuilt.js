// Runs a TypeScript file from `test/` with the built program.
import { spawnSync } from 'node:child_process'
import { basename, dirname, join } from 'node:path'
import { makeReady } from './ready.js'

export async function runBuilt(entry) {
  await makeReady({ forDevelopment: true })
  const { build } = await import('vite')
  const { root } = await import('./build.js')
  const outDir = join(root, 'out', basename(dirname(entry)))
  await build({
    root,
    configFile: false,
    logLevel: 'warn',
    build: { ssr: join(root, entry), outDir, emptyOutDir: true, target: 'node20' },
  })
  const { status } = spawnSync(process.execPath, [join(outDir, 'index.js'), ...process.argv.slice(2)], {
    cwd: root,
    stdio: 'inherit',
  })
  process.exit(status ?? 1)
}
