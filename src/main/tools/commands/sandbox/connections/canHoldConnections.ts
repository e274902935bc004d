import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { runProgram } from '../../../../base/processes/childProcess'
import { confined, isSandboxSupported, perl } from '../landlock'
import { canSuperviseConnections } from './connectionScript'
import { holdConnections, testHost } from './holdConnections'

let isPossible: Promise<boolean> | undefined

/** Whether the sandbox can hold connections to other machines until they are allowed. */
export const canHoldConnections = (): Promise<boolean> => (isPossible ??= tryConnection().catch(() => false))

const client = `
  use IO::Socket::INET;
  my $socket = IO::Socket::INET->new(PeerAddr => $ARGV[0], PeerPort => $ARGV[1], Timeout => 3) or exit 1;
  exit(<$socket> eq "ok\\n" ? 0 : 1)`

/**
 * Looks up a name and connects to it from inside the sandbox. Some systems or containers forbid a part of what this
 * needs, such as looking into another process; then connections aren't held, because all of them would fail.
 */
async function tryConnection(): Promise<boolean> {
  if (!canSuperviseConnections || !(await isSandboxSupported())) return false
  const server = createServer((socket) => socket.end('ok\n'))
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  const { port } = server.address() as AddressInfo
  const asked: string[] = []
  const held = await holdConnections(async (host) => {
    asked.push(host)
    return 'allowed'
  })
  try {
    const files = { writable: ['/dev'], closed: [], readable: [] }
    const sockets = { open: [], closed: [], screen: [] }
    const call = { program: perl, args: ['-e', client, testHost, String(port)] }
    const { program, args } = confined(call, {
      ...files,
      connections: { ...held.guard, sockets, mayEndOthers: false },
    })
    const { exitCode } = await runProgram(program, args, { timeoutMs: 10_000 })
    return exitCode === 0 && asked.includes(testHost)
  } finally {
    held.close()
    server.close()
  }
}
