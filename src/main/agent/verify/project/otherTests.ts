import { existsSync } from 'node:fs'
import { delimiter, extname, join, relative, sep } from 'node:path'
import { readTextOf } from '../../../tools/commands/projectFiles'
import type { ProgramCall } from '../../../tools/commands/types'
import { type CheckResult, passed, unchecked } from '../checks/CheckResult'
import type { RunCheck } from '../checks/checkRunner'
import { buildEnvironment, detectGenericBuild } from '../checks/detectGenericBuild'
import { judgeTests, testTimeoutMs } from '../checks/verifyProjectTests'
import { hasEntry } from './projectFolders'
import { type ProjectScript, testScriptOf } from './projectScripts'

interface Project {
  folder: string
  workspace: string
  /** The files that the task has changed. */
  changed: string[]
}

/** Tests that aren't run by a script in package.json. */
interface OtherTests extends ProjectScript {
  call: ProgramCall
}

/** Returns how to run tests that aren't in package.json: those of Python and of other languages. */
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

/** Returns the folder with a project's Python tests. Undefined for Django, whose tests need `manage.py`. */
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

/** Runs the tests in `folder`, a copy of the project. */
export async function verifyOtherTests(
  { name, call }: OtherTests,
  { folder, changed }: Pick<Project, 'folder' | 'changed'>,
  run: RunCheck,
  signal?: AbortSignal,
  only: readonly string[] = [],
): Promise<CheckResult> {
  const env = {
    ...buildEnvironment(),
    PYTHONDONTWRITEBYTECODE: '1',
    // Otherwise Python would import a package that was installed in editable mode from the original project.
    PYTHONPATH: [folder, join(folder, 'src'), process.env.PYTHONPATH].filter(Boolean).join(delimiter),
    // pytest cuts its list of failures to the width of the terminal.
    COLUMNS: '400',
  }
  const options = { folder, env, signal, timeoutMs: testTimeoutMs }
  const args = name === 'pytest' ? [...call.args, ...only] : call.args
  const result = await run({ ...call, args }, options)
  if (name === 'pytest' && /No module named pytest\s*$/.test(result.output)) {
    const args = ['-m', 'unittest', 'discover', '-s', pythonTestsOf(folder) ?? '.']
    const plain = await run({ program: call.program, args }, options)
    return /^Ran 0 tests/m.test(plain.output) ? passed : judgeTests(plain)
  }
  const missing = missingModule(result.output)
  if (!missing || result.exitCode === 0 || isOwn(missing, folder, changed)) return judgeTests(result)
  return unchecked(`没有安装 Python 包 ${missing}，测试没有验证`)
}

/** Returns the missing Python module, if it is the only cause of the failures. */
function missingModule(output: string): string | undefined {
  if (/^FAILED (?!.*ModuleNotFoundError)/m.test(output)) return undefined
  return /^E?\s*ModuleNotFoundError: No module named '([^'.]+)/m.exec(output)?.[1]
}

/** Whether a module belongs to the project, or to a package that the task has added. */
function isOwn(name: string, folder: string, changed: string[]): boolean {
  const touched = changed.map((path) => relative(folder, path).split(sep)[0])
  const packageLists = /^(?:requirements.*\.txt|pyproject\.toml|Pipfile|setup\.(?:py|cfg))$/
  if (
    touched.some((entry = '') => packageLists.test(entry) && readTextOf(join(folder, entry)).includes(name))
  )
    return true
  return [name, `${name}.py`].some((entry) => touched.includes(entry) || existsSync(join(folder, entry)))
}
