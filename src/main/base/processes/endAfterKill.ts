import { spawn } from 'node:child_process'
import { Socket } from 'node:net'
import type { Writable } from 'node:stream'

/**
 * Reads lists of process groups, one per line, until this program has ended. Then kills the groups of the last line.
 */
const script =
  'while read -r line; do last=$line; done; for group in $last; do kill -s KILL -- "-$group"; done'

let input: Writable | undefined

/**
 * Starts a shell that kills these programs if this program is killed, so that nothing continues to change files. On
 * Windows, the next start ends them.
 */
export function endAfterKill(pids: Iterable<number>): void {
  if (process.platform === 'win32') return
  input ??= startShell()
  input.write(`${[...pids].join(' ')}\n`)
}

function startShell(): Writable {
  const shell = spawn('/bin/sh', ['-c', script], {
    detached: true,
    env: {},
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  shell.on('error', () => {}) // then the next start ends the programs
  shell.unref()
  shell.stdin.on('error', () => (input = undefined))
  if (shell.stdin instanceof Socket) shell.stdin.unref()
  return shell.stdin
}
