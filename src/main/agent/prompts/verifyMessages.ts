/** Ends the reading and rewriting of a model that finds no end although no check finds a fault. */
export function convergenceOrder(evaluations: number): string {
  return `【收敛指令】你已连续 ${evaluations} 次自我评估「未完成」，但系统校验并未发现任何具体代码报错（接口已接通并落盘、preload/main/service 链路完整）。
接入类任务的交付物是：接口接通并已写入磁盘。应用运行起来是否真的可用，由用户启动后确认，不是完成的门槛。
请停止反复读取和重写文件，立即调用 task_complete 工具，用最简形式收口。task_complete 之后会有独立的代码审查读取真实文件，真正的缺陷会退回给你。`
}

export function failureReport(report: string): string {
  return `【系统校验结果】项目自己的检查有问题（由程序运行，用户还没有回复）。\n\n${report}`
}

/** For a requirement that the model has left open. */
export const unfinishedOrder =
  '这个需求还没有做完。请换一种办法接着完成它；确实做不到时，说明还缺少什么，并调用 task_incomplete。'
