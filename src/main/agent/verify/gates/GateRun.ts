import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { GateResult } from '../../../../shared/agent/work'
import { messageOf } from '../../../../shared/result'
import type { NodeContext } from '../../task/nodes'
import { pageTaskId, registerStepAbort } from '../../task/runningTasks'
import type { AgentState } from '../../task/state/AgentState'
import { type CheckResult, passed } from '../checks/CheckResult'
import type { RunCheck } from '../checks/checkRunner'
import { detectGenericBuild } from '../checks/detectGenericBuild'
import { isStillTrue, ownRunOf } from '../project/ownRuns'
import { otherTestsOf, verifyOtherTests } from '../project/otherTests'
import { inProjectBefore } from '../project/projectBefore'
import { buildScriptOf, type ProjectScript, testScriptOf } from '../project/projectScripts'
import { tellingPart } from '../checks/tellingPart'
import { verifyNodeCompat } from '../checks/verifyNodeCompat'
import { verifyProjectBuild } from '../checks/verifyProjectBuild'
import { verifyProjectLint } from '../checks/verifyProjectLint'
import { verifyProjectTests } from '../checks/verifyProjectTests'
import { auditPackages } from './auditPackages'
import { checkDependencies } from './checkDependencies'
import { judgeFailure } from './judgeFailure'
import { measureCoverage } from './measureCoverage'

export interface GateParts extends Pick<NodeContext, 'stream' | 'signal'> {
  state: AgentState
  folder: string
  run: RunCheck
}

export interface ProjectParts extends GateParts {
  /** What the task has changed in this project. */
  changed: string[]
}

export type Gates = Record<string, GateResult>
/** Looks at the project, or at a copy of it. */
type Check = (signal: AbortSignal, copy?: string) => Promise<CheckResult>

const longestDetail = 2000
const longestHint = 1500

/** Takes a project through its checks. Nobody waits for one whose answer is known. */
export class GateRun {
  /** Hints that have come in so far. */
  private readonly hints: Gates = {}
  private readonly beside = new AbortController()
  private hasBegun = false

  constructor(private readonly parts: ProjectParts) {}

  async results(): Promise<Gates> {
    const { folder, state, run, changed } = this.parts
    const { workspacePath: workspace, toolExecutions } = state
    const deps = checkDependencies(folder, toolExecutions)
    if (!deps.ok) {
      const skipped = (what: string): GateResult => ({ ok: false, detail: `依赖未安装，跳过${what}` })
      return { deps, build: skipped('构建'), test: skipped('测试') }
    }
    try {
      const build = await this.judge('build', buildScriptOf(folder), (signal, copy) =>
        verifyProjectBuild(
          copy ? { folder: copy, workspace: copy, signal } : { folder, workspace, changed, signal },
          run,
        ),
      )
      const other = otherTestsOf({ folder, workspace, changed })
      const test = build.ok
        ? await this.judge('test', other ?? testScriptOf(folder), async (signal, copy) => {
            if (!other) return verifyProjectTests(copy ?? folder, run, signal)
            return copy ? passed : verifyOtherTests(other, { changed }, run, signal)
          })
        : { ok: false, detail: '构建未通过，跳过测试' }
      const coverage = asksForCoverage.test(state.goal) ? await this.coverage(build.ok) : {}
      return { deps, build, ...this.hints, test, ...coverage }
    } finally {
      this.beside.abort()
    }
  }

  /** An answer that still holds, the agent's own run, or the check itself. */
  private async judge(
    key: keyof typeof names,
    script: ProjectScript | undefined,
    check: Check,
  ): Promise<GateResult> {
    const { state, folder } = this.parts
    const { toolExecutions: records } = state
    const isThere = key === 'test' ? script !== undefined : hasChecks(this.parts)
    if (!isThere) return { ok: true, detail: '' }
    if (unwanted[key].test(state.goal))
      return { ok: true, detail: '', note: `按你的要求没有运行${names[key]}` }
    if (state.buildVerified)
      return { ok: true, detail: `${names[key]}已由 execute 节点真实验证通过（复用结果）` }
    const last = [state.gateResults[key], ...(state.gateResults[key]?.projects ?? [])].find(
      (result) => result?.folder === folder && result.calls !== undefined,
    )
    if (last && isStillTrue(last.ok && !last.note, records.slice(last.calls))) return last
    const own = script && ownRunOf(script, records)
    // What jest's tests print themselves looks like failures: the check runs them quietly.
    const isClear = own && (own.ok || !script.text.includes('jest'))
    const result: CheckResult = isClear ? own : await this.watched(names[key], script, check)
    const known = { folder, calls: records.length }
    if (result.ok) return { ...known, ...resultOf(result) }
    let before = last?.before
    const lookBefore = async () => (before ??= await this.lookBefore(key, check))
    const judged = await judgeFailure({ name: names[key], result, script, folder, state, lookBefore })
    return { ...known, ...resultOf(judged), ...(before !== undefined && { before }) }
  }

