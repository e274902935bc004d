import { spawn } from 'node:child_process'
import { Socket } from 'node:net'
import type { Writable } from 'node:stream'

/** Reads lists of process groups until this program is gone, and then ends the last ones. */
const script =
  'while read -r line; do last=$line; done; for group in $last; do kill -s KILL -- "-$group"; done'

let input: Writable | undefined

/**
 * Has a shell end these programs at once if this one is killed, so that nothing goes on changing files unseen. On Windows
 * the next start ends them.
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
  shell.on('error', () => {}) // the next start ends what is left, too
  shell.unref()
  shell.stdin.on('error', () => (input = undefined))
  if (shell.stdin instanceof Socket) shell.stdin.unref()
  return shell.stdin
}
