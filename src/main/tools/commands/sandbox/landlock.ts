import { constants, existsSync } from 'node:fs'
import { runProgram } from '../../../base/processes/childProcess'

/** What a confined program may do with files. All paths are absolute, with their links resolved. */
export interface Confinement {
  /** It can change files only in these folders. */
  writable: readonly string[]
  /** It can't read what lies in these folders. */
  closed: readonly string[]
  /** These parts of the closed folders can be read all the same. */
  readable: readonly string[]
}

interface ProgramStart {
  program: string
  args: readonly string[]
}

/** Every usual Linux has it. Node can't make system calls itself. */
const perl = '/usr/bin/perl'

/** The number of the call `prctl`; those of Landlock are the same everywhere. */
const controlCall = { x64: 157, arm64: 167, riscv64: 167, loong64: 167, ppc64: 171, s390x: 172 }[
  process.arch as string
]

let known: Promise<boolean> | undefined

/** Whether this system can confine programs: Linux 5.19 and later, unless Landlock is switched off there. */
export function canConfine(): Promise<boolean> {
  return (known ??= findOut())
}

async function findOut(): Promise<boolean> {
  if (process.platform !== 'linux' || !controlCall || !existsSync(perl)) return false
  // The first version refuses to move files from one folder to another.
  const test = `exit(${versionCall} < 2)`
  const { exitCode } = await runProgram(perl, ['-e', test]).catch(() => ({ exitCode: 1 }))
  return exitCode === 0
}

const versionCall = 'syscall(444, 0, 0, 1)'

/**
 * How to start a program so that the system itself confines it and all that it starts, through "Landlock". That needs
 * no special rights, and holds for root, too.
 */
export function confined({ program, args }: ProgramStart, confinement: Confinement): ProgramStart {
  const { writable, closed, readable } = confinement
  const lists = [writable, closed, readable].flatMap((list) => [...list, '--'])
  return { program: perl, args: ['-e', script, '--', ...lists, program, ...args] }
}

/*
 * Rights are given for a folder with all that lies below it, and none can be taken away there. So whatever lies beside
 * a closed folder, or beside a folder around it, gets the right to be read on its own.
 *
 * The bits are those of `LANDLOCK_ACCESS_FS_*`: 1 execute, 2 write, 4 read a file, 8 list a folder, 0x4000 truncate.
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
  my ($path) = @_;
  opendir my $folder, $path || '/' or return;
  for (readdir $folder) {
    next if $_ eq '.' || $_ eq '..';
    my $entry = "$path/$_";
    next if $isClosed{$entry};
    $isAround{$entry} ? allowAround($entry) : allow($entry, 5, ${constants.O_NOFOLLOW});
  }
}

allow('/', 8);
@$closed ? allowAround('') : allow('/', 5);
allow($_, 5) for @$readable;
allow($_, $all) for @$writable;
if (syscall(446, $rules, 0) != 0) {
  syscall ${controlCall}, 38, 1, 0, 0, 0; # without it, only root may confine itself
  syscall(446, $rules, 0) == 0 or die "sandbox: $!\\n";
}
exec { $ARGV[0] } @ARGV;
print STDERR "$ARGV[0]: $!\\n";
exit 127;`
