/*
 * Pins how the printed output of compilers and test runners becomes a verdict, a comparison with
 * earlier failures and a short report, and then how the project folder is chosen. The output tests
 * pass literal text to the functions, so no compiler or runner has to be installed. In the test
 * that covers several runners, one output is judged, compared and shortened in turn, each step
 * taking what the one before returned. The folder tests at the end use real directories, because
 * the expected result rests on where a package.json lies.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { CheckRun } from './checkRunner'
import { describeNewFailures } from '../gates/compareFailures'
import { briefFailure } from '../gates/gateReport'
import { hasOnlyKnownFailures } from '../project/knownFailures'
import { resolveVerifyDir } from '../project/resolveVerifyDir'
import { errorExcerpt } from './errorExcerpt'
import { judgeTests } from './verifyProjectTests'

// Neither the exit code nor the text decides alone: code 0 with `2 failed` must fail, while code 1
// with no tests found must pass. A timeout counts against the project only if a failure was
// printed before it.
it.each<[string, Partial<CheckRun>, boolean]>([
  ['a passing run that reports zero failures', { output: '# pass 3\n# fail 0' }, true],
  ['a passing test with "fail" in its title', { output: '✓ should fail when empty' }, true],
  ['a failing run whose output does not say so', { exitCode: 1, output: 'oh' }, false],
  ['a script that hides the exit code', { output: 'Tests:       2 failed, 10 passed' }, false],
  ['no tests', { exitCode: 1, output: 'No tests found, exiting with code 1' }, true],
  ['a timeout', { kind: 'timeout', exitCode: -1, output: '✓ a' }, true],
  ['a timeout after a failure', { kind: 'timeout', exitCode: -1, output: 'FAIL a.test.js' }, false],
])('judges tests: %s', (_case, run, ok) => {
  // A row states only what differs from a run that exited with 0 and printed nothing.
  expect(judgeTests({ kind: 'exited', exitCode: 0, stdout: '', output: '', ...run }).ok).toBe(ok)
})

// The columns are the output now, the output before, and whether nothing new is wrong. Positions
// and measured values may differ, as with 89.44% and 89.43%, but digits in a file name may not:
// test2.js isn't test1.js. Repeats count too, so two TS1 errors aren't covered by one earlier.
// Text without a recognizable failure is known only if it is the same.
it.each([
  ['src/a.ts(9,1): error TS2322: x', 'src/a.ts(3,5): error TS2322: x\nFound 1 error.', true],
  ['src/b.ts(9,1): error TS2322: x', 'src/a.ts(3,5): error TS2322: x', false],
  ['not ok 4 - adds', 'not ok 7 - adds\nnot ok 8 - takes', true],
  ['E  assert 1\nFAILED t.py::a - assert 1', 'FAILED t.py::a - assert 2', true],
  ['FAILED t.py::b - assert 1', 'FAILED t.py::a - assert 1', false],
  ['a.ts(1,1): error TS1: x\na.ts(2,1): error TS1: x', 'a.ts(1,1): error TS1: x', false],
  ['test2.js: error', 'test1.js: error', false],
  ['ERROR: Coverage for lines (89.44%) is low', 'ERROR: Coverage for lines (89.43%) is low', true],
  ['no word of what is wrong', 'no word of what is wrong', true],
  ['no word of what is wrong', 'another word', false],
  [
    'FAIL: test_a (t.A)\nFAILED (failures=1)',
    'FAIL: test_a (t.A)\nFAIL: test_b (t.A)\nFAILED (failures=2)',
    true,
  ],
])('all failures in "%s" are already in "%s": %s', (now, before, isKnown) => {
  expect(hasOnlyKnownFailures(now, before)).toBe(isKnown)
})

it('cuts the output to whole lines around the error, without stack frames of the runtime', () => {
  // Of the three frames, the two in `node:` modules have to go, while the one in a.js stays
  // because it locates the fault.
  const fault = `not ok 1 - adds
    at sum (/app/a.js:3:5)
    Test.run (node:internal/test_runner/test:796:25)
    node:internal/process/task_queues:140:7
# fail 1`
  const excerpt = 'not ok 1 - adds\n    at sum (/app/a.js:3:5)\n# fail 1'
  // The limit of 500 is longer than the text, so only the removal of frames is at work here.
  expect(errorExcerpt(fault, 500)).toBe(excerpt)
  // The 20 old lines put 220 characters before the fault, and the limit of 56 is 5 more than the
  // excerpt. The last 56 characters therefore begin inside an old line, with ` old`, and that
  // incomplete line must be dropped.
  expect(errorExcerpt(`${'ok 0 - old\n'.repeat(20)}${fault}`, excerpt.length + 5)).toBe(excerpt)
})

// The outputs tell the same story in the format of each runner: a passing test whose title sounds
// like a failure, an old fault, and `adds up`, which is new.
it.each([
  [
    'mocha',
    `  add
    ✔ should throw an error when it fails
    1) adds up
    2) old fault

  61 passing (27ms)
  2 failing

  1) add
       adds up:
      AssertionError [ERR_ASSERTION]: -1 !== 3

  2) add
       old fault:
     Error: old`,
  ],
  [
    'node --test',
    `# Subtest: should throw an error when it fails
ok 1 - should throw an error when it fails
  ---
  duration_ms: 2.08
  ...
# Subtest: old fault
not ok 2 - old fault
# Subtest: adds up
not ok 3 - adds up
  ---
  error: -1 !== 3
  name: 'AssertionError'
  ...`,
  ],
  [
    'ava',
    `  ✔ should throw an error when it fails
  ✘ [fail]: old fault Error thrown in test
  ✘ [fail]: adds up
  ─

  adds up

  Difference (- actual, + expected):
  - -1 !== 3`,
  ],
])('names the newly failing test of %s with its error, and no passing test', (_runner, printed) => {
  const { whole = '' } = judgeTests({ kind: 'exited', exitCode: 1, stdout: '', output: printed })
  // The earlier output is the same text with the lines that mention `adds up` blanked, which
  // leaves `old fault` as the failure known before.
  const detail = describeNewFailures(whole, whole.replaceAll(/^.*adds up.*$/gm, ''))!
  // `[^]*` also matches line breaks, so the error may stand on any line below the name.
  expect(detail).toMatch(/✖ adds up[^]*-1 !== 3/)
  expect(detail).not.toMatch(/should throw|✖ old fault/)
  expect(briefFailure({ test: { ok: false, detail } })).toBe('测试没有通过：adds up')
})

const root = mkdtempSync(join(tmpdir(), 'places-'))
afterAll(() => rmSync(root, { recursive: true }))

it('never treats the home folder as a project', () => {
  const workspace = join(homedir(), 'notes')
  mkdirSync(workspace, { recursive: true })
  writeFileSync(join(homedir(), 'package.json'), '{}')
  const call = { name: 'file-write', args: {}, result: '', success: true, duration: 0, timestamp: 0 }
  const changed = [{ ...call, changedFiles: [join(workspace, 'a.js')] }]
  expect(resolveVerifyDir(changed, workspace)).toBe(workspace)
})

it('finds the project that contains the workspace', () => {
  const workspace = join(root, 'app/src')
  mkdirSync(workspace, { recursive: true })
  writeFileSync(join(root, 'app/package.json'), '{}')
  const call = { name: 'file-write', args: {}, result: '', success: true, duration: 0, timestamp: 0 }
  // Nothing writes a.js: its path is enough to start from. The expected folder lies above the
  // workspace, since app holds the manifest and app/src doesn't.
  const changed = [{ ...call, changedFiles: [join(workspace, 'a.js')] }]
  expect(resolveVerifyDir(changed, workspace)).toBe(join(root, 'app'))
})
