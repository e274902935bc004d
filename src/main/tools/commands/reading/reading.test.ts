import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { describe, expect, it } from 'vitest'
import { collectCdTargets, extractCommandFinalCwd } from './finalFolder'
import { readCommands } from './readCommands'
import { commandLine, type ShellCommand } from './words/ShellCommand'
import { unknownPart } from './words/ShellWord'

/** These lines are written for `sh`, which Windows lacks: there, they would be read as lines for `cmd`. */
const inShell = it.skipIf(process.platform === 'win32')

inShell.each([
  ['cd a && cd ../b; cd -', '/w/b'],
  ['cd "My App" && npm test', '/w/My App'],
  ["cd 'My App'/web", '/w/My App/web'],
  ['cd ~', '/w'],
  ['cd ~/x', `${homedir()}/x`],
  ['cd $HOME/x', `${homedir()}/x`],
  ['cd /a/../b\ncd c', '/b/c'],
  ['(cd a && ls)', '/w'],
  ['cd a; cd b && npm start & cd c', '/w/a/c'],
  ['(cd a; ls) & cd b', '/w/b'],
  ['bash -c "cd a"', '/w'],
  ['echo "cd a"', '/w'],
  ['cd "$PROJECT"', '/w'],
])('the working directory after %s is %s', (command, folder) => {
  expect(extractCommandFinalCwd(readCommands(command, '/w'), '/w')).toBe(folder)
})

it('returns the absolute paths that a command changes to', () => {
  expect(collectCdTargets(readCommands('cd a && cd "/b c" && cd ~ ; cd ~/d', '/w'))).toEqual([
    '/b c',
    `${homedir()}/d`,
  ])
})

inShell.each([
  ['X=rm; Y="src web"; $X -r $Y "$Y"', ['rm -r src web src web']],
  ['{rm,-rf,src/{a,b}}', ['rm -rf src/a src/b']],
  ["$'\\x72m' -rf src; rm${IFS}src", ['rm -rf src', 'rm src']],
  ['rm -rf !(dist) "*"', ['rm -rf * *']],
  ['f=a/b.txt; rm "${f%/*}" ${f##*/} ${g:-c} ${f/txt/md}', ['rm a b.txt c a/b.md']],
  ['for d in a "b c"; do rm "$d/x"; done', ['rm a/x b c/x']],
  ['clean() { rm "$1"; }; clean a; clean b', ['rm a', 'rm b']],
  ['set -- a b; shift; rm "$@"', ['set -- a b', 'shift', 'rm b']],
  ['ls src | while read -r f; do rm "$f"; done', ['ls src', 'read -r f', 'rm *']],
  ['printf "a\\nb" | xargs -I% mv % c', ['printf a\\nb', 'mv a b c']],
  ['if a; then b; elif c; then d; else e; fi; case $x in y) f;; esac', ['a', 'b', 'c', 'd', 'e', 'f']],
  [
    'find src -exec sh -c \'rm "$1"\' _ {} \\;',
    ['find src -exec sh -c rm "$1" _ {} ;', 'sh -c rm "$1" _ src/**', 'rm src/**'],
  ],
  ['eval "$(ssh-agent -s)"; [[ -n $(id) ]]', ['ssh-agent -s', 'eval : *', ': *', 'id']],
  ['cat > a.sh <<\'E\'\nrm "$1"\nE\nbash a.sh src', ['cat', 'bash a.sh src', 'rm src']],
])('%s runs %j', (line, calls) => {
  expect(readCommands(line, '/w').map(commandLine)).toEqual(calls)
})

inShell.each([
  ['cd a || exit; rm x', ['/w/a']],
  ['cd a; rm x', ['/w/a', '/w']],
  ['mkdir a; cd a; rm x', ['/w/a']],
  ['cd a || mkdir a && cd a; rm x', ['/w/a/a', '/w/a', '/w']],
  ['D=$(cd "$(dirname "$0")/.." && pwd); cd "$D"; rm x', []],
  ['cd "$MISSING"; rm x', []],
])('%s deletes files in %j', (line, folders) => {
  expect(readCommands(line, '/w').at(-1)?.folders).toEqual(folders)
})

/** Returns the command line with "~" for the home folder and "?" for unknown parts. */
function plainLine(call: ShellCommand): string {
  return commandLine(call).replaceAll(homedir(), '~').replaceAll(unknownPart, '?')
}

