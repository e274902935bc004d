import { spawn } from 'node:child_process'
import type { Socket } from 'node:net'

/** Reads lists of process groups until this program is gone, and then ends the last ones. */
const script =
  'while read -r line; do last=$line; done; for group in $last; do kill -s KILL -- "-$group"; done'

let input: Socket | undefined

/**
 * Has a shell end these programs at once if this one is killed, so that nothing goes on changing files unseen. On Windows
 * the next start ends them.
 */
export function endAfterKill(pids: Iterable<number>): void {
  if (process.platform === 'win32') return
  input ??= startShell()
  input.write(`${[...pids].join(' ')}\n`)
}

function startShell(): Socket {
  const shell = spawn('/bin/sh', ['-c', script], {
    detached: true,
    env: {},
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  shell.on('error', () => {}) // the next start ends what is left, too
  shell.unref()
  const stdin = shell.stdin as Socket
  stdin.on('error', () => (input = undefined))
  stdin.unref()
  return stdin
}
