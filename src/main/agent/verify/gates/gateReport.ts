import type { GateResult } from '../../../../shared/agent/work'
import { failedGate } from '../../work/evidence'
import type { RuntimeEvidence } from '../checks/detectRuntimeEvidence'
import type { Gates } from './GateRun'

const labels = {
  deps: '依赖',
  build: '构建',
  test: '测试',
  audit: '安全',
  coverage: '覆盖率',
  lint: 'Lint',
  compat: '兼容',
}

const priorities = {
  deps: '【依赖】先安装/修复依赖（npm install 或修复 lockfile）',
  build: '【构建】修复构建错误，直到 npm run build 通过',
  test: '【测试】修复测试失败，直到全部测试通过',
}

/** What is to be done first. */
export function judgeGates(gates: Gates, isDeployed: boolean) {
  const failed = failedGate(gates)
  if (failed) {
    const isPartlyOld = Boolean(gates[failed]?.before)
    const targetPriority = isPartlyOld
      ? `【${labels[failed]}】修复本次任务带来的失败；任务开始前就有的不用修复`
      : priorities[failed]
    return { overallStatus: 'blocked', targetPriority } as const
  }
  return isDeployed
    ? ({ overallStatus: 'deployed', targetPriority: '【完成】所有门禁通过且已部署，任务完成' } as const)
    : ({
        overallStatus: 'deploy-ready',
        targetPriority: '【部署】所有门禁通过，执行部署并验证线上可访问',
      } as const)
}

/** The gates for the model. What a build or test printed is worth reading only when it failed. */
export function gateReport(gates: Gates, status: string, priority: string): string {
  const lines = Object.entries(labels).flatMap(([key, label]) => {
    const gate = gates[key]
    if (!gate) return []
    const hint = key === 'build' || key === 'test' ? (gate.note ?? '') : gate.detail.split('\n', 1)[0]!
    return gate.ok
      ? `  - ${label}门禁：✅ 通过 ${hint.slice(0, 200)}`.trimEnd()
      : `  - ${label}门禁：❌ 未通过 ${gate.detail}`
  })
  return [`[验证器状态] 当前整体状态：${status}`, ...lines, `[本轮行动目标] ${priority}`].join('\n')
}

/** The line that tells a user what is wrong; the model gets the whole report. */
export function briefFailure(gates: Gates): string {
  const failed = failedGate(gates)
  if (!failed) return ''
  const lines = gates[failed]!.detail.split('\n').filter((line) => !isNoise.test(line))
  const telling = lines.find((line) => namesFault.test(line)) ?? lines.at(-1) ?? ''
  return `${labels[failed]}没有通过：${telling.trim()}`
}

/** What package managers and stack traces add. */
const isNoise = /^\s*(?:$|>|npm |yarn |at |❌)|ELIFECYCLE/
const namesFault = /\berror\b|\bfail|\bnot ok\b|Cannot find/i

export function evidenceNote({ hasRuntime, staticOnly, runtimeCommands, staticCount }: RuntimeEvidence) {
  if (hasRuntime) {
    const commands = runtimeCommands.map((command) => `\`${command.slice(0, 60)}\``).join('、')
    return `[运行期证据] ✅ 已发现运行期记录（${commands}）——这类证据才算验证。`
  }
  if (!staticOnly || staticCount === 0) return ''
  return `[运行期证据] ⚠️ 你目前对代码的「验证」全是静态检查（node --check / grep 等，共 ${staticCount} 条），它只能证明「文件里有这段文本」，**不能证明功能真的接通**。请二选一：
① 项目能运行：至少做一次运行期冒烟测试（用 node -e 调用模块导出的函数，或 npm run dev、npm start、npm test），以真实输出为证据。
② 确实无法运行（缺依赖、需要图形界面、环境不具备）：在结论里如实说明原因，这算完成；没有试过就说「不确定」不算。`
}

/** What several runs in a row must differ in to count as progress: the gates that can hold a task up. */
export function gateSnapshot(gates: Gates): string {
  const keys = ['deps', 'build', 'test', 'scope'].filter((key) => gates[key])
  const state = ({ ok, detail }: GateResult) => (ok ? 'ok' : `fail:${detail.slice(0, 150)}`)
  return JSON.stringify(Object.fromEntries(keys.map((key) => [key, state(gates[key]!)])))
}

export function noProgressReport(gates: Gates, rounds: number, priority: string): string {
  const stuck = Object.keys(gates).filter((key) => !gates[key]!.ok)
  return `[无进展报告] 连续 ${rounds} 轮门禁结果无改善，当前仍卡在：${stuck.join('、') || '未知'}。
当前目标：${priority}
请停止盲目重复尝试。建议：
1. 重新阅读报错原文，定位根因（而非猜测）。
2. 若长时间无法突破，向用户如实汇报当前阻塞点与已尝试的方案，请求指引。`
}
