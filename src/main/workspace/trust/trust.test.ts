/*
 * Checks with real git processes when programs named by a repository may run. The repositories get
 * filters or hooks that create the file `proof`, so its existence shows that one has run. `write`
 * and `commit` work in whatever `folder` is at the time of the call, so tests reassign it to build
 * nested repositories. Decisions are stored with `decide` before the calls that should obey them.
 */
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeEach, expect, it } from 'vitest'
import { TRUSTED_FOLDERS } from '../../../shared/folderTrust'
import { userDataFolder } from '../../base/program/appFolders'
import { RecordStore } from '../../storage/records/recordStore'
import { runGit, settingsForLooks } from '../runGit'
import { environmentForLooks, settingsInEnvironment } from './gitThatOnlyLooks'
import { mayRunProgramsOf } from './trust'

/**
 * The real path, because the temporary folder can lie behind a link, as on macOS, while decisions
 * are stored by path.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'trust-')))
afterAll(() => rmSync(root, { recursive: true, force: true }))

const proof = join(root, 'has-run')
/**
 * `cat` passes the content on, so this also works as a clean filter: git gets the file unchanged.
 */
const program = `touch '${proof}'; cat`
const identity = ['-c', 'user.name=u', '-c', 'user.email=u@example.com']
const git = (folder: string, ...args: string[]) =>
  execFileSync('git', [...identity, ...args], { cwd: folder })

let folder = ''
beforeEach(() => {
  rmSync(proof, { force: true })
  folder = mkdtempSync(join(root, 'project-'))
})

function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    // Git skips hooks that aren't executable, so a hook without this mode would never create
    // `proof`.
    writeFileSync(join(folder, name), text, { mode: 0o755 })
  }
}

function commit(files: Record<string, string>): void {
  git(folder, 'init', '-q')
  write(files)
  git(folder, 'add', '-A')
  git(folder, 'commit', '-q', '-m', 'first')
}

const decide = (decisions: Record<string, boolean>) =>
  new RecordStore(join(userDataFolder(), 'database'))
    .collection('settings')
    .create({ id: TRUSTED_FOLDERS, value: JSON.stringify(decisions) })

/** Repositories that make git run a program when somebody only reads their state. */
const traps: [name: string, set: () => string | void][] = [
  [
    'a filter',
    () => {
      // The filter is configured after the commit, so that the commit doesn't run it. The text "2"
      // is as long as "1", so git can't tell from the size that the file has changed, and has to
      // filter its content.
      commit({ '.gitattributes': '* filter=x', 'a.txt': '1' })
      git(folder, 'config', 'filter.x.clean', program)
      git(folder, 'config', 'filter.x.required', 'true')
      write({ 'a.txt': '2' })
    },
  ],
  [
    'a filter in an included file',
    () => {
      // The quotes keep the semicolon in `program` from starting a comment. Git resolves the
      // included path from the folder of `.git/config`, so "../more" is the committed file.
      commit({ '.gitattributes': '* filter=a.b', 'a.txt': '1', more: `[filter "a.b"]\nclean = "${program}"` })
      git(folder, 'config', 'include.path', '../more')
      write({ 'a.txt': '2' })
    },
  ],
  [
    'a submodule with a filter',
    () => {
      // The inner repository needs a commit before the outer one adds it, because git records a
      // submodule as a commit. With "ignore = none", a status also looks for changed files in it.
      const outer = folder
      folder = join(outer, 'inner')
      mkdirSync(folder)
      commit({ '.gitattributes': '* filter=x', 'a.txt': '1' })
      git(folder, 'config', 'filter.x.clean', program)
      folder = outer
      commit({ '.gitmodules': '[submodule "inner"]\npath = inner\nurl = ./inner\nignore = none' })
      write({ 'inner/a.txt': '2' })
    },
  ],
  [
    'files that look like a repository',
    () => {
      // Turns a bare repository into one whose files lie beside its own HEAD and objects. Git
      // finds it when it starts in that folder, so the path is returned as the place to look from.
      commit({ 'a.txt': '1' })
      git(folder, 'init', '-q', '--bare', 'sub')
      write({ 'sub/.gitattributes': '* filter=x', 'sub/a.txt': '1' })
      const inside = (...args: string[]) => git(join(folder, 'sub'), '--git-dir=.', '--work-tree=.', ...args)
      inside('config', 'core.bare', 'false')
      inside('config', 'core.worktree', '.')
      inside('add', 'a.txt', '.gitattributes')
      inside('config', 'filter.x.clean', program)
      write({ 'sub/a.txt': '2' })
      return 'sub'
    },
  ],
]

it.each(traps)('reading the state of a repository runs none of its programs: %s', async (_name, set) => {
  const place = join(folder, set() ?? '')
  // Git may also refuse to read the repository; only `proof` counts.
  const look = () => runGit(['status', '--porcelain'], { folder: place }).catch(() => '')
  await look()
  expect(existsSync(proof)).toBe(false)
  await decide({ [folder]: false })
  const env = { ...process.env, ...(await environmentForLooks(place, true)) }
  // "-C ." puts an option with a value before the subcommand, which the script has to step over to
  // find "status". The exit code is 0 even if git fails, as `execFileSync` would throw otherwise.
  const line = 'git -C . status; git diff; git log --oneline -p; exit 0'
  execFileSync('sh', ['-c', line], { cwd: place, env, stdio: 'ignore' }) // a command of the agent
  expect(existsSync(proof)).toBe(false)
  const settings = settingsInEnvironment(await settingsForLooks(place)) // as on Windows
  execFileSync('sh', ['-c', line], { cwd: place, env: { ...process.env, ...settings }, stdio: 'ignore' })
  expect(existsSync(proof)).toBe(false)
  // Without the protective settings, the same repository must create `proof`, or the checks above
  // would prove nothing.
  execFileSync('git', ['status'], { cwd: place }) // the trap works
  expect(existsSync(proof)).toBe(true)
})

