import type { PlanStep, ToolExecutionRecord } from '../../../shared/agent/work'
import { BRIEF_EVAL_EXAMPLE } from '../answers/evalSignal'

// What a model is told that wants to end its work too early. Each text goes out as the user's message.

export const goOnWriting = '你的回答因长度限制被截断。请从中断处继续；内容很长时，分几次写入文件。'

export const callBrokeOff =
  '你的回答以一个不完整的工具调用结尾，无法读取，因此没有执行。请重新调用这个工具；内容很长时，分几次写入文件。'

export const answerIsEmpty =
  '你的回答是空的。请继续完成任务；全部完成后，用几句话说明结果，并调用 task_complete。'

export const hasNotBegun =
  '你当前没有调用工具，但任务尚未开始执行。请使用可用工具来执行任务。如果这是纯问答任务（如解释概念、回答问题），直接回复即可。'

export const adviceIsNoDeed =
  '⚠️ 用户要的是做好的结果，而你只给了建议，什么都没有改变。请现在就调用工具，自己完成你建议的操作。确实不需要改动，或只能由用户来做时，直接说明原因。'

export const adviceOrder = `⚠️ 系统复核：本任务是动作类任务（需要真实改动文件 / 运行命令），但你的工具执行记录里没有任何一次成功的「写 / 执行」操作。请停止只给文字诊断，立即调用工具真正完成修改。
确实不需要改动，或缺少只有用户才能提供的信息时，用一两句话直接告诉用户。`

export const roundHasFailures = '本轮还有操作没有成功，请先处理它们，再收尾。'

export const callNotRun = '（未执行：请先处理系统刚刚指出的问题，再决定是否重新调用。）'

export function changesMissed(missed: string[]): string {
  return `这些操作没有成功，因此并没有发生：
${missed.map((call) => `- ${call}`).join('\n')}
请现在真正完成它们；内容很长时，分几次写入。确实不再需要时调用 no_action_needed，做不到时调用 task_incomplete。不要把没有发生的事说成已经完成。`
}

export function onlyExplored(names: string[]): string {
  return `你目前只执行了读取/探查类操作（${names.join(', ')}），尚未修改任何代码。
请立即进入实施阶段：
  1. 现在就对目标文件调用 file-write 或 replace-in-file，不要重读已经读过的文件；
  2. 还缺信息时，用一次精确的 content-search，不要反复读取；
  3. 一个文件接一个文件地改，全部实现之后再自我评估。`
}

export const claimsWithoutCalls = `🛑 你在回复中声称任务已完成 / 正在修复（如"已修复""现在开始修改文件""任务完成"），但**本轮没有任何工具调用**。纯文字宣布完成无效——请立即真实调用工具落实：
  1. 修改已有文件用 replace-in-file（先 file-read 拿到当前内容）；
  2. 新建或重写用 file-write（完整 content，绝对路径）。
确认工具返回 success 且磁盘内容已真实变化后，再评估【评估】YES。禁止只用文字宣布完成。`

/** `closing` names what the model must not close with again. */
export function claimsUnbacked(claims: string, closing: string): string {
  const intro =
    closing === 'task_complete' ? '你的 task_complete 被客观校验拦截' : '你的完成声明被客观校验拦截'
  return `🛑 ${intro}：你在收尾表述里声称已完成/写入/运行了 ${claims}，但工具调用账本显示**没有对应的成功写入或运行记录**。
请停止用文字虚构动作冒充完成：若确实要改，现在真实调用 replace-in-file/file-write 并确认 success；若做不到，就如实调用 task_incomplete 并列出剩余工作。禁止再用${closing === 'task_complete' ? ' task_complete ' : '「已完成」'}提前收口。`
}

export function editFailed(path: string, reason: string): string {
  return `🛑 你上一处文件修改执行**失败**，却未重试就宣布任务完成：
  · 失败的文件：${path}
  · 失败原因：${reason || '(工具未返回具体错误)'}
只是查看这个文件，或在文字里说它已经修好，都不会让改动落盘。
请先读取该文件的当前内容，然后立即重新调用 replace-in-file（或合适的写入工具）。只有工具返回 success 且磁盘内容真实变化之后，才可以评估【评估】YES。`
}

const listedCalls = 30

/** Asks for a signal by a tool, after an answer that leaves open whether the work is done. */
export function evaluateYourself(records: ToolExecutionRecord[]): string {
  const earlier = Math.max(0, records.length - listedCalls)
  const calls = records
    .slice(earlier)
    .map(
      ({ name, args, success }, at) =>
        `  ${earlier + at + 1}. ${name}(${JSON.stringify(args).slice(0, 200)})${success ? ' ✅ 成功' : ' ❌ 失败'}`,
    )
  return `等等，你说任务完成了？让我确认一下——请你基于**原始任务目标**诚实地自我评估一下。

你已经执行了这些操作：
${calls.join('\n')}

请用工具调用给出极简的结论，不要写在正文里：
- 全部完成 → 调用 task_complete；
- 没有完成 → 继续做；做不下去时调用 task_incomplete，列出未完成的任务，形如 ${BRIEF_EVAL_EXAMPLE}。

你不必自己运行构建或测试命令：task_complete 之后，系统会真实检查产物、落盘、构建和测试，失败会退回给你。
只有同时满足以下几点才可以调用 task_complete：每个目标都真正达到；需要启动的项目，启动命令已经成功（进程在后台运行、没有明显报错），并且开发服务器打印的那个地址有响应（项目配置为 5174 就检查 5174，检查 5173 之类的其他端口可能碰到无关的服务，算作没有完成）；要写的内容真正写到了磁盘（用 file-read 确认，不要假定；多次写入失败之后仍称成功是严重错误）；结果经过检查，而不是推测。
只看过目录或文件、没有运行就猜测结果、或只做了一半时，就是没有完成。`
}

export function noActionRefused(pending: PlanStep[]): string {
  return `🛑 你调用了 no_action_needed（「本轮无需执行任何操作」），但本任务是**动作类任务**，且执行计划里还有 ${pending.length} 个步骤没有完成：
${pending.map(({ description }) => `  · ${description.slice(0, 80)}`).join('\n')}
「无需执行任何操作」在这里不成立，也不能用来宣布完成：这样收尾不会更新计划，任务会以未完成结束。请二选一：
① 这些步骤客观上已经做完 → 调用 task_complete，系统会核对并同步计划；
② 还有工作 → 继续做，并在回复末尾列出未完成的任务。
如果你无法继续（缺少信息、环境限制、需要用户决定），请在回复里说明卡在哪里，不要调用 no_action_needed。`
}

export function nextStep(step: PlanStep, number: number): string {
  const check = step.verification ? `（验收：${step.verification}）` : ''
  return `✅ 步骤已完成，进入下一步。
下一步（步骤 ${number}）：${step.description.slice(0, 80)}${check}
请执行该步骤的具体行动。收口用极简格式：全部完成 → 调用 task_complete 工具；仍有未完成 → 调用 task_incomplete 工具并传未完成任务数组。若剩余步骤已在前面的操作中完成，直接调用 task_complete 结束。`
}

export const allStepsDone =
  '✅ 所有计划步骤均已标记完成。请做最终确认：运行必要的验证（如构建/测试），确认无误后调用 task_complete 工具结束任务。'
