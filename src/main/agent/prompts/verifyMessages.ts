/** Ends the reading and rewriting of a model that finds no end although no check finds a fault. */
export function convergenceOrder(evaluations: number): string {
  return `【收敛指令】你已连续 ${evaluations} 次自我评估「未完成」，但系统校验并未发现任何具体代码报错（接口已接通并落盘、preload/main/service 链路完整）。
接入类任务的交付物是：接口接通并已写入磁盘。应用运行起来是否真的可用，由用户启动后确认，不是完成的门槛。
请停止反复读取和重写文件，立即调用 task_complete 工具，用最简形式收口。task_complete 之后会有独立的代码审查读取真实文件，真正的缺陷会退回给你。`
}

export function failureReport(report: string): string {
  return `【系统校验结果】本次验证未通过，以下是真实的失败原因，请务必读懂后再决定下一步：

${report}

【报错解读指南】
1. 先看报错里的第一句核心提示（例如 "Install @vitejs/plugin-vue"、"Cannot find module xxx"、"xxx is not defined"），它指向根因。
2. 堆栈里的文件路径和行号只是症状出现的位置，不一定是原因（例如 .vue 文件报语法错误，往往是缺少 vue 插件）。
3. 报错的位置不等于报错的原因：找到根因（缺少依赖、配置或入口）并修复它，不要去改堆栈恰好指出的那个字符。`
}

/** For a requirement that the model has left open. */
export const unfinishedOrder =
  '这个需求还没有做完。请换一种办法接着完成它；确实做不到时，说明还缺少什么，并调用 task_incomplete。'
