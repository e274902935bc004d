import { constants, existsSync } from 'node:fs'
import { runProgram } from '../../../base/processes/childProcess'
import { connectionScript } from './connections/connectionScript'

/** The files that a program in the sandbox may access. All paths are absolute and contain no links. */
export interface Confinement {
  /** The folders in which files may be changed. */
  writable: readonly string[]
  /** The folders in which files may not be read. */
  closed: readonly string[]
  /** The parts of the closed folders that may still be used. */
  readable: readonly string[]
  /** Who decides about connections. If undefined, all of them are possible. */
  connections?: ConnectionGuard
  /** The id of the process whose view of the file system is used. It contains the caches of commands. */
  viewOf?: number
}

/** Sockets with a name, and folders with such sockets, by what commands may do with them. */
export interface SocketAccess {
  open: readonly string[]
  closed: readonly string[]
  /** Sockets through which programs show windows and play sounds. The user is asked about them. */
  screen: readonly string[]
}

export interface ConnectionGuard {
  /** The socket on which this program answers whether a connection may be made. */
  address: string
  /** Identifies the command. */
  key: string
  /** The port on this machine at which names can be looked up. */
  namesPort: number
  /** Ports on this machine that lead to other machines. */
  proxyPorts: readonly number[]
  /** All other sockets are open, except those of the user's own programs. */
  sockets: SocketAccess
  /** Whether the command may end programs that no command has started. */
  mayEndOthers: boolean
}

interface ProgramStart {
  program: string
  args: readonly string[]
}

/** Perl is used to make system calls, because Node can't. It is part of all common Linux distributions. */
export const perl = '/usr/bin/perl'

/** The number of the system call `prctl`. Those of Landlock are the same on all architectures. */
const controlCall = { x64: 157, arm64: 167, riscv64: 167, loong64: 167, ppc64: 171, s390x: 172 }[
  process.arch as string
]

/** The number of the system call `setns`. */
const enterCall = { x64: 308, arm64: 268 }[process.arch as string]

let isSupported: Promise<boolean> | undefined

/** Whether this system supports the sandbox. It needs Linux 5.19 or later with Landlock enabled. */
export const isSandboxSupported = (): Promise<boolean> => (isSupported ??= checkSupport())

async function checkSupport(): Promise<boolean> {
  if (process.platform !== 'linux' || !controlCall || !existsSync(perl)) return false
  // The first version of Landlock doesn't allow moving files between folders.
  const { exitCode } = await runProgram(perl, ['-e', `exit(${versionCall} < 2)`]).catch(() => ({
    exitCode: 1,
  }))
  return exitCode === 0
}

const versionCall = 'syscall(444, 0, 0, 1)'

/**
 * Returns how to start a program in a sandbox of the Linux kernel ("Landlock"), which also applies to all its child
 * processes. No special permissions are needed, and it also restricts root.
 */
export function confined({ program, args }: ProgramStart, confinement: Confinement): ProgramStart {
  const { writable, closed, readable, connections, viewOf = 0 } = confinement
  const lists = [guardList(connections), writable, closed, readable].flatMap((list) => [...list, '--'])
  const text = (connections ? connectionScript : '') + script
  return { program: perl, args: ['-e', text, '--', String(viewOf), ...lists, program, ...args] }
}

function guardList(guard: ConnectionGuard | undefined): string[] {
  if (!guard) return []
  const { address, key, namesPort, proxyPorts, sockets, mayEndOthers } = guard
  const lists = [proxyPorts.map(String), sockets.open, sockets.closed, sockets.screen]
  // An empty text separates these lists.
  return [
    address,
    key,
    String(namesPort),
    String(Number(mayEndOthers)),
    ...lists.flatMap((list) => [...list, '']),
  ]
}

/*
 * Permissions always include all subfolders and can't be revoked there. So everything next to a closed folder, or next
 * to a folder that contains one, gets its own permission. Nothing new can be created beside a closed folder.
 *
 * The numbers are bits of `LANDLOCK_ACCESS_FS_*`: 1 execute, 2 write, 4 read a file, 8 list a folder, 0x4000 truncate.
 * Signals and connections to sockets without a file reach only programs of the same sandbox; the supervising process makes
 * exceptions.
 */
const script = `
$view = shift;
for my $list (0 .. 3) { push @{$lists[$list]}, shift while $ARGV[0] ne '--'; shift }
($guard, $writable, $closed, $readable) = @lists;
$prctl = ${controlCall};
if (@$guard) {
  ($gate, $key, $names, $mayEndOthers) = splice @$guard, 0, 4;
  for my $list (0 .. 3) { push @{$guarded[$list]}, shift @$guard while $$guard[0] ne ''; shift @$guard }
  ($proxies, $openSockets, $closedSockets, $screenSockets) = @guarded;
  supervise();
}
if ($view) {
  my $folder = readlink '/proc/self/cwd';
  my @spaces = map { open my $space, '<', "/proc/$view/ns/$_" or die "sandbox: $!\\n"; $space } $> ? 'user' : (), 'mnt';
  syscall(${enterCall}, fileno $_, 0) == 0 or die "sandbox: $!\\n" for @spaces;
  chdir $folder;
}
$all = ${versionCall} > 2 ? 0x7fff : 0x3fff;
# Older kernels can't control signals and sockets without a file, or connections by TCP.
for ([2, 3], [2, 0], [0, 0]) {
  my ($network, $others) = $gate ? @$_ : (0, $$_[1] & 1);
  $rules = syscall 444, $handled = pack('QQQ', $all, $network, $others), 24, 0;
  last if $rules >= 0;
}
$rules < 0 and die "sandbox: $!\\n";

sub allow {
  my ($path, $rights, $more) = @_;
  sysopen my $place, $path, ${0x200000 | 0x80000} | $more or return;
  $rule = pack 'Ql', $rights & $all, fileno $place;
  syscall(445, $rules, 1, $rule, 0) == 0 or $rights & ~0x4007 && allow($path, $rights & 0x4007, $more);
}

$isClosed{$_} = 1 for @$closed;
for (@$closed) { my $path = $_; $isAround{$path} = 1 while $path =~ s{/[^/]*$}{} }
sub allowIn {
  my ($path, $rights, $more) = @_;
  return if $isClosed{$path};
  $isAround{$path} or return allow($path || '/', $rights, $more);
  opendir my $folder, $path || '/' or return;
  /^\\.\\.?$/ or allowIn("$path/$_", $rights, ${constants.O_NOFOLLOW}) for readdir $folder;
}

allow('/', 8);
allowIn('', 5);
allow($_, 5) for @$readable;
for my $path (@$writable) { grep(/^\\Q$path\\E\\//, @$closed) ? allowIn($path, $all) : allow($path, $all) }
if ($> || syscall(446, $rules, 0) != 0) {
  syscall $prctl, 38, 1, 0, 0, 0; # without it, only root may confine itself
  syscall(446, $rules, 0) == 0 or die "sandbox: $!\\n";
}
reportConnections() if $gate;
exec { $ARGV[0] } @ARGV;
print STDERR "$ARGV[0]: $!\\n";
exit 127;`
