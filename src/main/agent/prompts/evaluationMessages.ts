/*
 * Turns findings about the model's own YES or NO into Chinese instructions that are sent back to
 * it. The functions only build text: they keep no state and check nothing, so the caller must have
 * established what a message claims, and must also do the counting behind values such as `times`.
 * Lists of files are cut to a fixed length by `listed` to keep the messages short. Some
 * parameters, such as `paths`, `issues` and `tasks`, arrive as finished text and are inserted
 * unchanged.
 */
import type { ToolExecutionRecord } from '../../../shared/agent/work'

// What a model is told that has judged its own work: after a YES that does not hold, and after a NO.

const listed = (names: string[], most: number): string => names.slice(0, most).join('、')

/** After a YES: files that were named or planned, and that no tool has written. */
export function filesNotWritten(claimed: string[], planned: string[], written: string[]): string {
  // A file can be both claimed and planned, and the set names it once: claimed a, b and planned b,
  // c give a, b, c. Files in `written` aren't taken out here, so the caller must pass only files
  // that no tool has written.
  const missing = [...new Set([...claimed, ...planned])]
  // With nothing written, a list would end in a bare colon, so that case gets a sentence of its
  // own.
  const landed =
    written.length > 0
      ? `  · 本次会话**确实成功落盘**的文件：${listed(written, 6)}`
      : '  · 本次会话**没有任何成功的文件写入/修改工具调用**'
  // At most eight missing and six planned files are shown, the first ones in order, with no hint
  // that more exist: of ten missing files the last two go unnamed. The template lines start at the
  // margin because any indentation would become part of the message.
  return `🛑 你评估【评估】YES 并声称修改/接入了若干文件，但工具调用记录（落盘校验）显示：
${landed}
  · **声称改了却无任何 replace-in-file/file-write 成功记录**的文件：${listed(missing, 8)}
${planned.length > 0 ? `\n  · **计划要求改动却仍未落盘**的文件：${listed(planned, 6)}\n` : ''}
这些文件在磁盘上没有变化，"口头完成"没有任何价值。请现在对列出的文件调用 replace-in-file（filePath、从 file-read 返回内容中原样复制的 oldString、newString）。只有返回 success 之后才能评估 YES；理解、接线或读过一个文件，都不等于改了它。`
}

/**
 * For writes that the tools reported but that left the disk content as it was, in contrast to
 * `filesNotWritten`, where no successful write exists at all. `paths` is already joined into one
 * string.
 */
export function phantomEdits(paths: string): string {
  return `🛑 你用 replace-in-file / file-write 声称已成功修改了文件，但**磁盘内容并未改变**（极可能被结构/语法校验回滚，例如括号/标签不配平）。
  · 磁盘未变（幽灵编辑）的文件：${paths}
请读取这些文件最新的完整内容，找出改动被拒绝的原因（缺少根标签、括号不配平、缩进损坏），再用最小的 replace-in-file 重做。只有返回 success 且磁盘真实变化之后才能评估 YES；不要用 file-write 整体重写，也不要只说"我改了"。`
}

/**
 * True only if no tool has run since the last change; a read of a changed file or a shell check
 * after it makes the text wrong.
 */
export const notVerified = `🛑 你评估【评估】YES 准备结束任务，但本次会话在**最后一次改动之后没有再调用任何工具复核 / 验证**（没有 file-read 复核改动文件、也没有 shell-exec 运行校验）。
请做一次真实的检查：重新读取一个改动过的文件，确认磁盘上的变化；或运行一次构建或类型检查。
确认后再评估【评估】YES。禁止在零验证的情况下宣布完成。`

interface ReviewIssue {
  file: string
  /** 0 when it isn't known. */
  line: number
  /**
   * Printed in square brackets between the place and the problem.
   */
  dimension: string
  problem: string
  suggestion: string
}

