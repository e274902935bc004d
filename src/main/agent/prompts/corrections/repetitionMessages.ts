// What a model is told that keeps calling the same tool.

export function rewritesOneFile(file: string, count: number): string {
  // Both values go into the text as given. The wording says that each of the `count` rewrites
  // succeeded, so it fits only a run of successful writes to one file.
  return `[系统警告] 你已对同一文件「${file}」反复重写 ${count} 次且每次都"成功"，但任务并未真正完成。这说明你一直在同一文件上"换汤不换药"（例如反复微调 CSP / 文本），没有触及真正的问题根因。请停止重写该文件，改为：
  1. 读最近一次系统检查、构建或启动的真实报错，找到真正的原因，不要凭猜测改措辞；
  2. 核对前提（例如项目究竟怎样构建和启动，入口加载的是文件还是开发服务器），不要在错误的前提上反复尝试；
  3. 运行期检查交给系统的自动验证，文件落盘后再做评估。
继续重写同一文件不会带来任何进展。`
}

/**
 * Says that all `count` calls went through, so it must not be chosen for a run with a failure in
 * it; `getsNowhere` makes no claim about success.
 */
export const repeatsDoneWork = (calls: number, tool: string, count: number): string =>
  `[系统警告] 你已在最近 ${calls} 次调用中连续使用工具 "${tool}" ${count} 次且全部执行成功。这说明相关操作已经完成，请不要再重复执行同一工具。请立即分析当前已完成的操作，给出结论或进入下一步。`

/**
 * The tool name is fixed to shell-exec here. `note` lands between a comma and a full stop, so it
 * has to be a clause without end punctuation of its own.
 */
export const repeatsFailingCommand = (calls: number, count: number, note: string): string =>
  `[系统警告] 你已在最近 ${calls} 次调用中连续使用 shell-exec ${count} 次且有失败，${note}。同一命令反复失败说明是代码/配置本身有 bug，继续重启不会成功。请立即停止重启，改为：
  1. 读最近一次失败命令的完整报错，找到真正的错误：语法错误、找不到模块、缺少依赖、端口冲突；
  2. 用 file-read 或 content-search 定位源文件，用 replace-in-file 修复；
  3. 再运行启动或构建命令来验证，而不是换一种方式重启同一命令。
当前错误输出就在上面的工具结果里，先读懂它，再动手修。`

/**
 * A short fragment in full-width brackets, not a warning that stands alone. The command is
 * inserted at full length.
 */
export const repeatedCommand = (command: string, count: number): string =>
  `（重复命令: ${command} 执行了 ${count} 次）`

/**
 * The neutral variant: it says neither that the calls failed nor that they succeeded, only that
 * they led nowhere, and suggests looking at the environment first.
 */
export const getsNowhere = (calls: number, tool: string, count: number): string =>
  `[系统警告] 你已在最近 ${calls} 次调用中连续使用工具 "${tool}" ${count} 次，但没有取得实质性进展。请停止重复该工具，换一种思路解决问题。例如：先检查环境状态（如 pwd、ls），确认前置条件是否满足，再尝试不同的命令。`

/**
 * Starts with a line break, unlike the other messages here, so that it can follow other text
 * directly. It holds only while the file is unmodified between the reads.
 */
export const rereadsFile = (file: string, count: number): string =>
  `\n[file-read 重复提示] 同一文件「${file}」已被读取 ${count} 次且文件未修改，重复读取不会获得新内容。若仍未找到所需信息，说明它可能不在该文件中：请改用 content-search 按关键词全局搜索定位片段；超大文件则用带 offset/limit 的 file-read 分页读取。`

/**
 * The path isn't named in the text, so the model has to know it from the calls just before.
 * `count` stands for failed reads of one and the same path.
 */
export const readsMissingFile = (count: number): string =>
  `⚠️ 你已经 ${count} 次读取同一个文件路径但均失败，说明该文件/路径不存在。禁止再重复读取它！请立即改用：
  1. file-search：按文件名（支持通配符 * ?）搜索真实存在的文件
  2. content-search：按函数名/类名/中文关键词搜索相关逻辑代码
  3. file-list：列出目录确认文件结构
定位到真实文件后再继续，不要再次尝试读取该不存在路径。`

/**
 * Meant for calls with identical arguments that keep failing; the text states both, so a run with
 * varying arguments needs one of the other messages.
 */
export const repeatsSameCall = (count: number): string =>
  `⚠️ 你已经完全重复同一个工具调用 ${count} 次了（参数完全相同），但一直不成功。请立即换个思路：
  - 如果安装命令失败，换包管理器 (pnpm / yarn / npx)
  - 如果 dev server 失败，用 npx 直接启动
  - 先读取 package.json 或关键配置文件，理解项目后再尝试
  - 如果某个目录不存在，先创建它
请不要再执行相同的失败命令，换一种方法。`
