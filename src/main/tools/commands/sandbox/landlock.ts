import { constants, existsSync } from 'node:fs'
import { runProgram } from '../../../base/processes/childProcess'
import { connectionScript } from './connections/connectionScript'

/** The files that a program in the sandbox may access. All paths are absolute and contain no links. */
export interface Confinement {
  /** The folders in which files may be changed. */
  writable: readonly string[]
  /** The folders in which files may not be read. */
  closed: readonly string[]
  /**
   * The sockets, and folders with sockets, to which programs may not connect; an empty path means all. Linux supports that
   * since version 7.1.
   */
  closedSockets: readonly string[]
  /** The parts of the closed folders and sockets that may still be used. */
  readable: readonly string[]
  /** Who decides about connections to other machines. If undefined, all of them are possible. */
  connections?: ConnectionGuard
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

interface Support {
  /** Whether this system supports the sandbox. It needs Linux 5.19 or later with Landlock enabled. */
  isAvailable: boolean
  /** Whether the sandbox can also close sockets. */
  closesSockets: boolean
}

let cachedSupport: Promise<Support> | undefined

export const sandboxSupport = (): Promise<Support> => (cachedSupport ??= checkSupport())

async function checkSupport(): Promise<Support> {
  if (process.platform !== 'linux' || !controlCall || !existsSync(perl))
    return { isAvailable: false, closesSockets: false }
  // The first version of Landlock doesn't allow moving files between folders.
  const test = `$handled = pack 'Q', 0x10000; exit(${versionCall} < 2 ? 1 : syscall(444, $handled, 8, 0) < 0 ? 2 : 0)`
  const { exitCode } = await runProgram(perl, ['-e', test]).catch(() => ({ exitCode: 1 }))
  return { isAvailable: exitCode === 0 || exitCode === 2, closesSockets: exitCode === 0 }
}

const versionCall = 'syscall(444, 0, 0, 1)'

/**
 * Returns how to start a program in a sandbox of the Linux kernel ("Landlock"), which also applies to all its child
 * processes. No special permissions are needed, and it also restricts root.
 */
export function confined({ program, args }: ProgramStart, confinement: Confinement): ProgramStart {
  const { writable, closed, closedSockets, readable, connections } = confinement
  const { address, key, namesPort, proxyPorts } = connections ?? {}
  const guard = connections ? [address, key, namesPort, ...proxyPorts!].map(String) : []
  const lists = [guard, writable, closed, closedSockets, readable].flatMap((list) => [...list, '--'])
  const text = connections ? connectionScript + script : script
  return { program: perl, args: ['-e', text, '--', ...lists, program, ...args] }
}

/*
 * Permissions always include all subfolders and can't be revoked there. So everything next to a closed folder, or next
 * to a folder that contains one, gets its own permission. Nothing new can be created beside a closed folder.
 *
 * The numbers are bits of `LANDLOCK_ACCESS_FS_*`: 1 execute, 2 write, 4 read a file, 8 list a folder, 0x4000 truncate,
 * 0x10000 connect to a socket. Connections to sockets of the same sandbox are always allowed.
 */
const script = `
for my $list (0 .. 4) { push @{$lists[$list]}, shift while $ARGV[0] ne '--'; shift }
($guard, $writable, $closed, $closedSockets, $readable) = @lists;
$prctl = ${controlCall};
if (@$guard) {
  ($gate, $key, $names, @proxies) = @$guard;
  supervise();
}
$all = ${versionCall} > 2 ? 0x7fff : 0x3fff;
# Older kernels can't control sockets, sockets without a file, or connections by TCP.
for ([0x10000, 2, 1], [0, 2, 1], [0, 2, 0], [0, 0, 0]) {
  ($connect, my $network, my $nameless) = @$_;
  $network = 0 if !@$guard;
  $rules = syscall 444, $handled = pack('QQQ', $all | $connect, $network, $nameless), 24, 0;
  last if $rules >= 0;
}
$rules < 0 and die "sandbox: $!\\n";

sub allow {
  my ($path, $rights, $more) = @_;
  sysopen my $place, $path, ${0x200000 | 0x80000} | $more or return;
  $rule = pack 'Ql', $rights & ($all | $connect), fileno $place;
  syscall(445, $rules, 1, $rule, 0) == 0 or $rights & ~0x14007 && allow($path, $rights & 0x14007, $more);
}

$withheld{$_} = $connect for @$closedSockets;
$withheld{$_} = ~0 for @$closed;
for (keys %withheld) { my $path = $_; $isAround{$path} = 1 while $path =~ s{/[^/]*$}{} }
sub allowIn {
  my ($path, $rights, $more) = @_;
  $rights &= ~(0 + $withheld{$path}) or return;
  $isAround{$path} or return allow($path || '/', $rights, $more);
  opendir my $folder, $path || '/' or return;
  /^\\.\\.?$/ or allowIn("$path/$_", $rights, ${constants.O_NOFOLLOW}) for readdir $folder;
}

allow('/', 8);
allowIn('', 5 | $connect);
allow($_, 5 | $connect) for @$readable;
for my $path (@$writable) { grep(/^\\Q$path\\E\\//, @$closed) ? allowIn($path, $all) : allow($path, $all) }
if (syscall(446, $rules, 0) != 0) {
  syscall $prctl, 38, 1, 0, 0, 0; # without it, only root may confine itself
  syscall(446, $rules, 0) == 0 or die "sandbox: $!\\n";
}
reportConnections() if @$guard;
exec { $ARGV[0] } @ARGV;
print STDERR "$ARGV[0]: $!\\n";
exit 127;`
