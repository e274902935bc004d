import type { FileRule, Operands } from '../programs/FileRule'
import { programOf } from '../programs/programs'

const all: Operands = [0]
const first: Operands = [0, 1]
const second: Operands = [1, 2]
const last: Operands = [-1]
const sources: Operands = [0, -1]
const behindFirst: Operands = [1]

const deletes: FileRule = { deletes: all }
const packs: FileRule = { changes: all, not: '-c -k -l -t --stdout --keep --list --test', valued: '-S -T' }
const edits: FileRule = { writes: all, valued: '-c -S -u --cmd' }
const shellItem = '-Value -ItemType -Encoding -Filter -Include -Exclude'.toLowerCase()

const rules: Record<string, FileRule> = {
  'rm unlink trash trash-put shred srm rmdir rimraf del-cli del erase rd': {
    ...deletes,
    valued: '-n -s --iterations --size',
  },
  'remove-item ri': { ...deletes, valued: shellItem },
  'truncate fallocate': { writes: all, valued: '-s -r -o -l --size --reference --offset --length' },
  'tee sponge': { writes: all },
  touch: { writes: all, valued: '-d -r -t --date --reference' },
  'mkdir md': { writes: all, valued: '-m --mode' },
  cp: { writes: last, into: '-t --target-directory', valued: '-S --suffix' },
  install: { writes: last, into: '-t --target-directory', valued: '-m -o -g -S --mode --owner --group' },
  ln: { writes: last, into: '-t --target-directory', valued: '-S --suffix' },
  mv: { changes: sources, writes: last, into: '-t --target-directory', valued: '-S --suffix' },
  rename: { changes: behindFirst },
  'copy xcopy': { writes: last },
  'move ren': { changes: sources, writes: last },
  robocopy: { writes: second },
  'set-content add-content clear-content out-file new-item sc ac clc ni': { writes: all, valued: shellItem },
  'copy-item cpi': { writes: last, valued: shellItem },
  'move-item rename-item mi rni': { changes: sources, writes: last, valued: shellItem },
  'sed gsed': { writes: all, only: '-i -I --in-place', valued: '-l', script: '-e -f --expression --file' },
  'perl ruby': { writes: all, only: '-i', valued: '-I -M', script: '-e -E' },
  sort: { into: '-o --output', valued: '-k -t -S -T --key --field-separator' },
  yq: {
    writes: all,
    only: '-i --inplace --in-place',
    valued: '--arg --argjson -p -o -I',
    script: '--from-file',
  },
  shuf: { into: '-o --output', valued: '-n -i' },
  'uniq xxd': { writes: second, valued: '-f -s -w -c -g -l -o' },
  split: { writes: second, valued: '-l -b -n -a -C' },
  csplit: { into: '-f --prefix' },
  iconv: { into: '-o --output', valued: '-f -t' },
  openssl: { into: '-out -keyout', valued: '-in -k -inkey -pass' },
  'gzip gunzip bzip2 bunzip2 xz unxz zstd compress uncompress': packs,
  zip: { writes: first, valued: '-x -i -b -n -t' },
  'unzip unrar': { into: '-d', valued: '-x -P' },
  cpio: { into: '-D --directory', valued: '-F -H' },
  rsync: { writes: last, valued: '-e -f --rsh --exclude --include --exclude-from --files-from --filter' },
  scp: { writes: last, valued: '-P -i -o -F -c -l -S -J' },
  curl: {
    into: '-o -D -c --output --output-dir --dump-header --cookie-jar --trace --trace-ascii --stderr',
    valued: `-H -d -X -A -b -e -E -F -K -m -r -T -u -U -w -x -y -Y -z --header --data --data-raw --data-binary --data-ascii
      --data-urlencode --json --url-query --request --form --form-string --upload-file --cookie --config --user --proxy-user
      --user-agent --referer --oauth2-bearer --max-time --retry --retry-delay --url --proxy --preproxy --socks5
      --socks5-hostname --resolve --connect-to --doh-url --interface --cacert --cert --key --write-out --range --limit-rate
      --connect-timeout --max-redirs --unix-socket`,
  },
  wget: {
    into: '-O -P -o -a --output-document --directory-prefix --output-file --append-output',
    valued: `-i -e -t -T -U -w -Q -l -A -R -D --input-file --execute --header --user-agent --post-data --post-file --body-data
      --body-file --method --user --password --referer --timeout --tries`,
  },
  patch: { writes: first, into: '-o -d --output --directory', valued: '-p -i -r -F --strip --input' },
  'ed ex vi vim nvim nano emacs': edits,
  'ssh-keygen': { into: '-f', valued: '-t -b -C -N -P -m', not: '-l -y -F -B' },
  'chmod chown chgrp chattr': { changes: all, valued: '--reference' },
  setfacl: { changes: all, valued: '-m -x -M -X' },
  'venv virtualenv': { writes: all, valued: '-p --python --prompt' },
  'sqlite3 duckdb': { writes: first, valued: '-cmd -init -separator -newline -nullvalue' },
  'pip pip3': { into: '-t --target --prefix --root', valued: '-r -c -i -e --index-url' },
}

