import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import type { Socket } from 'node:net'
import { basename, dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { startProgram } from '../../../base/processes/childProcess'
import { userDataFolder } from '../../../base/program/appFolders'
import { readTextOf } from '../projectFiles'
import { perl } from './landlock'

/*
 * The user's programs start what they find in their caches. So commands get a view of the file system in which a layer of
 * their own lies above each of these folders ("overlayfs"): they read what the user has downloaded, and what they write
 * stays in the layer, for later commands. One process keeps that view, so that all commands share it.
 */

/** The numbers of the system calls `unshare` and `mount`. */
const calls = { x64: [272, 165], arm64: [97, 40] }[process.arch as string]
const [unshare, mount] = calls ?? []

const namesFile = '/etc/resolv.conf'

/** Answers each request for a layer with 1 if it could be made. */
const keeperScript = `
my ($user, $group) = ($> + 0, $) + 0);
syscall(${unshare}, $user ? 0x10020000 : 0x20000) == 0 or exit 1;
for ($user ? (['setgroups', 'deny'], ['uid_map', "$user $user 1"], ['gid_map', "$group $group 1"]) : ()) {
  open my $file, '>', "/proc/self/$$_[0]" or exit 1;
  syswrite $file, $$_[1] or exit 1;
}
syscall ${mount}, my $none = 'none', my $root = '/', 0, 0x84000, 0; # the layers are seen nowhere else
syscall ${mount}, my $names = shift, my $usual = '${namesFile}', $none, 0x1000, 0 if @ARGV;
$| = 1;
while (my $request = <STDIN>) {
  chomp $request;
  my ($folder, $lower, $upper, $work) = split /\\0/, $request;
  my $options = join ',', "lowerdir=$lower", "upperdir=$upper", "workdir=$work", 'userxattr';
  my $type = 'overlay';
  print syscall(${mount}, $type, $folder, $type, 0, $options) == 0 ? 1 : 0, "\\n";
  chmod 0700, "$work/work"; # so that the user can delete it
}`

interface Keeper {
  pid: number
  /** Puts a layer above a folder, and returns whether that was possible. */
  cover(folder: string): Promise<boolean>
}

/**
 * Returns a file that names this machine as the name server. Some programs, such as Node, accept answers only from the server
 * that they have asked, and in commands this program answers for all of them.
 */
function ownNamesFile(): string {
  const file = join(userDataFolder(), 'command-caches', 'resolv.conf')
  mkdirSync(dirname(file), { recursive: true })
  const others = readTextOf(namesFile).replace(/^\s*nameserver\b.*$/gm, '')
  writeFileSync(file, `nameserver 127.0.0.1\n${others}`)
  return file
}

let keeper: Promise<Keeper | undefined> | undefined

/**
 * Returns the id of the process in whose view of the file system each of the folders has its layer. Returns undefined if the
 * system doesn't allow that; then commands share the user's caches. `answersNames` says whether this program looks up names for
 * commands.
 */
export async function viewWithOwnCaches(
  folders: readonly string[],
  answersNames = false,
): Promise<number | undefined> {
  if (!calls) return undefined
  const { cover, pid } = (await (keeper ??= startKeeper(answersNames).catch(() => undefined))) ?? {}
  if (!cover) return undefined
  const areCovered = await Promise.all(folders.map(cover))
  return areCovered.every(Boolean) ? pid : undefined
}

async function startKeeper(answersNames: boolean): Promise<Keeper | undefined> {
  const args = ['-e', keeperScript, ...(answersNames ? [ownNamesFile()] : [])]
  const child = startProgram(perl, args, { stdio: ['pipe', 'pipe', 'ignore'] })
  const ended = once(child, 'exit').then(() => (keeper = undefined))
  child.stdin!.on('error', () => {})
  for (const part of [child, child.stdin as Socket, child.stdout as Socket]) part.unref()
  const answers = createInterface(child.stdout!)[Symbol.asyncIterator]()
  const covered = new Map<string, Promise<boolean>>()
  let last: Promise<unknown> = Promise.resolve()
  const request = async (folder: string): Promise<boolean> => {
    const own = join(userDataFolder(), 'command-caches', folder.slice(1).replaceAll('/', '%'))
    const parts = ['files', 'work', 'empty'].map((name) => join(own, name))
    for (const part of parts) mkdirSync(part, { recursive: true })
    const [files, work, empty] = parts
    // Build daemons of the user would run a command's build outside of the sandbox.
    const lower = basename(folder) === 'daemon' ? empty : folder
    const escaped = [lower, files, work].map((path) => path!.replace(/[\\:,]/g, '\\$&'))
    child.stdin!.write(`${[folder, ...escaped].join('\0')}\n`)
    const { value } = (await Promise.race([answers.next(), ended.then(() => ({ value: '0' }))])) as {
      value: string
    }
    return value === '1'
  }
  const cover: Keeper['cover'] = (folder) => {
    const known = covered.get(folder)
    if (known) return known
    const answer = last.then(() => request(folder)).catch(() => false)
    covered.set(folder, answer)
    last = answer
    return answer
  }
  return { pid: child.pid!, cover }
}
