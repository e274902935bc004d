// `npm test` sets up the machine, checks types, lint and format, and runs all tests.
import { spawnSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import './nodeVersion.js'

/** These run in parallel. Each prints its output when it has finished. */
const checks = [
  ['tsc', '-b'],
  ['oxlint', '--deny-warnings'],
  ['prettier', '--check', '--cache', '--log-level', 'warn', '.'],
]
const tests = ['vitest', 'run', ...process.argv.slice(2)]
const options = {
  cwd: fileURLToPath(new URL('..', import.meta.url)),
  shell: process.platform === 'win32',
}

// Old Node versions can't parse the modules below, nor a top-level `await`, so import them only after the version
// check.
void import('./ready.js').then(async ({ makeReady }) => {
  await makeReady({ forDevelopment: true })
  const { run } = await import('./run.js')
  const results = await Promise.all(
    checks.map(async (check) => {
      const { status, output } = await run('npx', ['--no-install', ...check], options)
      console.log(`\n> ${check.join(' ')}\n${output}`.trimEnd())
      return status
    }),
  )
  if (results.some((status) => status !== 0)) process.exit(1)
  console.log(`\n> ${tests.join(' ')}`)
  const { status } = spawnSync('npx', ['--no-install', ...tests], { ...options, stdio: 'inherit' })
  process.exit(status ?? 1)
})
