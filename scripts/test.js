// `npm test` sets up the machine, checks types, lint and format, and runs all tests.
import { spawnSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import './nodeVersion.js'

const checks = [
  ['tsc', '-b'],
  ['oxlint', '--deny-warnings'],
  ['prettier', '--check', '--log-level', 'warn', '.'],
  ['vitest', 'run', ...process.argv.slice(2)],
]

// Old Node versions can't parse the modules below, nor a top-level `await`, so import them only after the version
// check.
void import('./ready.js').then(({ makeReady }) => makeReady({ forDevelopment: true })).then(runChecks)

function runChecks() {
  for (const [program, ...args] of checks) {
    console.log(`\n> ${program} ${args.join(' ')}`)
    const { status } = spawnSync('npx', ['--no-install', program, ...args], {
      cwd: fileURLToPath(new URL('..', import.meta.url)),
      stdio: 'inherit',
      shell: process.platform === 'win32',
    })
    if (status !== 0) process.exit(status || 1)
  }
}
