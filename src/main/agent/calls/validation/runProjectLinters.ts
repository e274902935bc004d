import { existsSync } from 'node:fs'
import { extname, join, relative } from 'node:path'
import { isRecord, parseList } from '../../../../shared/record'
import { runCommand } from '../../../tools/commands/runCommand'

/** These checks are only hints, and thorough ones follow at the end of the task, so they get little time. */
const timeoutMs = 15_000
const maxFindings = 10
const scripts = new Set(['.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs', '.vue'])
/** Projects whose type check has timed out. */
const tooLarge = new Set<string>()

/** Runs the project's own linters and type checkers on files that were just written. */
export async function runProjectLinters(
  files: string[],
  workspace: string,
  signal?: AbortSignal,
): Promise<string[]> {
  const sources = files.filter((path) => scripts.has(extname(path).toLowerCase()))
  const goFiles = files.filter((path) => path.endsWith('.go'))
  const pythonFiles = files.filter((path) => path.endsWith('.py'))
  const findings = await Promise.all([
    sources.length > 0 && runEslint(sources, workspace, signal),
    sources.length > 0 && checkTypes(sources, workspace, signal),
    goFiles.length > 0 && runGoVet(goFiles, workspace, signal),
    pythonFiles.length > 0 && runPyflakes(pythonFiles, workspace, signal),
  ])
  return findings.flatMap((found) => found || []).slice(0, maxFindings)
}

async function runEslint(files: string[], workspace: string, signal?: AbortSignal): Promise<string[]> {
  const entry = join(workspace, 'node_modules/eslint/bin/eslint.js')
  if (!existsSync(entry)) return []
  const { exitCode, stdout } = await run('node', [entry, '--format', 'json', ...files], workspace, signal)
  if (exitCode !== 0 && exitCode !== 1) return [] // the configuration is invalid
  return parseList(stdout)
    .filter(isReport)
    .flatMap(({ filePath, messages }) =>
      messages
        .filter(({ severity }) => severity === 2)
        .map(({ line, message }) => `ESLint: ${relative(workspace, filePath)}:${line} ${message}`),
    )
}

interface EslintReport {
  filePath: string
  messages: { severity: number; line: number; message: string }[]
}

function isReport(value: unknown): value is EslintReport {
  return isRecord(value) && typeof value.filePath === 'string' && Array.isArray(value.messages)
}

async function checkTypes(files: string[], workspace: string, signal?: AbortSignal): Promise<string[]> {
  const entry = join(workspace, 'node_modules/typescript/lib/tsc.js')
  if (tooLarge.has(workspace) || !existsSync(entry) || !existsSync(join(workspace, 'tsconfig.json')))
    return []
  const { stdout, isTooSlow } = await run('node', [entry, '--noEmit', '--pretty', 'false'], workspace, signal)
  if (isTooSlow) tooLarge.add(workspace)
  const names = files.map((path) => `${relative(workspace, path).replaceAll('\\', '/')}(`)
  return stdout
    .split('\n')
    .filter((line) => /error TS\d+/.test(line) && names.some((name) => line.startsWith(name)))
    .map((line) => `TS: ${line.trim()}`)
}

async function runGoVet(files: string[], workspace: string, signal?: AbortSignal): Promise<string[]> {
  if (!existsSync(join(workspace, 'go.mod'))) return []
  const { stdout, stderr } = await run('go', ['vet', './...'], workspace, signal)
  const names = files.map((path) => relative(workspace, path).replaceAll('\\', '/'))
  return (stdout + stderr)
    .split('\n')
    .filter((line) => names.some((name) => line.includes(name)))
    .map((line) => `Go: ${line.trim()}`)
}

const pythonSettings = ['pyproject.toml', 'setup.cfg', '.flake8', 'tox.ini', '.pylintrc']

async function runPyflakes(files: string[], workspace: string, signal?: AbortSignal): Promise<string[]> {
  if (!pythonSettings.some((name) => existsSync(join(workspace, name)))) return []
  const program = process.platform === 'win32' ? 'python' : 'python3'
  const { stdout } = await run(program, ['-m', 'pyflakes', ...files], workspace, signal)
  return stdout
    .split('\n')
    .filter((line) => /undefined name|unable to import|redefinition|unused/i.test(line))
    .map((line) => `Python: ${line.trim()}`)
}

/**
 * Runs a program like a command of the agent, because a linter executes the project's configuration, which the task
 * could have written. Returns an empty output if it isn't installed or would need consent.
 */
async function run(program: string, args: string[], folder: string, signal?: AbortSignal) {
  const outcome = await runCommand({
    ...{ command: { program, args }, place: { folder, workspace: folder }, timeoutMs, signal },
    env: { OPENAI_API_KEY: undefined }, // the user hasn't asked for this run, so it gets no API key
    askConsent: async () => false,
  })
  const { stdout = '', stderr = '' } = outcome.kind === 'exited' ? outcome : {}
  const exitCode = outcome.kind === 'exited' ? outcome.exitCode : -1
  return { exitCode, stdout, stderr, isTooSlow: outcome.kind === 'stopped' && outcome.by === 'timeout' }
}