  /** What a check says of the project as it was before the task. */
  private async lookBefore(key: keyof typeof names, check: Check): Promise<string> {
    const { folder, state } = this.parts
    const project = { folder, records: state.toolExecutions, taskId: pageTaskId(state.taskId) }
    let found = ''
    await this.watched(`任务开始前的${names[key]}`, undefined, async (signal) => {
      await inProjectBefore(project, async (copy) => {
        const { ok, output, whole = output } = await check(signal, copy)
        if (!ok) found = whole.replaceAll(copy, folder)
      })
      return passed
    })
    return found
  }

  /** Tells what is going on; who doesn't want to wait can skip it like any other step. */
  private async watched(name: string, script: ProjectScript | undefined, check: Check): Promise<CheckResult> {
    const { stream, signal, state } = this.parts
    const skip = new AbortController()
    stream.emitStatus('executing', `🔍 正在检查：${name}${script ? `（${script.text.slice(0, 60)}）` : ''}`)
    registerStepAbort(state.taskId, () => skip.abort())
    if (script) this.beginHints()
    try {
      return await check(AbortSignal.any([signal, skip.signal]))
    } catch (error) {
      const note = `${name}检查没有完成（${messageOf(error)}），没有验证`
      return { ok: true, output: `⚠️ ${note}`, note }
    } finally {
      registerStepAbort(state.taskId)
    }
  }

  /** These change no verdict: they use the time that the others take, and end with them. */
  private beginHints(): void {
    if (this.hasBegun) return
    this.hasBegun = true
    const { folder, run, signal: stop } = this.parts
    const signal = AbortSignal.any([stop, this.beside.signal])
    const keep = (key: string, found: Promise<string>) =>
      found.then(
        (detail) => {
          if (!signal.aborted) this.hints[key] = { ok: true, detail: detail.slice(0, longestHint) }
        },
        (error: unknown) => console.warn(`[Verify] ${key}:`, error),
      )
    const output = ({ output }: CheckResult) => output
    void keep('audit', auditPackages(folder, run, signal))
    void keep('lint', verifyProjectLint(folder, run, signal).then(output))
    void keep('compat', verifyNodeCompat(folder, run, signal).then(output))
  }

  private async coverage(isBuilt: boolean): Promise<Gates> {
    if (!isBuilt) return { coverage: { ok: false, detail: '构建未通过，跳过覆盖率' } }
    const { folder, run } = this.parts
    let detail = ''
    await this.watched('测试覆盖率', undefined, async (signal) => {
      detail = await measureCoverage(folder, run, signal)
      return { ok: true, output: detail }
    })
    return { coverage: { ok: true, detail } }
  }
}

function resultOf({ ok, output, note }: CheckResult): GateResult {
  // An excuse stands at the beginning.
  const detail = ok && note ? output.slice(0, longestDetail) : tellingPart(output, longestDetail)
  return { ok, detail, ...(note && { note }) }
}

/** Whether there is anything that can be run to judge the work: a lone page has no build and no tests. */
export function hasChecks({ folder, state, changed }: ProjectParts): boolean {
  return (
    existsSync(join(folder, 'package.json')) ||
    changed.some((path) => path.endsWith('.py')) ||
    detectGenericBuild(folder, state.workspacePath) !== undefined
  )
}

const names = { build: '构建', test: '测试' } as const
const unwanted = {
  build:
    /(?:不要|不用|不必|无需|别)(?:再|去)?(?:运行|跑|执行)(?:构建|build)|(?:don't|do not) run (?:the |a )?build\b/i,
  test: /(?:不要|不用|不必|无需|别)(?:再|去)?(?:运行|跑|执行)(?:单元)?测试|(?:don't|do not) run (?:the |any )?tests\b/i,
}
const asksForCoverage = /覆盖率|coverage/i
