import { constants, existsSync } from 'node:fs'
import { runProgram } from '../../../base/processes/childProcess'

/** The files that a program in the sandbox may access. All paths are absolute and contain no links. */
export interface Confinement {
  /** The folders in which files may be changed. */
  writable: readonly string[]
  /** The folders in which files may not be read. */
  closed: readonly string[]
  /** The parts of the closed folders that may still be read. */
  readable: readonly string[]
}

interface ProgramStart {
  program: string
  args: readonly string[]
}

/** Perl is used to make system calls, because Node can't. It is part of all common Linux distributions. */
const perl = '/usr/bin/perl'

/** The number of the system call `prctl`. Those of Landlock are the same on all architectures. */
const controlCall = { x64: 157, arm64: 167, riscv64: 167, loong64: 167, ppc64: 171, s390x: 172 }[
  process.arch as string
]

let cachedSupport: Promise<boolean> | undefined

/** Whether this system supports the sandbox. It needs Linux 5.19 or later with Landlock enabled. */
export function canConfine(): Promise<boolean> {
  return (cachedSupport ??= checkSupport())
}

async function checkSupport(): Promise<boolean> {
  if (process.platform !== 'linux' || !controlCall || !existsSync(perl)) return false
  // The first version of Landlock doesn't allow moving files between folders.
  const test = `exit(${versionCall} < 2)`
  const { exitCode } = await runProgram(perl, ['-e', test]).catch(() => ({ exitCode: 1 }))
  return exitCode === 0
}

const versionCall = 'syscall(444, 0, 0, 1)'

/**
 * Returns how to start a program in a sandbox of the Linux kernel ("Landlock"), which also applies to all its child
 * processes. No special permissions are needed, and it also restricts root.
 */
export function confined({ program, args }: ProgramStart, confinement: Confinement): ProgramStart {
  const { writable, closed, readable } = confinement
  const lists = [writable, closed, readable].flatMap((list) => [...list, '--'])
  return { program: perl, args: ['-e', script, '--', ...lists, program, ...args] }
}

/*
 * Permissions always include all subfolders and can't be revoked there. So everything next to a closed folder, or next
 * to a folder that contains one, gets its own permission. Nothing new can be created beside a closed folder.
 *
 * The numbers are bits of `LANDLOCK_ACCESS_FS_*`: 1 execute, 2 write, 4 read a file, 8 list a folder, 0x4000 truncate.
 */
const script = `
for my $list (0 .. 2) { push @{$lists[$list]}, shift while $ARGV[0] ne '--'; shift }
($writable, $closed, $readable) = @lists;
$all = ${versionCall} > 2 ? 0x7fff : 0x3fff;
$rules = syscall 444, $handled = pack('Q', $all), 8, 0;
$rules < 0 and die "sandbox: $!\\n";

sub allow {
  my ($path, $rights, $more) = @_;
  sysopen my $place, $path, ${0x200000 | 0x80000} | $more or return;
  $rule = pack 'Ql', $rights & $all, fileno $place;
  syscall(445, $rules, 1, $rule, 0) == 0 or $rights & ~0x4007 && allow($path, $rights & 0x4007, $more);
}

$isClosed{$_} = 1 for @$closed;
for (@$closed) { my $path = $_; $isAround{$path} = 1 while $path =~ s{/[^/]*$}{} }
sub allowAround {
  my ($path, $rights) = @_;
  opendir my $folder, $path || '/' or return;
  for (readdir $folder) {
    next if $_ eq '.' || $_ eq '..';
    my $entry = "$path/$_";
    next if $isClosed{$entry};
    $isAround{$entry} ? allowAround($entry, $rights) : allow($entry, $rights, ${constants.O_NOFOLLOW});
  }
}

allow('/', 8);
@$closed ? allowAround('', 5) : allow('/', 5);
allow($_, 5) for @$readable;
$isAround{$_} ? allowAround($_, $all) : allow($_, $all) for @$writable;
if (syscall(446, $rules, 0) != 0) {
  syscall ${controlCall}, 38, 1, 0, 0, 0; # without it, only root may confine itself
  syscall(446, $rules, 0) == 0 or die "sandbox: $!\\n";
}
exec { $ARGV[0] } @ARGV;
print STDERR "$ARGV[0]: $!\\n";
exit 127;`
