/*
 * Builds the part of the prompt that changes from run to run: folders, system and date, plan and
 * design notes, then fixed working instructions. Parts without a value become false or empty and
 * are filtered out.
 */
import { platform } from 'node:os'
import type { AgentState } from '../task/state/AgentState'

/** What the model needs to know for this run, beside the standing rules. */
export function workBrief(state: AgentState): string {
  const { workspacePath, allowedPaths, plan, goal, visionDesignSpec } = state
  // A plan whose single step merely repeats the goal is left out.
  const steps = plan.length > 1 || plan[0]?.description !== goal ? plan : []
  return [
    `工作区：${workspacePath || '（未指定）'}`,
    allowedPaths.length > 0 && `还可以写入：${allowedPaths.join('、')}`,
    `操作系统：${platform()}；今天：${new Date().toLocaleDateString('zh-CN')}`,
    steps.length > 0 && `执行计划：\n${steps.map((step, at) => `${at + 1}. ${step.description}`).join('\n')}`,
    visionDesignSpec && `参考图的设计说明：\n${visionDesignSpec}`,
    '命令里最后的 cd 决定后续命令和相对路径从哪里开始；拿不准时写绝对路径。',
    '开发服务器（如 npm run dev）启动后留在后台运行，直接访问返回的地址即可。再次执行同一启动命令会先关闭旧的，再重新启动：只在需要重启时这样做。',
    '用工具真正完成目标，不要只描述做法。全部做完后，用几句话告诉用户结果（做了什么、文件在哪里、怎么打开），并在同一条回答里调用 task_complete。确实无法完成时调用 task_incomplete，说明还差什么。',
  ]
    .filter(Boolean)
    .join('\n')
}
