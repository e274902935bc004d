import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { FILE_WRITE_TOOLS } from '../../../tools/registry/toolNames'
import { type EvalSignal, formatIncompleteTasks } from '../../answers/evalSignal'
import {
  cannotRun,
  codeOnlyPasted,
  confabulated,
  deployReady,
  notDoneYet,
  overVerifying,
  ownOpenTasks,
  rewritingInCircles,
  sayDo,
  scriptsInCircles,
} from '../../prompts/evaluationMessages'
import type { EventHintKind } from '../../prompts/corrections/eventHints'
import type { Work } from '../closing/Work'
import { detectUnwrittenClaims, PASTED_CODE } from '../review/detectUnwrittenClaims'
import { extractDeclaredFilePaths } from '../review/extractDeclaredFilePaths'
import { collectPlannedTargetFiles, collectWrittenPaths, matchesWrittenPath } from './changedFiles'

/** What a model is told after it has judged its own work as not done. */
interface NoVerdict {
  order: string
  notice: string
  /** Counted, so that a model hears that it was told before. */
  kind?: EventHintKind
  /** The model claims what it hasn't done. */
  isUntrue?: true
}

interface SelfEvaluation {
  text: string
  signal: EvalSignal
  /** How often the model was sent back by now, this time included. */
  times: number
  isDeployReady: boolean
}

/** The first that fits. */
export function judgeNo(evaluation: SelfEvaluation, work: Work): NoVerdict {
  return (
    claimsWithoutDeed(evaluation, work) ??
    onlyTold(evaluation, work) ??
    verifiesTooMuch(evaluation) ??
    fearsBrokenFiles(evaluation) ??
    goOn(evaluation, work)
  )
}

/** Why the model sees its work as not done. */
export function reasonOf(text: string, signal: EvalSignal): string {
  const told = /【理由】\s*([^]*?)(?=\n【|$)/.exec(text)?.[1]
  if (told !== undefined) return told
  return signal.kind === 'incomplete' && signal.tasks.length > 0
    ? formatIncompleteTasks(signal.tasks)
    : text.slice(0, 300)
}

function claimsWithoutDeed({ text }: SelfEvaluation, work: Work): NoVerdict | undefined {
  const claims = detectUnwrittenClaims(text, work)
  if (claims.length === 0) return undefined
  if (claims[0] === PASTED_CODE) {
    const label = '对话中贴出的完整代码'
    return {
      order: codeOnlyPasted(label),
      notice: `🛑 代码未落盘拦截：仅贴在对话里的代码不算改动：${label}`,
      isUntrue: true,
    }
  }
  return {
    order: confabulated(claims.slice(0, 6).join('、'), work.records),
    notice: `🛑 幻觉校验拦截：声称已完成 ${claims.slice(0, 4).join('、')} 但账本无记录`,
    isUntrue: true,
  }
}

function onlyTold({ text }: SelfEvaluation, { plan, deeds }: Work): NoVerdict | undefined {
  const written = collectWrittenPaths(deeds)
  const planned = collectPlannedTargetFiles(plan)
  const missing = planned.filter((file) => !matchesWrittenPath(file, written))
  const declared = extractDeclaredFilePaths(text)
  const hasLanded = declared.some((file) => matchesWrittenPath(file, written))
  if (missing.length === 0 && (declared.length === 0 || hasLanded || deeds.length > 0)) return undefined
  const targets = planned.length > 0 ? missing : declared.slice(0, 5)
  return {
    order: sayDo(targets, declared),
    notice: `🛑 只说不做拦截：目标 ${targets.slice(0, 6).join('、')} 未真实落盘`,
    kind: 'say-do',
  }
}

const overVerified =
  /(?:无法|不能|没有|未|还没|尚未|不确定|没把握|缺乏|没法|不敢|不能确定).{0,12}(?:启动|运行|验证|确认|对话|测试|跑起来|跑通|实际|真实|app|应用)|需要(?:验证|确认|测试|运行|启动|对话)|运行.?期|启动应用|自行启动|自行运行|没法确认|无法确认|不敢确定|不能确定|未经(?:验证|测试)|尚未(?:验证|确认|测试)/i
const concreteError =
  /报错|error|exception|缺失|not\s?found|找不到|undefined|is not defined|类型错误|编译|build failed|测试失败|白屏|崩溃|syntax|模块.*不存在|依赖.*缺失|配置.*缺失|接口.*(?:报错|失败|异常)|超时|\b[45]\d\d\b/i

function verifiesTooMuch({ text, signal, times }: SelfEvaluation): NoVerdict | undefined {
  const reason = reasonOf(text, signal)
  if (!overVerified.test(reason) || concreteError.test(reason)) return undefined
  return {
    order: overVerifying(times),
    notice: '🛑 过度验证拦截：理由为"无法运行/未验证对话"，已强制收敛',
    kind: 'over-verify',
  }
}

const brokenFile = /损坏|残缺|不完整|broken|corrupt|incomplete|坏文件|结构错误|不合法|不是.*组件/i

function fearsBrokenFiles({ text, isDeployReady }: SelfEvaluation): NoVerdict | undefined {
  if (!isDeployReady || !brokenFile.test(text)) return undefined
  return {
    order: deployReady,
    notice: '🛑 deploy-ready 守卫：agent 误判"文件损坏"，已强制纠正其错误认知',
  }
}

const cannotRunReason =
  /无法运行|不能运行|无法执行|不能执行|工具不可用|没有.*shell|无.*shell|npm.*(?:无法|失败|不可用)|命令.*(?:不可用|无法|不存在)|cannot run|couldn'?t run|no build\s?tool|环境.*不支持|无法安装|缺少.*依赖|无法启动|不能启动|无法验证|无法确认|尚未验证|尚未确认|无法测试|没法确认|不能确定|启动应用/
const checkScript = /run-?test|verify|validat|check|test-?runner|build-?check|shell|run-?cmd|exec/i
const recent = 8

function goOn({ text, signal, times }: SelfEvaluation, { records }: Work): NoVerdict {
  const own = signal.kind === 'incomplete' && signal.tasks.length > 0
  const tasks = own ? `${ownOpenTasks(formatIncompleteTasks(signal.tasks))}\n\n` : ''
  const order = tasks + advice(reasonOf(text, signal), times, records.slice(-recent))
  return { order, notice: `🔄 自我评估未通过（第 ${times} 次），继续执行` }
}

function advice(reason: string, times: number, latest: ToolExecutionRecord[]): string {
  const writes = latest.flatMap(({ name, args }) => {
    const path = args.path ?? args.filePath
    return FILE_WRITE_TOOLS.has(name) && typeof path === 'string' && path ? [path] : []
  })
  const countOf = (file: string) => writes.filter((path) => path === file).length
  const most = writes.toSorted((a, b) => countOf(b) - countOf(a))[0]
  if (most && countOf(most) >= 2) return rewritingInCircles(times, most, countOf(most))
  if (cannotRunReason.test(reason)) return cannotRun(times)
  const isScript = (path: string) => checkScript.test(path.split(/[\\/]/).at(-1) ?? '')
  return times >= 2 && writes.some(isScript) ? scriptsInCircles(times) : notDoneYet(times)
}