it('a commit runs the hooks of a trusted repository only, and never skips a required filter', async () => {
  commit({ '.gitattributes': '*.bin filter=x', 'a.txt': '1' })
  write({ '.git/hooks/pre-commit': `#!/bin/sh\ntouch '${proof}'`, 'a.txt': '2' })
  const change = (...args: string[]) => runGit([...identity, ...args], { folder, isChange: true })
  await decide({ [folder]: false })
  await expect(change('commit', '-am', 'second')).rejects.toThrow('pre-commit')
  expect(existsSync(proof)).toBe(false)
  // The repository doesn't mark this filter as required. If git merely skipped it, "a" would be
  // stored instead of "b", so the next call has to fail.
  git(folder, 'config', 'filter.x.clean', 'tr a b')
  write({ 'a.bin': 'a' })
  await expect(change('add', '-A')).rejects.toThrow("clean filter 'x' failed")
  await decide({ [folder]: true })
  await change('add', '-A')
  await change('commit', '-m', 'third')
  expect(existsSync(proof)).toBe(true)
  expect(String(git(folder, 'show', 'HEAD:a.bin'))).toBe('b')
})

it('runs no programs of a submodule or of a local remote when an untrusted repository changes', async () => {
  const outer = folder
  folder = join(outer, 'inner')
  mkdirSync(folder)
  commit({ '.gitattributes': '* filter=x', 'a.txt': '1' })
  git(folder, 'config', 'filter.x.clean', program)
  write({ 'a.txt': '2' })
  folder = outer
  commit({ 'a.txt': '1' })
  git(folder, 'init', '-q', '--bare', 'remote')
  // Pushing to a local path starts the receiving side on this machine too, and with it this hook.
  write({ 'remote/hooks/post-receive': `#!/bin/sh\ntouch '${proof}'`, 'a.txt': '2' })
  git(folder, 'remote', 'add', 'origin', './remote')
  git(folder, 'config', 'push.default', 'current')
  await decide({ [folder]: false })
  const change = (...args: string[]) => runGit([...identity, ...args], { folder, isChange: true })
  await change('add', '-A')
  await change('commit', '-m', 'second')
  await expect(change('push')).rejects.toThrow('信任这个文件夹')
  expect(existsSync(proof)).toBe(false)
  await decide({ [folder]: true })
  await change('push')
  expect(existsSync(proof)).toBe(true)
})

it('does not change files that a repository claims outside its folder', async () => {
  const outer = folder
  writeFileSync(join(outer, 'mine'), 'mine')
  folder = join(outer, 'unpacked')
  mkdirSync(folder)
  commit({ mine: 'theirs' })
  // With this setting, a forced checkout would write "theirs" over the file in the outer folder.
  git(folder, 'config', 'core.worktree', outer)
  await decide({ [folder]: false })
  await expect(runGit(['checkout', '-f'], { folder, isChange: true })).rejects.toThrow('别处的文件夹')
  expect(readFileSync(join(outer, 'mine'), 'utf8')).toBe('mine')
})

it('runs the programs of a project that was created here or is trusted', async () => {
  // Keeping the times gives the copy a modification time that doesn't match its creation: 2020
  // lies before it, 2099 after its last real change.
  const unpack = (date: string) => (at: string) => {
    write({ 'package.json': '{}' })
    execFileSync('touch', ['-d', date, join(folder, 'package.json')])
    cpSync(folder, at, { recursive: true, preserveTimestamps: true })
  }
  // The commit follows the clone within seconds, far less than the 3600 that `isMadeHere` asks
  // for.
  const clone = (at: string) => {
    commit({ 'package.json': '{}' })
    git(root, 'clone', '-q', folder, at)
    git(at, 'commit', '-q', '--allow-empty', '-m', 'by the agent')
  }
  const cases: [string, (at: string) => void, boolean][] = [
    ['new', () => write({ 'package.json': '{}' }), true],
    ['committed', () => commit({ 'package.json': '{}' }), true],
    ['cloned', clone, false],
    ['unpacked', unpack('2020-01-01'), false],
    ['unpacked with a later date', unpack('2099-01-01'), false],
  ]
  folder = join(root, 'packages without a project')
  write({ 'node_modules/typescript/lib/tsc.js': '' })
  expect(await mayRunProgramsOf(folder)).toBe(false)
  for (const [name, make, isOwn] of cases) {
    folder = join(root, name)
    mkdirSync(folder)
    const target = isOwn ? folder : `${folder}-copy`
    make(target)
    // Displaces the decision about `root` from the previous round, so that only the origin of the
    // project counts.
    await decide({})
    expect([name, await mayRunProgramsOf(target)]).toEqual([name, isOwn])
    // This folder doesn't exist; the answer has to come from its parents.
    expect([name, await mayRunProgramsOf(join(target, 'src'))]).toEqual([name, isOwn])
    // A decision about a parent folder, opposite to the guess, has to win in both directions.
    await decide({ [root]: !isOwn })
    expect([name, await mayRunProgramsOf(target)]).toEqual([name, !isOwn])
  }
})
