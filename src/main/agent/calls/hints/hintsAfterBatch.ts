import { generateErrorDebugGuide } from './generateErrorDebugGuide'

interface FailedBatch {
  /** One line for each failure of this run of the loop. */
  errorHistory: readonly string[]
  /** Those of this batch. */
  latestErrors: readonly string[]
  /** Failing batches in a row, this one included. */
  consecutiveErrors: number
  /** Commands that changed the project's packages though nobody asked for it. */
  pollutingCalls: number
  lastTool: string
}

interface Hints {
  /** For the model. */
  messages: string[]
  /** For the user. */
  notices: string[]
}

/** So many failing batches in a row call for another approach; then they are counted anew. */
export const patience = 3

/** What the model is told after a batch that went wrong. */
export function hintsAfterBatch(batch: FailedBatch): Hints {
  const { errorHistory, latestErrors, consecutiveErrors, pollutingCalls, lastTool } = batch
  const hints: Hints = { messages: [], notices: [] }
  const add = (message: string, notice: string) => {
    hints.messages.push(message)
    hints.notices.push(notice)
  }
  if (latestErrors.length > 0)
    add(
      generateErrorDebugGuide(errorHistory, consecutiveErrors, latestErrors),
      `💡 第 ${consecutiveErrors} 次错误，已注入调试建议`,
    )
  if (pollutingCalls > 0)
    add(
      pollutionWarning,
      `⚠️ 检测到 ${pollutingCalls} 条命令造成非预期依赖变动，已注入 venv/容器隔离修复指南`,
    )
  if (consecutiveErrors >= patience)
    add(
      diagnoseOrder(consecutiveErrors, lastTool),
      `🛑 连续 ${consecutiveErrors} 次错误，已注入"诊断→修复"提示`,
    )
  return hints
}

const pollutionWarning = `⚠️ 状态污染检测：检测到非预期依赖变动，当前修复视为无效。
  命令执行成功，但依赖快照（锁文件、node_modules）发生了变化，留下了脏依赖（安装失败的残留、版本被意外改变）。
  环境已被污染，之后的验证结果不可信。
  - 请使用虚拟环境（venv）或容器化隔离重试，当前修复视为无效；
  - 或先清理被污染的状态（还原锁文件、删除残留的 node_modules / __pycache__）后再重试。`

const diagnoseOrder = (count: number, tool: string) =>
  `⚠️ 你已连续 ${count} 次工具调用失败（同一目标反复失败）。当前方案显然不奏效，禁止再重复执行同样的命令（包括换端口/换 npx 这类换汤不换药的重启）。请立即切换到"诊断→修复"模式：
1. 读上一条失败命令的完整错误输出，找到真正的错误（编译错误、语法错误、模块未找到、缺少依赖）；
2. 用 content-search 在项目中搜索错误关键词，或用 file-read 读取错误指出的文件和行；
3. 用 replace-in-file 或 file-write 修复代码，而不是换一种方式重启；
4. 修复之后再重新执行构建或启动命令。
最近出错的工具: ${tool}
记住：失败的根本原因是代码/配置有问题，重启一万次也不会自己好。`