describe('scripts and code', () => {
  const files: Record<string, string> = {
    'package.json': JSON.stringify({ scripts: { preclean: 'echo 1', clean: 'rm -r dist', b: 'node b.js' } }),
    'b.js': "const { join } = require('path')\nrequire('fs').rmSync(join(__dirname, 'dist'))",
    Makefile: 'OUT = build\nall: one\none:\n\t@rm -rf $(OUT) # all\n\t-$(RM) x$$i\n',
    justfile: 'out := "build"\n\nall: (clean out)\n  @echo done\n\nclean dir:\n  rm -rf {{ out }}\n',
    'run.sh': 'DIR="$(cd "$(dirname "$0")" && pwd)"\nrm -rf "$DIR/dist" $2\n',
    run: '#!/usr/bin/env python3\nimport os\nos.remove("a")\n',
  }
  const readFile = (path: string) => files[path.replace('/w/', '')]

  inShell.each([
    ['npm run clean', ['echo 1', 'rm -r dist']],
    ['yarn b', ['node b.js', 'rm -r /w/dist']],
    ['make', ['rm -rf build', 'rm -f x?']],
    ['just', ['echo done', 'rm -rf build']],
    ['just clean x', ['rm -rf build']],
    ['./run.sh a b', ['dirname ./run.sh', 'cd .', 'pwd', 'rm -rf /w/dist b']],
    ['./run', ['rm a']],
  ])('%s runs %j', (line, calls) => {
    const [, ...inside] = readCommands(line, '/w', { readFile })
    expect(inside.map(plainLine)).toEqual(calls)
    expect(inside.every(({ isInScript }) => isInScript)).toBe(true)
  })

  inShell.each([
    [
      'node',
      "fs.writeFileSync(`${os.homedir()}/a`, x); const p = path.join('a', 'b'); fs.promises.rm(p)",
      ['tee ~/a', 'rm -r a/b'],
    ],
    ['node', "cp.spawnSync('rm', ['-r', dir + '/x'], { cwd: '..', stdio: 'inherit' })", ['rm -r ?/x']],
    [
      'node',
      "const s = fs.readFileSync('a', 'utf8').replace(/'\\/x'/g, '/y'); run(s); re.exec(s)",
      ['wc a', '?'],
    ],
    ['node', "/* rm('a') */ // unlink('b')\nlog('unlink(1)')", []],
    [
      'python3',
      'from pathlib import Path\nfor p in (Path.home() / "a").glob("*"):\n  p.unlink()  # x',
      ['rm ~/a/*'],
    ],
    [
      'python3',
      'open("a").read(); open("b", "w"); Path("c").open("a"); "x".replace("/a", "/b")',
      ['wc a', 'tee b', 'tee c'],
    ],
    [
      'python3',
      'subprocess.run(["rm", "-r", os.environ["HOME"] + "/a"], check=True); os.system(f"rm {x}/b")',
      ['rm -r ~/a', 'rm ?/b'],
    ],
    ['perl', 'unlink "$ENV{HOME}/a"; open(my $f, ">>", "b"); `rm c`', ['rm ~/a', 'tee b', 'rm c']],
    [
      'ruby',
      'File.delete(File.expand_path("~/a")); FileUtils.rm_rf(Dir.home + "/b")',
      ['rm ~/a', 'rm -r ~/b'],
    ],
    ['awk', 'BEGIN { print "x" > ENVIRON["HOME"] "/a"; system("rm b") }', ['tee ~/a', 'rm b']],
  ])('%s: %s', (program, code, calls) => {
    const [, ...inside] = readCommands({ program, args: [], code }, '/w')
    expect(inside.filter(({ name }) => name !== 'sh').map(plainLine)).toEqual(calls)
  })
})

it('analyzes commands for Windows shells', () => {
  const line = 'cd /d "My Project" & rd /s /q src\\x && if exist a del %USERPROFILE%\\a ^& b'
  expect(readCommands(line, '/w', { dialect: 'cmd' }).map(commandLine)).toEqual([
    'cd /d My Project',
    'rd /s /q src\\x',
    `del ${homedir()}\\a & b`,
  ])
  const script = "Get-ChildItem ~/a | Remove-Item -Force; ForEach-Object { ri 'b c', `d }"
  const encoded = Buffer.from(script, 'utf16le').toString('base64')
  expect(readCommands(`pwsh -NoProfile -enc ${encoded}`, '/w').slice(1).map(commandLine)).toEqual([
    `get-childitem ${homedir()}/a`,
    `remove-item -Force ${homedir()}/a/*`,
    'foreach-object',
    'ri b c d',
  ])
  const place = resolve('/w')
  const places = readCommands('cd & dir', place, { dialect: 'cmd' }).map(({ folders }) => folders)
  expect(places).toEqual([[place], [place]])
  expect(readCommands('d: & del x', '/w', { dialect: 'cmd' }).map(commandLine)).toEqual(['cd d:\\', 'del x'])
  const close = readCommands('cd..&@rd/s/q *.x', resolve('/w/a'), { dialect: 'cmd' })
  expect(close.map(commandLine)).toEqual(['cd ..', 'rd /s /q *.x'])
  expect(close[1]!.folders).toContain(place)
  const loop = 'for /r %f in (*.docx) do del "%~nxf"'
  const deleting = readCommands(loop, '/w', { dialect: 'cmd' }).find(({ name }) => name === 'del')
  expect(deleting?.args).toMatchObject([{ isUnknown: true }])
})

inShell.each([
  '"open',
  "'open",
  '$(open',
  '${open',
  '`open',
  'a << END',
  'a <<',
  '$',
  '\\',
  ')))',
  '\u00a0',
  '<(',
  'sh << E\nsh\nE',
])('analyzes the invalid command %s without an error', (command) => {
  expect(() => readCommands(command, '/w')).not.toThrow()
})
