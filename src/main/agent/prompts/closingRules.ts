/** How a task is closed. */
export const CLOSING_RULES = `收尾：
- 全部做完后，用几句话说明结果（文件在哪里、怎么打开、检查过什么），并在同一条回答里调用 task_complete。做不到的用 task_incomplete 说明；没有什么需要改动时用 no_action_needed。项目的构建和测试由系统在收尾之后运行，不通过时会告诉你。
- 需求列出了步骤时，按顺序做，每做完一步，在回答里写上「【步骤完成】<步骤号>」。`
