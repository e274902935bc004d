/*
 * Recognizes a project by the marker file of its toolchain and checks that it compiles. The
 * detection picks the folder and the toolchain and turns them into concrete commands; the runner
 * then tries these in order and reduces them to one result. Test commands are only carried along
 * for the caller, as nothing here runs them.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import type { ProgramCall } from '../../../tools/commands/types'
import type { CheckResult } from './CheckResult'
import { passed, inconclusive } from './CheckResult'
import type { RunCheck } from './checkRunner'
import { hasEntry, nearestFolder } from '../project/projectFolders'
import { maxReportLength, errorExcerpt } from './errorExcerpt'

interface GenericBuild {
  label: string
  root: string
  /** Run in order until one succeeds. */
  commands: ProgramCall[]
  tests?: ProgramCall
}

interface Toolchain {
  label: string
  marker: RegExp
  /**
   * A function, because the program can depend on the folder: Gradle may come from a wrapper
   * inside it.
   */
  commands: (root: string) => ProgramCall[]
  tests?: ProgramCall
}

/**
 * Builds an object instead of a command line, which lets the check runner report a placeholder
 * program as `missing` rather than as a failed build.
 */
const call = (program: string, ...args: string[]): ProgramCall => ({ program, args })

/**
 * The order matters: in a folder with both go.mod and pom.xml, the entry for Go wins.
 */
const toolchains: Toolchain[] = [
  {
    label: 'Go (go vet)',
    marker: /^go\.mod$/,
    commands: () => [call('go', 'vet', './...')],
    tests: call('go', 'test', './...'),
  },
  {
    label: 'Rust (cargo check)',
    marker: /^Cargo\.toml$/,
    commands: () => [call('cargo', 'check')],
    tests: call('cargo', 'test'),
  },
  {
    label: 'Java/Maven (mvn compile)',
    marker: /^pom\.xml$/,
    // The first attempt is offline (`-o`). If it fails, for example because a dependency isn't
    // cached, the second may download it.
    commands: () => [call('mvn', '-q', '-o', 'compile'), call('mvn', '-q', 'compile')],
  },
  {
    label: 'Java/Gradle (compileJava)',
    marker: /^build\.gradle(?:\.kts)?$/,
    commands: (root) => [call(gradleOf(root), 'compileJava')],
  },
  { label: 'C# (dotnet build)', marker: /\.(?:csproj|sln)$/, commands: () => [call('dotnet', 'build')] },
]

/**
 * Returns the build commands of a project that doesn't use Node. Python projects have none: their changed files are
 * compiled separately.
 */
export function detectGenericBuild(folder: string, workspace: string): GenericBuild | undefined {
  const isOurs = (at: string) => toolchains.some(({ marker }) => hasEntry(at, marker))
  const root = nearestFolder(folder, workspace, isOurs)
  const toolchain = root && toolchains.find(({ marker }) => hasEntry(root, marker))
  return root && toolchain ? { ...toolchain, root, commands: toolchain.commands(root) } : undefined
}

function gradleOf(root: string): string {
  const own = join(root, process.platform === 'win32' ? 'gradlew.bat' : 'gradlew')
  return existsSync(own) ? own : 'gradle'
}

/** Uses a shared target folder, because Cargo would otherwise recompile all packages for each copy of the project. */
export const buildEnvironment = () => ({ CARGO_TARGET_DIR: privateTempFolder('cargo') })

/**
 * A run that didn't exit ends the loop as inconclusive, without trying the next command. If all
 * exit with an error, only the output of the last is reported. The time limit applies to each
 * command, so Maven's two may take 480 seconds together.
 */
export async function runGenericBuild(
  { label, root, commands }: GenericBuild,
  run: RunCheck,
  signal?: AbortSignal,
): Promise<CheckResult> {
  let failure = ''
  for (const command of commands) {
    const options = { folder: root, env: buildEnvironment(), signal, timeoutMs: 240_000 }
    const result = await run(command, { ...options, maxOutput: 16_777_216 })
    if (result.kind !== 'exited') return inconclusive(`${label} `, result)
    if (result.exitCode === 0) return passed
    failure = result.output
  }
  return {
    ok: false,
    output: `${label} 编译/校验失败：\n${errorExcerpt(failure, maxReportLength)}`,
    whole: failure,
  }
}
