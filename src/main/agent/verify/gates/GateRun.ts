import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { GateResult, ProjectCheck } from '../../../../shared/agent/work'
import { messageOf } from '../../../../shared/result'
import type { DevServers } from '../../../tools/commands/devServers/DevServers'
import { portAnswers } from '../../../tools/commands/devServers/probes/fetchPage'
import { reportsPortInUse, portsInUse } from '../../../tools/commands/devServers/probes/serverOutput'
import type { NodeContext } from '../../task/nodes'
import { pageTaskId, registerStepAbort } from '../../task/runningTasks'
import type { AgentState } from '../../task/state/AgentState'
import { mayRunChecks } from '../../task/state/mayRunChecks'
import { textsBefore } from '../project/textsBefore'
import { type CheckResult, passed, unchecked } from '../checks/CheckResult'
import { checkRunner, type RunCheck } from '../checks/checkRunner'
import { detectGenericBuild } from '../checks/detectGenericBuild'
import { errorExcerpt } from '../checks/errorExcerpt'
import { checksTypes, verifyProjectBuild } from '../checks/verifyProjectBuild'
import { verifyProjectLint, verifyProjectTests } from '../checks/verifyProjectTests'
import { verifyTypeScriptNoEmit } from '../checks/verifyTypeScriptNoEmit'
import { failedTestFiles } from '../project/failedTestFiles'
import { isStillValid, outputBeforeChanges, ownRunOf } from '../project/ownRuns'
import { otherTestsOf, verifyOtherTests } from '../project/otherTests'
import { hasChosenPackages, isInstalled, lacksPackages } from '../project/packages'
import { ProjectCopy } from '../project/ProjectCopy'
import { buildScriptOf, lintScriptOf, type ProjectScript, testScriptOf } from '../project/projectScripts'
import { checkDependencies } from './checkDependencies'
import { listFailures, describeNewFailures } from './compareFailures'
import { errorLineOf } from './gateReport'
import { skippedChecks } from './skippedChecks'
import { markReported } from './markReported'
import { slowChecks } from './slowChecks'

export interface GateParts extends Pick<NodeContext, 'stream' | 'signal' | 'runCommand' | 'decisionMgr'> {
  state: AgentState
  folder: string
  /** The development servers that tasks have started. */
  servers?: Pick<DevServers, 'pause'>
}

export interface ProjectParts extends GateParts {
  /** The files that the task has changed in this project. */
  changed: string[]
}

export type Gates = Record<string, GateResult>

interface CheckPlace {
  /** The project's folder inside the copy. */
  folder: string
  copy: ProjectCopy
  run: RunCheck
  signal: AbortSignal
  /** The test files to run, relative to the folder. All if it is undefined. */
  only?: string[]
}

type CheckKey = ProjectCheck | 'types'

interface Check {
  script?: ProjectScript
  /** The files that the check needs; undefined if it needs the whole project. */
  files?: string[]
  /** Whether it may need the files that the build creates. */
  needsBuild?: boolean
  execute: (place: CheckPlace) => Promise<CheckResult>
}

const maxDetailLength = 2000
const oldFailuresHeading = '这些以前就失败；如果目标就是修它们，请继续，否则直接收尾：'
const checkNames: Record<CheckKey, string> = {
  build: '构建',
  types: '类型检查',
  lint: '代码检查',
  test: '测试',
}

/** Runs a project's own checks in a copy of the project. Checks whose result is already known are skipped. */
export class GateRun {
  private readonly copies = new Map<string, Promise<ProjectCopy | undefined>>()
  /** The copies in which the build has run. */
  private readonly built = new Set<ProjectCopy>()
  private readonly gates: Gates = {}
  private isUntrusted = false

  constructor(private readonly parts: ProjectParts) {}

  async results(): Promise<Gates> {
    const { folder, state } = this.parts
    const deps = checkDependencies(folder, state.toolExecutions)
    if (!deps.ok) return { deps }
    const { gates } = this
    gates.deps = deps
    const isBlocked = () => Object.values(gates).some(({ ok, isMinor }) => !ok && !isMinor)
    try {
      // The build comes first, because types and tests can depend on the files that it generates.
      for (const key of ['build', 'types', 'test', 'lint'] as const)
        if (!isBlocked()) gates[key] = await this.judge(key)
      if (!this.isUntrusted) return gates
      const isShown = state.gateResults.trust || markReported(this.conversation, folder, 'trust')
      return isShown ? { ...gates, trust: untrustedResult } : gates
    } finally {
      for (const copy of this.copies.values()) void copy.then((made) => made?.remove()).catch(() => {}) // the errors were already reported
    }
  }

