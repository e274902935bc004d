// `npm test`: makes the machine ready, then checks types, lint and format, and runs every test.
import { spawnSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import './nodeVersion.js'

const checks = [
  ['tsc', '-b'],
  ['oxlint', '--deny-warnings'],
  ['prettier', '--check', '--log-level', 'warn', '.'],
  ['vitest', 'run', ...process.argv.slice(2)],
]

// An old Node reads neither what follows nor a top-level `await`.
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
