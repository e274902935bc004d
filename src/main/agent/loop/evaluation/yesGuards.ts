import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { SHELL_TOOL } from '../../../tools/registry/toolNames'
import { filesNotWritten, notVerified, phantomEdits, smokeCheck } from '../../prompts/evaluationMessages'
import type { Objection } from '../closing/objections'
import { findPhantomEdits } from '../../work/phantomEdits'
import type { Work } from '../closing/Work'
import { extractDeclaredFilePaths } from '../review/extractDeclaredFilePaths'
import { collectPlannedTargetFiles, collectWrittenPaths, matchesWrittenPath } from './changedFiles'

type YesGuard = (text: string, work: Work) => Objection | undefined | Promise<Objection | undefined>

/** What speaks against a written YES, in the order in which it is asked. */
export const yesGuards: YesGuard[] = [unwrittenFiles, phantomEdit, uncheckedChange, onlyStaticChecks]

const changeWord = /修改|改写|更新|接入|改|实现|新增|创建|修复|配置|切换|替换|落地/

function unwrittenFiles(text: string, { plan, deeds }: Work): Objection | undefined {
  const declared = changeWord.test(text) ? extractDeclaredFilePaths(text) : []
  if (declared.length === 0) return undefined
  const written = collectWrittenPaths(deeds)
  const isMissing = (file: string) => !matchesWrittenPath(file, written)
  const planned = collectPlannedTargetFiles(plan).filter(isMissing)
  const claimed = declared.filter(isMissing)
  const missing = [...new Set([...claimed, ...planned])]
  if (missing.length === 0) return undefined
  const landed = declared.filter((file) => !isMissing(file))
  return {
    order: filesNotWritten(claimed, planned, landed),
    notice: `🛑 声称修改却零落盘拦截：声明改 ${missing.slice(0, 8).join('、')} 但无写工具成功`,
    once: 'planned-files',
  }
}

async function phantomEdit(_text: string, { records, workspacePath }: Work): Promise<Objection | undefined> {
  const edits = await findPhantomEdits(records, workspacePath)
  if (edits.length === 0) return undefined
  const paths = [...new Set(edits.map(({ path }) => path))].slice(0, 8).join('、')
  return {
    order: phantomEdits(paths),
    notice: `🛑 幽灵编辑拦截：以下文件声称修改成功但磁盘内容未变（可能被结构/语法校验回滚）：${paths}`,
  }
}

function uncheckedChange(_text: string, { records }: Work): Objection | undefined {
  if (isVerifiedAfterLastChange(records)) return undefined
  return {
    order: notVerified,
    notice: '🛑 完成前未验证拦截：要求先调用工具确认改动已生效',
    once: 'not-verified',
  }
}

/** A command that succeeded also shows how things stand. */
function isVerifiedAfterLastChange(records: readonly ToolExecutionRecord[]): boolean {
  const last = records.findLast(({ success }) => success)
  return !last?.changedFiles?.length || last.name === SHELL_TOOL
}

const staticCheck =
  /\b(?:node --check|grep|rg|sed -n|ls|test -[fedz]|wc -l)\b|\b(?:cat|head|tail|echo|which|find)\s/
const realRun =
  /\b(?:node -e|node \S+\.[cm]?js|npm (?:run|test|start)|npx \S|python3?\s|pytest|curl\s|wget\s|ts-node|vitest|jest)\b/
const code = /\.(?:[cm]?[jt]sx?|vue|svelte)$/i

function onlyStaticChecks(_text: string, { records, deeds }: Work): Objection | undefined {
  const commands = records.flatMap(({ name, args }) => (name === SHELL_TOOL ? String(args.command) : []))
  const hasOnlyLooked =
    commands.length > 0 && commands.every((command) => staticCheck.test(command) && !realRun.test(command))
  if (!hasOnlyLooked || !collectWrittenPaths(deeds).some((path) => code.test(path))) return undefined
  return { order: smokeCheck, once: 'smoke-check' }
}