  private get conversation(): string {
    const { conversationId, taskId } = this.parts.state
    return conversationId || pageTaskId(taskId)
  }

  private checkOf(key: CheckKey): Check | undefined {
    const { folder, state, changed } = this.parts
    const project = { folder, workspace: state.workspacePath, changed }
    if (key === 'build') return this.hasBuild() ? this.buildCheck() : undefined
    if (key === 'types') {
      const isTyped = ['package.json', 'tsconfig.json'].every((name) => existsSync(join(folder, name)))
      const isChecked = checksTypes(buildScriptOf(folder)?.text ?? '') && !this.gates.build?.isUnchecked
      return isTyped && !isChecked ? typeCheck : undefined
    }
    const other = key === 'test' ? otherTestsOf(project) : undefined
    if (other)
      return {
        script: other,
        needsBuild: true,
        execute: ({ copy, run, signal, only }) => {
          const place = {
            folder: copy.inCopy(other.folder),
            changed: changed.map((path) => copy.inCopy(path)),
          }
          return verifyOtherTests(other, place, run, signal, only)
        },
      }
    const script = key === 'test' ? testScriptOf(folder) : lintScriptOf(folder)
    const verify = key === 'test' ? verifyProjectTests : verifyProjectLint
    const needsBuild = key === 'test'
    return (
      script && {
        script,
        needsBuild,
        execute: ({ folder, run, signal, only }) => verify(folder, run, signal, only),
      }
    )
  }

  private hasBuild(): boolean {
    const { folder, changed } = this.parts
    const manifest = join(folder, 'package.json')
    if (!existsSync(manifest)) return hasChecks(this.parts)
    const isTouched = changed.some((path) => path === manifest || path.endsWith('.py'))
    return isTouched || buildScriptOf(folder) !== undefined
  }

  private buildCheck(): Check {
    const { folder, changed, state } = this.parts
    // A single script may lie in a large personal folder, so only the changed files are copied.
    const isLone =
      !existsSync(join(folder, 'package.json')) && !detectGenericBuild(folder, state.workspacePath)
    return {
      script: buildScriptOf(folder),
      ...(isLone && { files: changed }),
      execute: ({ folder, copy, run, signal }) => {
        this.built.add(copy)
        const files = changed.map((path) => copy.inCopy(path))
        return verifyProjectBuild({ folder, workspace: copy.folder, changed: files, signal }, run)
      },
    }
  }

  /**
   * Returns the result of a check: an earlier one that is still valid, that of the agent's own run, or that of a new
   * run.
   */
  private async judge(key: CheckKey): Promise<GateResult> {
    const { state, folder } = this.parts
    const { toolExecutions: records } = state
    const check = this.checkOf(key)
    if (!check) return { ok: true, detail: '' }
    const last = [state.gateResults[key], ...(state.gateResults[key]?.projects ?? [])].find(
      (result) => result?.folder === folder && result.calls !== undefined,
    )
    // If the check has already run and found a new failure, its result is kept.
    if (skippedChecks(records).has(key === 'types' ? 'build' : key) && (!last || last.ok || last.isMinor))
      return resultOf(unchecked(`没有运行${checkNames[key]}：你说过不要运行它`, ''))
    if (last && isStillValid(last.ok && !last.note, records.slice(last.calls)))
      return last.isMinor ? { ...last, ok: true } : last
    const { script } = check
    const agentRun = script && ownRunOf(script, records)
    // A failed run by the agent is repeated for jest, whose normal output can look like failures (the check runs it
    // silently), and if a port was taken (the check frees it).
    const isClear =
      agentRun && (agentRun.ok || !(script.text.includes('jest') || reportsPortInUse(agentRun.output)))
    const place = [this.conversation, folder, key, script?.text ?? ''].join('\n')
    if (!isClear && slowChecks.has(place))
      return resultOf(unchecked(`${checkNames[key]}在这次对话里没有按时结束过，所以没有再运行`))
    const result: CheckResult = isClear ? agentRun : await this.runWithoutServers(checkNames[key], check)
    if (result.hasTimedOut) slowChecks.add(place)
    const known = { folder, calls: records.length }
    if (result.ok) return { ...known, ...resultOf(result) }
    return { ...known, ...(await this.judgeFailure(key, check, result, last)) }
  }