/** Programs that only print something. */
const readOnlyPrograms = `cat ls dir head tail grep egrep fgrep rg ag wc diff cmp comm file stat du df tree less more bat jq cut tr
  paste join column nl od hexdump strings md5sum sha1sum sha256sum sha512sum shasum md5 b2sum cksum base64 echo printf
  test [ which where type whatis man info help realpath readlink dirname basename pwd date ps top set unset export read
  cd chdir pushd popd find fd fdfind return exit sleep seq true false : lsof nslookup dig ping nm objdump ldd otool
  identify ffprobe mediainfo tput clear history jobs wait id whoami groups uname hostname nproc select-string get-content
  get-childitem get-item test-path write-host write-output`
/** Programs that pass their file arguments to another program, or whose arguments aren't files. */
const otherPrograms = `env source . open xdg-open code subl explorer start node deno tsx ts-node ruby php perl awk gawk mawk bash sh zsh
  dash fish ninja java mvn gradle systemctl journalctl kill eval trap python
  python3 nc ssh mount umount for local declare readonly alias shift exec cmd forfiles powershell pwsh
  eslint oxlint tar`
const compilers = `gcc cc g++ c++ clang clang++ rustc ghc tsc go cargo dotnet javac swiftc esbuild rollup webpack vite pandoc
  sass cmake`

/** Options that probably name an output file or folder. */
const into = `-o --output --out --outfile --out-file --outdir --outDir --out-dir --output-dir --output-file --dest
  --destination --target-dir --log-file`
const byName = new Map([
  ...`${readOnlyPrograms} ${otherPrograms}`.split(/\s+/).map((name): [string, FileRule] => [name, {}]),
  ...compilers.split(/\s+/).map((name): [string, FileRule] => [name, { into }]),
  ...Object.entries(rules).flatMap(([names, rule]) =>
    names.split(' ').map((name): [string, FileRule] => [name, rule]),
  ),
])
const unknownProgram: FileRule = { into, writes: last }

export function fileRuleOf(name: string): FileRule {
  return programOf(name)?.changes?.files ?? byName.get(name) ?? unknownProgram
}

const readOnlyNames = new Set(readOnlyPrograms.split(/\s+/))
/** The options with which some of these programs do write, delete or execute something. */
const writingOptions: Record<string, RegExp> = {
  find: /^-(?:delete$|exec|ok|fprint|fls)/,
  fd: /^(?:-[a-zA-Z]*[xX]|--exec)/,
  fdfind: /^(?:-[a-zA-Z]*[xX]|--exec)/,
  tree: /^-[a-zA-Z]*o/,
  history: /^-[a-z]*[wacd]/,
  date: /^(?:-[a-zA-Z]*s|--set)/,
  rg: /^--pre\b/,
}

/** Programs that change nothing but the files in their arguments. */
const handlers = new Set('rm unlink rmdir mkdir touch truncate tee cp mv ln chmod chown chgrp sed'.split(' '))

/** Whether a call can't change any files but those in its arguments and redirects. */
export function changesOnlyOperands(name: string, args: readonly { text: string }[]): boolean {
  return handlers.has(name) || isReadOnlyCall(name, args)
}

export function isReadOnlyCall(name: string, args: readonly { text: string }[]): boolean {
  const pattern = writingOptions[name]
  return readOnlyNames.has(name) && !(pattern && args.some(({ text }) => pattern.test(text)))
}

/** Whether the last argument is the target, which can be a folder to which the others are copied or moved. */
export const isCopying = (name: string): boolean => fileRuleOf(name).writes === last

/**
 * Whether the rule is a guess for an unknown program. If it has several operands, the last one is probably its
 * output; a single one could be anything.
 */
export function isUnknownProgram(rule: FileRule): boolean {
  return rule === unknownProgram
}

/** Whether a program is known to do its work on the files in its arguments. */
export function worksOnFiles(name: string): boolean {
  const rule = fileRuleOf(name)
  const isKnown = !isUnknownProgram(rule) && [rule.writes, rule.deletes, rule.changes].some(Boolean)
  return isKnown || programOf(name)?.changes?.effects !== undefined
}
