/*
 * Checks which deletions need consent, which are refused and which simply run. The commands are
 * handed over as text and read against a real temporary folder, because the answer depends on what
 * exists there. Three tables cover the three kinds, and the tests after them cover the age of a
 * file, the targets and the reason.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { getAppRoot } from '../../../base/program/appFolders'
import { readCommands } from '../reading/readCommands'
import { classifyDestructiveCommand } from './classifyDestructiveCommand'

/**
 * Some cases contain the real path of the home folder instead of `~`, to show that both are
 * recognized.
 */
const home = homedir()
const folder = mkdtempSync(join(tmpdir(), 'deletions-'))
// The cases rely on these names: `src`, `My Project` and `web/api` are work that would be missed,
// while `node_modules` and `dist` can be made again. Names such as `missing` must not be added,
// because cases need them to be absent.
for (const path of ['src', 'My Project', 'web/api', 'node_modules/x', 'dist', 'packages/a/dist'])
  mkdirSync(join(folder, path), { recursive: true })
// The file is new when the tests start, which the test with the changed clock depends on.
writeFileSync(join(folder, 'thesis.docx'), 'x')
writeFileSync(join(folder, 'package-lock.json'), '{}')
afterAll(() => rmSync(folder, { recursive: true }))
/**
 * Reading and classifying get the same folder, so relative paths and `cd` start from the place
 * where the files were made.
 */
const classify = (command: string) => classifyDestructiveCommand(readCommands(command, folder), folder)

/** What the user would miss: asks first, in every spelling. */
it.each([
  'rm -rf src',
  'rm -rf ./src/',
  'rm -f -r src',
  'rm src -rf',
  'rm --recursive --force src',
  'rm -rf -- src',
  'rm -rf "My Project"',
  "rm -rf 'My Project'",
  'rm -rf My\\ Project',
  'rm -rf "My "Project',
  `rm -rf ${folder}/src`,
  'rm -rf node_modules src',
  'rm -rf thesis.docx',
  'rm -rf .',
  'rm -rf *',
  'rm *.docx',
  'rm -rf {src,dist}',
  'rm -rf $TARGET',
  'rm -rf "$(pwd)/src"',
  'rm -rf `pwd`',
  'D=src; rm -rf $D',
  'R="rm"; $R -rf src',
  'cd web && rm -rf api',
  'cd web; cd ..; rm -rf src',
  'cd missing; rm -rf src',
  'cd "$PROJECT" && rm -rf src',
  'cd web && cd - && rm -rf src',
  '(cd web && ls) && rm -rf src',
  'pushd web && rm -rf api',
  'env -C web rm -rf api',
  'timeout 30 rm -rf src',
  'timeout -k 5 30 nice -n 10 rm -rf src',
  'env A=1 B="x y" rm -rf src',
  'A=1 rm -rf src',
  'sudo -u me rm -rf src',
  'nohup rm -rf src &',
  'command rm -rf src',
  '\\rm -rf src',
  '/bin/rm -rf src',
  "r''m -rf src",
  'RM -rf src',
  'bash -c "rm -rf src"',
  "bash -lc 'cd web && rm -rf api'",
  `sh -c "bash -c 'rm -rf src'"`,
  'eval "rm -rf src"',
  'echo "rm -rf src" | sh',
  "bash <<'END'\nrm -rf src\nEND",
  'bash <<< "rm -rf src"',
  'echo done\nrm -rf src',
  'true && { rm -rf src; }',
  'if [ -d src ]; then rm -rf src; fi',
  'for d in src web; do rm -rf $d; done',
  'clean() { rm -rf src; }; clean',
  'echo $(rm -rf src)',
  "alias d='rm -rf'\nd src",
  'ls | xargs rm -rf',
  'find src -delete',
  "find . -name '*.ts' -exec rm {} +",
  'find . -type d -name src -exec rm -rf {} \\;',
  'npx rimraf src',
  'pnpm dlx rimraf src',
  'mv src old && rm -rf old',
  'rsync -a --delete empty/ src/',
  `node -e "require('fs').rmSync('src', {recursive: true})"`,
  'python3 - <<END\nimport shutil\nshutil.rmtree("src")\nEND',
  'git clean -fdx',
  'git -C web reset --hard HEAD~1',
  'rd /s /q "My Project"',
  'del /s src',
  'git checkout -- .',
  'git push --force-with-lease origin main',
  'git push origin :old',
  'docker compose down -v',
  'docker system prune -af',
  'git checkout src',
  'git rm -rf src',
  'mv src tmp && rm -rf tmp',
  'find . ! -name dist -exec rm -rf {} +',
  'fd . src -x rm',
  'ls | parallel rm -rf',
  'strace -f rm -rf src',
  'time -p rm -rf src',
  "npx -c 'rm -rf src'",
  'npx rimraf@5 src',
  'yarn rimraf src',
  'CMD="rm -rf src"; eval $CMD',
  'echo "rm -rf src" > x.sh; sh x.sh',
  'cat > x.py <<END\nimport shutil\nshutil.rmtree("src")\nEND\npython3 x.py',
  'cat > notes.md <<END\nRun `rm -rf src` first\nEND',
  `git commit -m "$(cat <<'END'\ndon't\nEND\n)" && rm -rf 'src'`,
  `python3 -c "import os; os.system('rm -rf src')"`,
])('asks before %s', (command) => {
  // Many cases depend on where the shell stands at the deletion. After `cd missing; rm -rf src`
  // the `cd` has failed but `;` goes on, so `src` in the first folder is hit. The parentheses in
  // `(cd web && ls) && rm -rf src` keep the `cd` to themselves. If the target can't be known, as
  // with `$TARGET`, the answer is to ask as well.
  expect(classify(command)).toMatchObject({
    kind: 'confirm',
    reason: expect.any(String),
  })
})