  /** Judges a failed check. Only failures that are new since the task began block the task. */
  private async judgeFailure(
    key: CheckKey,
    check: Check,
    { output, whole = output, lacksProgram }: CheckResult,
    last: GateResult | undefined,
  ): Promise<GateResult> {
    const { state, folder } = this.parts
    const { toolExecutions: records, taskId } = state
    const name = checkNames[key]
    if (await isPortTaken(whole)) {
      return resultOf(unchecked(`端口被正在运行的服务占用，${name}没有验证`))
    }
    // A new script may name a program that nobody has installed.
    const wasMissing = lacksProgram && !this.parts.changed.includes(join(folder, 'package.json'))
    if (wasMissing || ((lacksProgram || lacksPackages(whole)) && !isInstalled(folder))) {
      if (hasChosenPackages(folder, records)) return resultOf({ ok: false, output })
      const note = '项目的依赖没有安装，它的检查没有运行' // the same for all checks, so that it is shown once
      return resultOf(unchecked(note, `⚠️ ${note}\n${output}`))
    }
    // A stopped turn may have left the project broken, so the agent's first run says nothing about the time before.
    const isFresh = state.stoppedTasks.length === 0
    const seen = check.script && isFresh ? outputBeforeChanges(check.script, records) : ''
    const isSeen = describeNewFailures(whole, seen) === undefined
    const before = isSeen ? seen : (last?.before ?? (await this.runBeforeChanges(key, check)))
    let added = describeNewFailures(whole, before)
    if (added !== undefined && key === 'test') {
      const again = await this.repeatTests(check, whole)
      const repeated = again.ok ? undefined : describeNewFailures(again.whole ?? again.output, before)
      if (!repeated && !again.isUnchecked) {
        const note = `测试失败过一次，再运行时通过了，是偶然的失败：${errorLineOf(added)}`
        return { ...resultOf({ ok: true, output: '', note }), before }
      }
      added = repeated ?? added
    }
    const { conversation } = this
    if (added !== undefined && key !== 'lint') {
      if (before) markReported(conversation, folder, key) // the report also names the old failures
      return { ...resultOf({ ok: false, output: added }), before }
    }
    const about = errorLineOf(added ?? listFailures(whole))
    const note = added
      ? `${name}有新的问题：${about}`
      : `${name}里有任务开始前就存在的失败${about && `：${about}`}`
    const isKnown = isSeen || !markReported(added ? taskId : conversation, folder, key)
    const report = added ?? `${oldFailuresHeading}\n${listFailures(whole)}`
    return {
      ...resultOf({ ok: isKnown, output: report, note }),
      before,
      isMinor: true,
      ...(!added && { isOld: true }),
    }
  }

  /** Runs failed tests once more, alone where the runner can do that. */
  private repeatTests(check: Check, output: string): Promise<CheckResult> {
    const only = failedTestFiles(output, check.script?.folder ?? this.parts.folder)
    return this.runWithoutServers('没有通过的测试，再运行一次', {
      ...check,
      execute: (place) => check.execute({ ...place, only }),
    })
  }

  /**
   * Runs a check on the project as it was before the task. Returns its output, or an empty string if it passed or
   * couldn't run.
   */
  private async runBeforeChanges(key: CheckKey, check: Check): Promise<string> {
    const name = `任务开始前的${checkNames[key]}`
    const {
      ok,
      output,
      whole = output,
    } = await this.withProgress(name, undefined, async (signal) => {
      const copy = await this.copy('before', check.files)
      if (!copy) return passed
      return this.runIn(copy, check, signal)
    })
    return ok ? '' : whole
  }

  private copy(when: 'now' | 'before', files?: string[]): Promise<ProjectCopy | undefined> {
    const key = `${when} ${files ? 'files' : 'all'}`
    const known = this.copies.get(key)
    const made =
      known ?? (when === 'now' ? ProjectCopy.make(this.parts.folder, { files }) : this.copyBefore(files))
    this.copies.set(key, made)
    return made
  }

