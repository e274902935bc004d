import { existsSync } from 'node:fs'
import { delimiter, extname, join, relative, sep } from 'node:path'
import { readTextOf } from '../../../tools/commands/projectFiles'
import type { ProgramCall } from '../../../tools/commands/types'
import { type CheckResult, passed } from '../checks/CheckResult'
import type { RunCheck } from '../checks/checkRunner'
import { buildEnvironment, detectGenericBuild } from '../checks/detectGenericBuild'
import { judgeTests, longestTestsMs } from '../checks/verifyProjectTests'
import { hasEntry } from './places'
import { type ProjectScript, testScriptOf } from './projectScripts'

interface Project {
  folder: string
  workspace: string
  /** What the task has changed in it. */
  changed: string[]
}

/** Tests that no package script runs, with the call that does. */
interface OtherTests extends ProjectScript {
  call: ProgramCall
}

/** How a project is tested that is none of Node's, or whose changed part isn't. */
export function otherTestsOf({ folder, workspace, changed }: Project): OtherTests | undefined {
  const isPython = changed.some((path) => path.endsWith('.py')) && pythonTestsOf(folder)
  if (isPython && (changed.every((path) => extname(path) === '.py') || !testScriptOf(folder))) {
    const args = ['-m', 'pytest', '-q', '-p', 'no:cacheprovider']
    return { name: 'pytest', text: 'pytest', folder, call: { program: pythonOf(folder), args } }
  }
  const { tests: call, root = folder } = detectGenericBuild(folder, workspace) ?? {}
  if (!call || existsSync(join(folder, 'package.json'))) return undefined
  const text = [call.program, ...call.args].join(' ')
  return { name: text, text, folder: root, call }
}

/** The folder with a project's tests. Those of Django only run in its own way. */
function pythonTestsOf(folder: string): string | undefined {
  if (hasEntry(folder, /^manage\.py$/)) return undefined
  const places = ['.', 'tests', 'test']
  return places.find((place) => hasEntry(join(folder, place), /^test_.*\.py$|_test\.py$/))
}

function pythonOf(folder: string): string {
  const inside = process.platform === 'win32' ? ['Scripts', 'python.exe'] : ['bin', 'python']
  const own = ['.venv', 'venv'].map((name) => join(folder, name, ...inside))
  return own.find((path) => existsSync(path)) ?? 'python3'
}

/** Runs them in a copy of the project, which lies in `folder`. */
export async function verifyOtherTests(
  { name, call }: OtherTests,
  { folder, changed }: Pick<Project, 'folder' | 'changed'>,
  run: RunCheck,
  signal?: AbortSignal,
): Promise<CheckResult> {
  const env = {
    ...buildEnvironment(),
    PYTHONDONTWRITEBYTECODE: '1',
    // A package that was installed to be edited would be found at its own place first.
    PYTHONPATH: [folder, join(folder, 'src'), process.env.PYTHONPATH].filter(Boolean).join(delimiter),
    // pytest's list of failures has the width of the terminal.
    COLUMNS: '400',
  }
  const options = { folder, env, signal, timeoutMs: longestTestsMs }
  const result = await run(call, options)
  if (name === 'pytest' && /No module named pytest\s*$/.test(result.output)) {
    const args = ['-m', 'unittest', 'discover', '-s', pythonTestsOf(folder) ?? '.']
    const plain = await run({ program: call.program, args }, options)
    return /^Ran 0 tests/m.test(plain.output) ? passed : judgeTests(plain)
  }
  const missing = missingModule(result.output)
  if (!missing || result.exitCode === 0 || isOwn(missing, folder, changed)) return judgeTests(result)
  const note = `没有安装 Python 包 ${missing}，测试没有验证`
  return { ok: true, output: `⚠️ ${note}`, note }
}

/** The module for want of which all that failed has failed. */
function missingModule(output: string): string | undefined {
  if (/^FAILED (?!.*ModuleNotFoundError)/m.test(output)) return undefined
  return /^E?\s*ModuleNotFoundError: No module named '([^'.]+)/m.exec(output)?.[1]
}

/** Whether a module is the project's, or of packages that the task itself has chosen. */
function isOwn(name: string, folder: string, changed: string[]): boolean {
  const touched = changed.map((path) => relative(folder, path).split(sep)[0])
  const packageLists = /^(?:requirements.*\.txt|pyproject\.toml|Pipfile|setup\.(?:py|cfg))$/
  if (
    touched.some((entry = '') => packageLists.test(entry) && readTextOf(join(folder, entry)).includes(name))
  )
    return true
  return [name, `${name}.py`].some((entry) => touched.includes(entry) || existsSync(join(folder, entry)))
}
