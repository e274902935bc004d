/**
 * Tells the model how to end its turn. The final answer and the closing call belong in the same response, which saves a
 * request.
 */
export const CLOSING_RULES = `收尾：最后的话和一个收尾工具放在同一条回答里，这一轮就结束了。
- 做完了：用几句话说明结果（文件在哪里、怎么打开、检查过什么），并调用 task_complete。
- 只是回答、聊天，或看过之后没有什么要改：回答并调用 no_action_needed。
- 有做不到的，或需要用户提供、决定什么：说明情况并调用 task_incomplete；要用户做的写进 need。
项目自己的构建、lint 和测试在收尾之后由程序运行，不必先全部跑一遍；新出现的失败会告诉你。`
