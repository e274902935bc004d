import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { delimiter, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { entryAt, isFile } from '../../../base/files/fileEntry'
import { runProgram, startProgram } from '../../../base/processes/childProcess'
import { findProgram } from '../../../base/processes/findProgram'
import { extendSearchPath } from '../../../base/processes/searchPath'
import { userDataFolder } from '../../../base/program/appFolders'
import { commandEnvironment } from '../launch/commandEnvironment'
import type { MayShow } from './connections/holdConnections'
import { listenForCommands } from './listenForCommands'
import {
  type AgreedCall,
  allowedEdits,
  isHarmless,
  isSameCall,
  isShowing,
  outsidePrograms,
  type RunningCall,
} from './outsideCalls'

/*
 * Some programs don't work in the sandbox: `lsof` can't see the user's other processes, and `git config --global` can't
 * replace a file in the home folder. For each of them, the search path of commands begins with a script of the same name.
 * It asks this server to run the call outside of the sandbox, and otherwise runs the program itself. So that also works
 * in the middle of a command line, and in scripts.
 */

/** The folder of these scripts. Commands can read it but not change it. */
export const outsideFolder = () => join(userDataFolder(), 'outside-programs')

/** What a command may do outside of the sandbox. */
interface Consent {
  calls: readonly AgreedCall[]
  /** Paths that the command may change, also by other calls. */
  changes: readonly string[]
  /** Undefined if windows need no consent. */
  mayShow?: MayShow
}

/** The consent for each running command, by its key. */
const consents = new Map<string, Consent>()

interface OutsideAccess {
  /** Environment variables for the command. */
  settings: Record<string, string>
  /** The socket that the command has to reach. */
  sockets: string[]
  /** Has to be called after the command has ended. */
  close(): void
}

/** Lets a command in the sandbox run some programs outside. */
export async function offerOutsidePrograms(consent: Consent): Promise<OutsideAccess> {
  try {
    return await offer(consent)
  } catch (error) {
    console.warn('[Sandbox] 命令不能在沙箱外运行程序:', error) // for example because the disk is full
    return { settings: {}, sockets: [], close: () => {} }
  }
}

async function offer(consent: Consent): Promise<OutsideAccess> {
  const key = randomUUID()
  const folder = makeScripts()
  server ??= startServer().catch((error) => {
    server = undefined // the next command tries again
    throw error
  })
  const address = await server
  const needed = new Set([
    ...consent.calls.map(({ name }) => name),
    ...(consent.changes.some(isFile) ? outsidePrograms.editing : []),
  ])
  const folders = [...needed, 'always'].map((name) => join(folder, name))
  const path = [...folders, extendSearchPath(process.env.PATH)].join(delimiter)
  consents.set(key, consent)
  return {
    settings: { PATH: path, QUORVEL_OUTSIDE: `${address}:${key}` },
    sockets: [address],
    close: () => void consents.delete(key),
  }
}

let madeIn: string | undefined

function makeScripts(): string {
  const folder = outsideFolder()
  if (madeIn === folder) return folder
  rmSync(folder, { recursive: true, force: true })
  const env = { PATH: extendSearchPath(process.env.PATH) }
  const make = (group: string, name: string) => {
    if (!findProgram(name, env)) return
    mkdirSync(join(folder, group), { recursive: true })
    writeFileSync(join(folder, group, name), script, { mode: 0o755 })
  }
  for (const name of outsidePrograms.always) make('always', name)
  for (const name of outsidePrograms.agreed) make(name, name)
  madeIn = folder
  return folder
}

const script = `#!/usr/bin/perl
# Asks Quorvel to run this program outside of the sandbox. Runs it here if that isn't allowed.
use Socket;
my ($folder, $name) = $0 =~ m{(.*)/.*/(.*)};
my ($address, $key) = $ENV{QUORVEL_OUTSIDE} =~ /(.*):(.*)/;
my $input = $name =~ /^(?:crontab|at|batch)$/ && !grep(/^-[lf]/, @ARGV) ? join('', <STDIN>) : '';
socket(my $app, AF_UNIX, SOCK_STREAM, 0);
if (connect $app, sockaddr_un($address)) {
  syswrite $app, join("\\0", $key, readlink '/proc/self/cwd', $input, $name, @ARGV);
  shutdown $app, 1;
  if (<$app> =~ /^(\\d+) (\\d+)$/) {
    read $app, my $output, $2;
    print $output;
    print STDERR <$app>;
    exit $1;
  }
}
$ENV{PATH} = join ':', grep { index $_, $folder } split /:/, $ENV{PATH};
exec { $name } $name, @ARGV;
`

/** Resolves to the address of the server. */
let server: Promise<string> | undefined

async function startServer(): Promise<string> {
  const listening = createServer({ allowHalfOpen: true }, (socket) => {
    socket.on('error', () => {}) // the command was stopped
    respond(socket).catch(() => socket.destroy()) // then the script runs the program itself
  })
  return listenForCommands(listening, 'outside')
}

async function respond(socket: Socket): Promise<void> {
  let request = ''
  const parts = socket.setEncoding('utf8').iterator({ destroyOnReturn: false })
  for await (const part of parts) request += part
  const [key = '', folder = '', input, name = '', ...args] = request.split('\0')
  const call = { name, args, folder }
  const { calls = [], changes = [], mayShow } = consents.get(key) ?? {}
  const agreed = calls.find((known) => isSameCall(call, known))?.changes ?? allowedEdits(call, changes)
  if (agreed) socket.end(await keepingFiles(agreed, () => resultOf(call, input)))
  else if (isShowing(call)) {
    const isAllowed = !mayShow || (await mayShow())
    socket.end(isAllowed ? await show(call) : `1 0\n${name} 没有打开：用户没有允许打开窗口\n`)
  } else socket.end(isHarmless(call) ? await resultOf(call, input) : '')
}

/** Shows something to the user in a program that stays open after the command, and also after this program. */
async function show({ name, args, folder }: RunningCall): Promise<string> {
  const isThere = (arg: string) => /^-|:/.test(arg) || existsSync(join(folder, arg))
  if (!args.every(isThere)) return '' // the program reports that in the sandbox
  const options = { cwd: folder, stdio: 'ignore', outlivesProgram: true, isCommand: true } as const
  const child = startProgram(name, args, options)
  const [exitCode] = await Promise.race([once(child, 'exit'), wait(3000, [0], { ref: false })])
  return `${exitCode ?? 1} 0\n${exitCode === 0 ? '' : `${name} 没有打开 ${args.join(' ')}\n`}`
}

const addedOptions: Record<string, string[]> = {
  // The folder may exist already, because the sandbox needs it.
  mkdir: ['-p'],
  // These programs could otherwise run others.
  sed: ['--sandbox'],
  sqlite3: ['-safe'],
}

async function resultOf({ name, args, folder }: RunningCall, input?: string): Promise<string> {
  const { exitCode, stdout, stderr } = await runProgram(name, [...(addedOptions[name] ?? []), ...args], {
    ...{ cwd: folder, input, env: commandEnvironment(), isCommand: true },
    timeoutMs: 60_000,
  })
  return `${exitCode < 0 ? 1 : exitCode} ${Buffer.byteLength(stdout)}\n${stdout}${stderr}`
}

/**
 * If a program replaces files by new ones, writes their content to the original files and puts those back. The sandbox
 * gives access to files, not to their names, so the rest of the command could otherwise not read them.
 */
async function keepingFiles<T>(paths: readonly string[], work: () => Promise<T>): Promise<T> {
  const kept = paths.flatMap((path) => {
    const original = join(outsideFolder(), randomUUID())
    try {
      if (!lstatSync(path).isFile()) return []
      linkSync(path, original)
      return [{ path, original }]
    } catch {
      return [] // it doesn't exist, or is on another disk
    }
  })
  try {
    return await work()
  } finally {
    for (const { path, original } of kept) {
      const found = entryAt(path)
      if (found?.isFile() && found.ino !== statSync(original).ino) {
        writeFileSync(original, readFileSync(path))
        renameSync(original, path)
      } else rmSync(original)
    }
  }
}