// Here no consent helps. The worst deletion decides: in `rm -r a; rm -rf /` the second one blocks
// the whole line. `cd` without an argument goes to the home folder, so `cd && rm -rf .` means the
// same as `rm -rf ~`.
it.each([
  ['rm -rf /', '禁止删除文件系统根目录 /'],
  ['rm -rf /*', '禁止删除文件系统根目录 /'],
  ['cd / && rm -rf *', '禁止删除文件系统根目录 /'],
  ['rm -r a; rm -rf /', '禁止删除文件系统根目录 /'],
  ['rm -rf ~', '禁止删除用户主目录'],
  ['sudo rm -rf ~/', '禁止删除用户主目录'],
  ['rm -rf ~/*', '禁止删除用户主目录'],
  ['rm -rf "$HOME"', '禁止删除用户主目录'],
  ['rm -rf ${HOME}/', '禁止删除用户主目录'],
  [`timeout 30 rm -rf ${home}`, '禁止删除用户主目录'],
  [`env A=1 rm -rf ${home}`, '禁止删除用户主目录'],
  ['cd && rm -rf .', '禁止删除用户主目录'],
  [`cd ${dirname(home)} && rm -rf ${basename(home)}`, '禁止删除用户主目录'],
  [`rm -rf ${getAppRoot()}/dist`, '禁止删除应用自身目录'],
])('never runs %s', (command, reason) => {
  expect(classify(command)).toMatchObject({ kind: 'block', reason })
})

// These must not bother the user: the target can be made again, doesn't exist or comes from the
// same command, or the words are only text. Quotes around `END` keep the backticks in a heredoc as
// text, while the same backticks after a plain `END` run and are in the table that asks.
it.each([
  'rm -rf node_modules dist package-lock.json',
  'rm -rf node_modules && npm install',
  'cd web && rm -rf ../dist',
  'rm -rf packages/*/dist',
  'find . -name node_modules -exec rm -rf {} +',
  'rm -rf missing',
  'git clone https://example.com/x.git new && cd new && rm -rf .git',
  'echo "rm -rf src"',
  'grep -r "rm -rf" src',
  "cat > notes.md <<'END'\nrm -rf src\n`rm -rf src`\nEND",
  'mv dist/a.js a.js && rm -rf dist',
  'git rm -r --cached src',
  'docker rm -f $(docker ps -aq)',
  'docker run --rm image',
  'docker compose down && git push -u origin fix',
  'git checkout -b fix && git restore --staged .',
  'npm run format && npm test # rm -rf src',
])('lets %s run', (command) => {
  expect(classify(command).kind).toBe('safe')
})

it('asks for a single file only when the agent has not just made it', () => {
  expect(classify('rm thesis.docx').kind).toBe('safe')
  // Moves the clock on by 3,600,000 ms, which is one hour, so that the same file no longer counts
  // as just made.
  vi.setSystemTime(Date.now() + 3_600_000)
  expect(classify('rm thesis.docx').kind).toBe('confirm')
  // Later tests need the real clock again.
  vi.useRealTimers()
})

it('takes a short path for what it is', () => {
  // `/x` looks like a switch of `rd` or `del`, such as `/s`, but for `rm` it is a path.
  expect(classify('rm -rf /x').targets).toEqual(['/x'])
})

it('names what goes', () => {
  // Compares the whole result. Targets become full paths, while `*.log` matches nothing and stays
  // as written. `a` doesn't exist either, so the reason names `My Project`, the only target that
  // is there.
  expect(classify('rm -r a "My Project" *.log')).toEqual({
    kind: 'confirm',
    targets: [join(folder, 'a'), join(folder, 'My Project'), '*.log'],
    reason: `递归删除目录 ${folder}/My Project（非构建产物/缓存目录），删除范围大，需人工确认`,
  })
})