  private async copyBefore(files?: string[]): Promise<ProjectCopy | undefined> {
    const { folder, state } = this.parts
    const texts = await textsBefore(state.toolExecutions, state.stoppedTasks)
    const isKnown = this.parts.changed.every((path) => texts.get(path) !== undefined)
    const isNew = texts.get(join(folder, 'package.json')) === null
    return isKnown && !isNew ? ProjectCopy.make(folder, { texts, files }) : undefined
  }

  /**
   * Runs a check. If it fails because a server that the task has started holds a port, the server is paused and the
   * check runs again.
   */
  private async runWithoutServers(name: string, check: Check): Promise<CheckResult> {
    const result = await this.execute(name, check)
    const ports = result.ok ? [] : portsInUse(result.whole ?? result.output)
    const resume = ports.length > 0 ? await this.parts.servers?.pause(ports) : undefined
    if (!resume) return result
    try {
      return await this.execute(name, check)
    } finally {
      await resume()
    }
  }

  private execute(name: string, check: Check): Promise<CheckResult> {
    return this.withProgress(name, check.script, async (signal) => {
      const copy = await this.copy('now', check.files)
      if (!copy) return passed
      // What the agent has built itself was copied with the project.
      const build = buildScriptOf(this.parts.folder)
      if (build && ownRunOf(build, this.parts.state.toolExecutions)?.ok) this.built.add(copy)
      return this.runIn(copy, check, signal)
    })
  }

  /** Runs a check in a copy, after the build if the check needs it. */
  private async runIn(copy: ProjectCopy, check: Check, signal: AbortSignal): Promise<CheckResult> {
    const { folder, runCommand } = this.parts
    const place = { folder: copy.inCopy(folder), copy, run: checkRunner(copy, runCommand), signal }
    const lacksBuild = check.needsBuild && !this.built.has(copy) && !this.gates.build?.isUnchecked
    if (lacksBuild && buildScriptOf(place.folder)) await this.buildCheck().execute(place)
    return check.execute(place)
  }

  /** Runs a check while the page shows its name. The user can skip it like any other step. */
  private async withProgress(
    name: string,
    script: ProjectScript | undefined,
    execute: (signal: AbortSignal) => Promise<CheckResult>,
  ): Promise<CheckResult> {
    const { stream, signal, state, folder } = this.parts
    if (!(await mayRunChecks(folder, state))) {
      this.isUntrusted = true
      return { ...passed, isUnchecked: true }
    }
    const skip = new AbortController()
    const command = script?.text.slice(0, 60)
    stream.emitStatus('executing', `🔍 正在检查：${name}${command ? `（${command}）` : ''}`)
    registerStepAbort(state.taskId, () => skip.abort(), { name, command })
    try {
      return await execute(AbortSignal.any([signal, skip.signal]))
    } catch (error) {
      return unchecked(`${name}检查没有完成（${messageOf(error)}），没有验证`)
    } finally {
      registerStepAbort(state.taskId)
    }
  }
}

const typeCheck: Check = {
  needsBuild: true,
  execute: ({ folder, copy, run, signal }) =>
    verifyTypeScriptNoEmit({ folder, original: copy.toOriginal(folder), signal }, run),
}

const untrustedResult: GateResult = {
  ok: true,
  detail: '',
  note: '没有运行项目自带的检查：这个文件夹还没有被信任（在编辑器里打开它，可以在“问题”面板里信任它）',
}

/** Whether a check has failed because another process uses a port that it needs. */
async function isPortTaken(output: string): Promise<boolean> {
  const answers = await Promise.all(portsInUse(output).map(portAnswers))
  return answers.includes(true)
}

function resultOf({ ok, output, note, isUnchecked }: CheckResult): GateResult {
  const detail = errorExcerpt(output, maxDetailLength)
  return { ok, detail, ...(note && { note }), ...(isUnchecked && { isUnchecked }) }
}

/** Whether the project has anything to check. A single HTML page, for example, has no build and no tests. */
export function hasChecks({ folder, state, changed }: ProjectParts): boolean {
  return (
    existsSync(join(folder, 'package.json')) ||
    changed.some((path) => path.endsWith('.py')) ||
    detectGenericBuild(folder, state.workspacePath) !== undefined
  )
}
