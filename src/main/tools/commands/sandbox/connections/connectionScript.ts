/** The kernel's id for the architecture, and the numbers of the system calls that the script uses or controls. */
const calls = {
  x64: '(0xc000003e, 317, 41, 42, 44, 46, 307, 62)',
  arm64: '(0xc00000b7, 277, 198, 203, 206, 211, 269, 129)',
}[process.arch as string]

export const canSuperviseConnections = calls !== undefined

/*
 * Perl functions that hand each call of `connect` and `kill` by a command to another process ("seccomp user notification").
 * That process runs outside of the sandbox. It asks Quorvel and then makes the connection with the command's own socket.
 *
 * Three processes take part: the one that Quorvel has started only waits for the exit code, because the second one has
 * to stay as long as background processes of the command need it. The third one becomes the command. The second one
 * has to be its parent, because some systems let only parents look into the memory of a process.
 */
export const connectionScript = String.raw`
($architecture, $seccomp, $socketCall, $connectCall, $sendto, $sendmsg, $sendmmsg, $killCall) = ${calls};
$sendSignal = 424; # by a descriptor of the process
$title = 'quorvel-sandbox';

# Returns only in the process that becomes the command.
sub supervise {
  $0 = $title; # shows which processes belong to commands
  pipe my $ended, my $reportEnd;
  if (fork) {
    close $reportEnd;
    $SIG{$_} = 'IGNORE' for qw(TERM INT HUP); # the command decides how to react
    sysread $ended, my $status, 2 or exit 1;
    $status = unpack 'S', $status;
    exit $status >> 8 unless $status & 127;
    $SIG{$_} = 'DEFAULT' for qw(TERM INT HUP);
    kill $status & 127, $$; # so that this program sees which signal has ended the command
    sleep 1;
    exit 1;
  }
  syscall $prctl, 36, 1, 0, 0, 0; # background processes become children of this one
  pipe my $filter, $reportFilter;
  pipe $isWatched, my $reportWatch;
  if (my $command = fork) {
    $SIG{$_} = 'IGNORE' for qw(TERM INT HUP PIPE);
    $supervisor = $$;
    setpgrp; # so that the command's group is empty once the command has ended
    close $reportFilter;
    open STDIN, '<', '/dev/null';
    open STDOUT, '>', '/dev/null';
    open STDERR, '>', '/dev/null';
    chdir '/';
    sysread $filter, my $number, 8 or exit 1;
    my $process = syscall 434, $command, 0;
    my $listener = syscall 438, $process, $number + 0, 0;
    syswrite $reportWatch, $listener < 0 ? 'n' : 'y';
    watch($command, $listener, $reportEnd);
    exit;
  }
  close $_ for $ended, $reportEnd, $filter, $reportWatch;
}

sub watch {
  my ($command, $listener, $reportEnd) = @_;
  open $notices, '+<&=', $listener if $listener >= 0;
  $SIG{CHLD} = sub {}; # interrupts the wait
  # Loaded here, while the command already runs, because that takes some milliseconds.
  require Socket;
  require XSLoader;
  XSLoader::load('IO');
  my $open = openGate(); # tells Quorvel when all processes have ended
  my $isOver = 0;
  while (!$isOver || $command) {
    while ((my $ended = waitpid -1, $isOver ? 0 : 1) > 0) {
      next if $ended != $command;
      syswrite $reportEnd, pack 'S', $?;
      close $reportEnd;
      $command = 0;
    }
    return if $isOver || ($listener < 0 && !$command);
    my @wait = ($listener, 1);
    IO::Poll::_poll(1000, @wait) > 0 or next;
    $wait[1] & 1 ? answer() : ($isOver = 1);
  }
  # Otherwise, the last processes could still be listed after their end.
  for (1 .. 50) {
    my $ended = waitpid -1, 1;
    last if $ended < 0;
    select undef, undef, undef, 0.02 if !$ended;
  }
}

sub openGate {
  socket my $app, Socket::AF_UNIX(), Socket::SOCK_STREAM(), 0;
  connect $app, Socket::sockaddr_un($gate);
  # A command could have put a socket of its own in that place. Then nobody answers.
  my ($listener) = unpack 'i', getsockopt $app, Socket::SOL_SOCKET(), Socket::SO_PEERCRED();
  $gate =~ m{/$listener\.sock$} or close $app;
  syswrite $app, join(' ', $key, @_) . "\n";
  $app;
}

sub answer {
  my $notice = "\0" x 80;
  ioctl $notices, 0xC0502100, $notice or return;
  my ($id, $thread, $call, @arguments) = unpack 'QLx4Lx12q6', $notice;
  my $reply = sub { ioctl $notices, 0xC0182101, my $answer = pack 'QqlL', $id, 0, -$_[0], $_[1] // 0 };
  if ($call == $socketCall) {
    # Every socket except those for TCP is bound to this machine's own network. So it can send nothing to other machines.
    my ($domain, $type, $protocol) = @arguments;
    socket my $socket, $domain, $type, $protocol or return $reply->($! + 0);
    setsockopt $socket, Socket::SOL_SOCKET(), 25, "lo\0" or return $reply->($! + 0);
    my $flags = $type & 0x80000; # whether it is closed when the command starts another program
    ioctl $notices, 0x40182103, my $added = pack 'QL4', $id, 2, fileno $socket, 0, $flags;
    return;
  }
  return answerSignal($reply, $call, $thread, @arguments) if $call != $connectCall;
  my ($number, $at, $length) = @arguments;
  open my $memory, '<:raw', "/proc/$thread/mem" or return $reply->(13);
  sysseek $memory, $at, 0;
  sysread $memory, my $address, $length > 128 ? 128 : $length;
  my $family = length $address > 1 ? unpack 'S', $address : 0;

  my ($group) = do { open my $status, '<', "/proc/$thread/status"; join('', <$status>) =~ /^Tgid:\s+(\d+)/m };
  my $process = syscall 434, $group + 0, 0;
  my $socket = syscall 438, $process, $number, 0;
  open $process, '<&=', $process; # closes it at the end
  return $reply->(9) if $socket < 0;
  open $socket, '+<&=', $socket;
  my $commandLine = sub { local $/; open my $file, '<', "/proc/$group/cmdline"; unpack 'H*', substr <$file>, 0, 1000 };
  if (unpack('i', getsockopt $socket, Socket::SOL_SOCKET(), 39) == Socket::AF_UNIX()) {
    my $install = sub { ioctl $notices, 0x40182103, my $added = pack 'QL4', $id, 1, fileno $_[0], $number, $_[1] };
    return connectByName($reply, $install, $thread, $number, $socket, $address, $commandLine);
  }
  return $reply->(0, 1) if $family != Socket::AF_INET() && $family != Socket::AF_INET6(); # Landlock decides
  my ($error, $host, $port) = Socket::getnameinfo($address, Socket::NI_NUMERICHOST() | Socket::NI_NUMERICSERV());
  return $reply->(22) if $error;
  $host =~ s/^::ffff:(?=\d+\.)//;
  my $isLocal = $host =~ /^(?:127\.[\d.]+|0\.0\.0\.0|::1?)$/;
  my $connect = sub {
    my ($host, $port) = @_;
    my $place = $family == Socket::AF_INET() ? Socket::pack_sockaddr_in($port, Socket::inet_aton($host))
      : Socket::pack_sockaddr_in6($port, Socket::inet_pton(Socket::AF_INET6(), $host =~ /:/ ? $host : "::ffff:$host"));
    connect($socket, $place) ? 0 : $! + 0;
  };
  if (unpack('i', getsockopt $socket, Socket::SOL_SOCKET(), Socket::SO_TYPE()) != Socket::SOCK_STREAM()) {
    # Names can be looked up here. Everything else is told that there is no network.
    return $reply->($port == 53 ? $connect->('127.0.0.1', $names) : $isLocal ? $connect->($host, $port) : 101);
  }
  return $reply->(111) if $isLocal && $port == 53; # a name server would pass the names on
  return $reply->($connect->($host, $port)) if $isLocal && !grep { $_ == $port } @$proxies;
  return if fork; # the rest can take as long as the user thinks
  my $app = openGate($host, $port, $commandLine->());
  my $answer = <$app>;
  # Without a permission it looks as if there were no network, because "wget" repeats its attempts after other errors.
  my ($newHost, $newPort) = $answer =~ /^(\S+) (\d+)$/ or exit !$reply->($answer ? 113 : 101);
  $reply->($connect->($newHost, $newPort));
  exit;
}

# Connects to a socket with a name. The user's own programs do more for whoever connects to them than a command may.
sub connectByName {
  my ($reply, $install, $thread, $number, $socket, $address, $commandLine) = @_;
  my ($path) = substr($address, 2) =~ /^\0?([^\0]*)/;
  if ((substr $address, 2, 1) ne "\0") {
    # The file is opened first, so that nobody can replace it after the check.
    my $from = $path =~ m{^/} ? 'root' : 'cwd/';
    sysopen $place, "/proc/$thread/$from$path", 0x280000 or return $reply->($! + 0);
    my $opened = '/proc/self/fd/' . fileno $place;
    $path = readlink $opened;
    $address = Socket::sockaddr_un($opened);
  }
  # These services would look up names without this program.
  return $reply->(2) if $path =~ m{/(?:nscd/socket|io\.systemd\.Resolve)$};
  my $isIn = sub { grep { index("$path/", "$_/") == 0 } @{$_[0]} };
  my $isOpen = $isIn->($openSockets);
  return $reply->(13) if !$isOpen && $isIn->($closedSockets);
  my $type = unpack 'i', getsockopt $socket, Socket::SOL_SOCKET(), Socket::SO_TYPE();
  return $reply->(connect($socket, $address) ? 0 : $! + 0) if $type == Socket::SOCK_DGRAM();

  if (!$isOpen && $isIn->($screenSockets)) {
    return if fork;
    my $app = openGate('screen', 0, $commandLine->());
    <$app> or exit !$reply->(13);
    $isOpen = 1;
  }
  # Only a connected socket tells who listens. So a new one is connected, and replaces that of the command.
  socket my $connected, Socket::AF_UNIX(), $type, 0;
  my $mode = fcntl $socket, 3, 0;
  fcntl $connected, 4, $mode | 0x800; # doesn't wait
  my $isConnected = connect $connected, $address;
  if (!$isConnected && $! == 11 && !($mode & 0x800)) {
    if (fork) { $$ == $supervisor ? return : exit }
    fcntl $connected, 4, $mode;
    $isConnected = connect $connected, $address;
  }
  my $error = $isConnected ? 0 : $! + 0;
  my ($listener, $user) = unpack 'iI', getsockopt $connected, Socket::SOL_SOCKET(), Socket::SO_PEERCRED();
  $error ||= 13 if !$isOpen && $user == $> && !isOfCommand($listener);
  if (!$error) {
    fcntl $connected, 4, $mode;
    setsockopt $connected, Socket::SOL_SOCKET(), 16, getsockopt $socket, Socket::SOL_SOCKET(), 16; # SO_PASSCRED
    my ($flags) = do { open my $info, '<', "/proc/$thread/fdinfo/$number"; join('', <$info>) =~ /^flags:\s+(\d+)/m };
    $install->($connected, oct($flags) & 0x80000);
  }
  $reply->($error);
  exit if $$ != $supervisor;
}

# Lets a command end its own processes and those of other commands, but none of the user's.
sub answerSignal {
  my ($reply, $call, $thread, $target, $signal) = @_;
  # In a process namespace of its own, a program has other process ids, and can't reach those outside anyway.
  return $reply->(0, 1) if readlink "/proc/$thread/ns/pid" ne readlink '/proc/self/ns/pid';
  if ($call == $sendSignal) {
    open my $info, '<', "/proc/$thread/fdinfo/$target";
    ($target) = join('', <$info>) =~ /^Pid:\s+(\d+)/m or return $reply->(0, 1);
  }
  $target = unpack 'l', pack 'l', $target;
  return $reply->(0, 1) if $target == 0;
  return $reply->(1) if $target == -1;
  my @processes = $target > 0 ? $target : grep { (statusOf($_))[2] == -$target } map { m{(\d+)$} } glob '/proc/[0-9]*';
  return $reply->(3) if $target > 0 && (statusOf($target))[0] eq $title;
  my $isAllowed = $signal == 0 || $mayEndOthers || !grep { !isOfCommand($_) } @processes;
  $reply->(!$isAllowed ? 1 : syscall($killCall, $target + 0, $signal + 0) == 0 ? 0 : $! + 0);
}

# Returns the name, the parent and the group of a process.
sub statusOf {
  open my $file, '<', "/proc/$_[0]/stat" or return ('', 0, 0);
  join('', <$file>) =~ /\((.*)\) \S (\d+) (\d+)/s;
}

sub isOfCommand {
  my ($process) = @_;
  while ($process > 1) {
    my ($name, $parent) = statusOf($process);
    return 1 if $name eq $title;
    $process = $parent;
  }
  0;
}

# Makes the kernel report each call of "connect" and "kill" to the supervising process.
sub reportConnections {
  my ($load, $equal, $atLeast, $anyBit, $return) = (0x20, 0x15, 0x35, 0x45, 0x06);
  my ($allow, $report, $missing, $refuse) = (0x7fff0000, 0x7fc00000, 0x50026, 0x5005f);
  my $part = sub { pack 'SCCL', @_ };
  # Data in the first packet of a connection would be sent without a call of "connect".
  my $fast = sub { ([$equal, 0, 3, $_[0]], [$load, 0, 0, 16 + 8 * $_[1]], [$anyBit, 0, 1, 0x20000000], [$return, 0, 0, $refuse]) };
  my @filter = (
    [$load, 0, 0, 4], [$equal, 6, 0, $architecture],
    # 32-bit programs run, but without network.
    [$load, 0, 0, 0], [$equal, 3, 0, 102], [$equal, 2, 0, 362], [$equal, 1, 0, 283],
    [$return, 0, 0, $allow], [$return, 0, 0, $missing],
    [$load, 0, 0, 0], [$atLeast, 0, 1, 0x40000000], [$return, 0, 0, $missing],
    [$equal, 2, 0, $connectCall], [$equal, 1, 0, $killCall], [$equal, 0, 1, $sendSignal], [$return, 0, 0, $report],
    [$equal, 0, 1, 425], [$return, 0, 0, $missing], # "io_uring" makes connections without such a call
    # All sockets for the internet except those for TCP.
    [$equal, 0, 8, $socketCall], [$load, 0, 0, 16], [$equal, 1, 0, 2], [$equal, 0, 4, 10], [$load, 0, 0, 24],
    [0x54, 0, 0, 15], [$equal, 1, 0, 1], [$return, 0, 0, $report], [$return, 0, 0, $allow],
    $fast->($sendto, 3), [$load, 0, 0, 0], $fast->($sendmsg, 2), [$load, 0, 0, 0], $fast->($sendmmsg, 3),
    [$return, 0, 0, $allow],
  );
  my $filter = join '', map { $part->(@$_) } @filter;
  my $program = pack 'Sx6P', scalar @filter, $filter;
  my $listener = syscall $seccomp, 1, 8 | 32, $program;
  $listener < 0 and die "sandbox: $!\n";
  syswrite $reportFilter, $listener;
  sysread $isWatched, my $answer, 1;
  $answer eq 'y' or die "sandbox: connections\n";
  open $listener, '<&=', $listener;
  close $_ for $listener, $reportFilter, $isWatched;
}
`