/** `place` is the finding's number among all, `times` in how many reviews in a row it has come up. */
export function reviewIssue(issue: ReviewIssue, place: string, times: number): string {
  // Backticks and asterisks would act as Markdown inside the message, so they are dropped from
  // both texts: **`id`** becomes id. File and dimension are printed as they come.
  const [problem, suggestion] = [issue.problem, issue.suggestion].map((text) => text.replace(/[`*]/g, ''))
  const at = issue.line > 0 ? `${issue.file}:${issue.line}` : issue.file
  const told = `【待修 ${place}】 在 ${at} [${issue.dimension}] 问题：${problem} → 修改建议：${suggestion}`
  // A finding that comes up for the first time is told plainly. From the second review in a row
  // on, the advice turns round: instead of further small replacements the model is told to read
  // the whole file and rewrite it. The last sentence of `reviewFailed` refers to this hint, so the
  // two texts must keep agreeing.
  if (times < 2) return told
  return `${told}
    （⚠️ 该缺陷已连续 ${times} 轮未修复：禁止继续用 replace-in-file 微调，先 file-read ${issue.file} 完整内容确认当前真实状态，再用 file-write 整体重写并确保 <template>/<script> 根标签成对闭合、括号配平）`
}

export function reviewFailed(status: string, summary: string, issues: string): string {
  // `issues` is the finished list, such as joined results of `reviewIssue`. When it is empty,
  // `issues && order` below yields the empty string, and the order to fix each item is left out
  // instead of standing there without items.
  const order = `你必须**逐条**用 replace-in-file 定点修改以下每一项（禁止重新规划、禁止整体 file-write 重写无关文件、禁止仅口头说明"已修复"）：\n${issues}\n`
  return `[代码审查未通过] 你声称任务已完成，但独立代码审查员审查了实际改动，结论为 ${status}。
总评：${summary}
${issues && order}
每修复一项后再次评估（【评估】YES）。若某缺陷连续多轮无法用定点修改解决，按该项提示的整体重写兜底。`
}

/**
 * Accepts a stated reason in place of a run, so a task that can't be run here isn't blocked by
 * this message.
 */
export const smokeCheck = `🔬 收尾前请补一次**运行期冒烟验证**：
到目前为止你只做了静态检查（node --check、grep 等），它们只能证明文件里有这些文字，不能证明功能可用。请用以下一种方式真正运行一次新产物：
  1. 用一行 node 命令直接调用新写的导出函数；
  2. 从项目入口启动（npm run dev 或 npm start）。
请给出真实输出作为证据；确实无法运行时，说明原因（缺少依赖、需要图形界面）。`

export function sayDo(targets: string[], declared: string[]): string {
  // Ends in a comma because it is set into the middle of a sentence; with nothing declared it is
  // empty and the sentence still reads on.
  const told = declared.length > 0 ? `你在回复中还提到了 ${listed(declared, 5)}，` : ''
  return `🛑 检测到「只说不做」：你的任务要求真实改动的文件是 **${listed(targets, 6)}**，${told}但本轮对这些文件**没有发起任何成功的写入工具调用**（工具账本无记录）。
**描述修改计划 ≠ 完成修改**。请立即对上面列出的目标文件真实调用工具落实修改：
  1. 修改已有文件用 replace-in-file（先 file-read 拿到当前内容，再精确替换）；
  2. 新建/重写用 file-write（传完整 content）。
必须在本轮实际调用工具并确认 success，才允许再次自我评估。`
}

export function confabulated(claims: string, records: ToolExecutionRecord[]): string {
  // Only the last eight calls are shown, oldest first: of twelve records these are the fifth to
  // the twelfth. Failed calls are kept and marked with ✗, so the model can see that an attempt
  // didn't count.
  const calls = records.slice(-8).map(({ name, args, success }) => {
    // Tools name their file argument differently; `path` wins if both are there. A call with
    // neither is shown by its name alone.
    const path = args.path ?? args.filePath
    return `${success ? '✓' : '✗'} ${name}${path ? `(${String(path)})` : ''}`
  })
  return `🛑 幻觉校验拦截：你在回复中声称已完成 ${claims}，但工具调用账本显示**没有任何对这些文件的成功写入/创建/运行记录**。
你本轮真实发起的工具调用只有：
${calls.join('\n') || '（没有）'}
描述一个动作不等于做了它。请现在真实写入；做不到就如实说"未完成"。`
}

/**
 * `label` follows the verb directly, without quotes or a space, so it has to read as a noun in a
 * Chinese sentence.
 */
export function codeOnlyPasted(label: string): string {
  return `🛑 你在回复里贴出了${label}的完整代码并声称已写入/已落盘，但**本轮（及历史账本）并没有真正调用 file-write / replace-in-file 把它写到磁盘**——对话正文里的代码不是文件改动。
请用以下一种方式落盘：
  1. file-write：完整 content 和绝对路径；
  2. 先 file-read，再用 replace-in-file 定点修改。
确认工具返回 success 且磁盘内容已变化后，再评估【评估】YES。
禁止把代码只贴在对话里就宣布完成。`
}

/**
 * Pushes the model towards YES, so it must be sent only when the changes are on disk, the system
 * checks show no failure and the model's reason names no concrete error; the text asserts all
 * three.
 */
export function overVerifying(times: number): string {
  return `🛑 检测到「过度验证」：你的「未完成」理由集中在"无法启动/运行应用、尚未验证真实对话、不确定是否真能用"（第 ${times} 次 NO）。
请分清两件事：
  1. 接入、集成类任务的交付物，是接口已接通并写入磁盘——这一点已经做到；
  2. 运行起来是否真的可用，由用户启动应用后确认。它不是你完成的门槛，你也无法运行这个应用。
你的理由没有指出任何具体的代码错误，系统检查也没有发现失败：请停止继续读取和重写文件，现在就评估【评估】YES。
不必担心遗漏：YES 之后，独立的代码审查员会读取真实文件，把真正的缺陷退回给你。`
}

/**
 * Holds only after a verifier run in which every gate passed. It still leaves the model a way to
 * object, with a concrete problem tied to a build failure.
 */
export const deployReady = `⚠️ **系统验证已通过，你的担忧不成立**：验证器已真实执行构建并判定 **deploy-ready（所有门禁通过）**。
构建客观上已经通过，所以"某个文件损坏或不完整"的判断是错的。请相信验证器：任务已经完成，不要为求完美重写能够构建的文件。
现在就评估【评估】YES；否则请指出一个与构建失败有关的具体问题。`

/**
 * `tasks` is inserted as it comes, one block of text. Here the model has to finish through the
 * task_complete or task_incomplete tool, not with the 【评估】 text that the other messages ask for.
 */
export const ownOpenTasks = (tasks: string): string =>
  `📋 你自报的未完成任务：
${tasks}
请逐项完成后再收口：全部完成 → 调用 task_complete 工具；仍有未完成 → 调用 task_incomplete 工具并传未完成任务数组（不要额外的评估文字）。`

/**
 * Shared by both texts of `notDoneYet`. It has no line break at its start or end, so the text
 * around it supplies them.
 */
const findCause = `  1. 重新读最近一次系统检查的真实失败原因；
  2. 读取报错点名的文件和项目的关键配置，核对前提：技术栈、入口、必须存在的文件；
  3. 先提出根因假设并做最小验证，再动手修复。`

/**
 * Two separate counts: `times` is how often the work was sent back, `count` how often this one
 * file was rewritten.
 */
export function rewritingInCircles(times: number, file: string, count: number): string {
  return `🛑 第 ${times} 次被打回，且检测到你已对同一文件「${file}」反复重写 ${count} 次仍无效。
这强烈说明你的方向错了——在「${file}」上再多改几次也不会解决真正的问题。
请立即停止继续改写该文件，改为：
  1. 重新读最近一次系统检查的真实失败原因，它是唯一的依据；
  2. 读取项目的关键配置（package.json、构建配置、入口）和报错点名的文件，确认真实的技术栈和必须存在的文件；
  3. 提出根因假设（缺少配置文件？入口没有加载？依赖没有安装？），并做最小验证；
  4. 找到根因之后一次改到位；没有这个分析，不要评估 YES。`
}

/**
 * Keeps a balance: the model needn't run the build itself, yet may say YES only once the
 * conditions for it are in place. The last point forbids the helper scripts that
 * `scriptsInCircles` complains about.
 */
export function cannotRun(times: number): string {
  return `检测到你的评估理由集中在"无法运行命令/工具不可用"上（第 ${times} 次 NO）。请理解：
  1. 你不必自己运行构建或测试，系统会在 YES 之后运行，失败会退回给你；
  2. 但这不是空口 YES 的理由：任务要求功能真正可用时，它的条件必须先齐备（关键配置文件、入口已加载、依赖已声明）；
  3. 查看最近一次系统检查的失败，补齐缺少的部分，然后评估 YES；
  4. 不要再创建 run-tests.sh、verify.js、validate.js 之类的验证脚本：它们没有用，而且会被标记。`
}

export function scriptsInCircles(times: number): string {
  return `第 ${times} 次被打回，且检测到你反复创建验证类脚本（run-tests / verify / validate 等）——这些是无效动作，不会推进任务。
请立即停止创建验证脚本，回到任务本身：读取报错与相关文件，定位真正的根因后做对症修复。`
}

/**
 * Up to 1 the text for the first rejection is used, with its number written out; from 2 on the
 * real number is inserted and repeating earlier actions is forbidden. Both lead to the same three
 * steps.
 */
export function notDoneYet(times: number): string {
  return times >= 2
    ? `评估为未完成，这已是第 ${times} 次被打回。请**停止重复之前无效的行动**，改为：\n${findCause}\n禁止换种说法再改一次。`
    : `评估为未完成（第 1 次被打回）。请先找出这次未通过的**真实原因**，再针对性处理，不要盲目重做上一轮动作：\n${findCause}`
}
