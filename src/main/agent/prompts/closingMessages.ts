// Messages that the program sends to a model that has ended its turn, as a user message or as a tool result.

export const continueAnswer = '你的回答因长度限制被截断。请从中断处继续；内容很长时，分几次写入文件。'

export const continueInterrupted =
  '连接中途断开，你的回答只收到上面这些，其中没有工具调用。请从中断处继续，不用重复已经写出的文字。'

export const callIsIncomplete =
  '你的回答以一个不完整的工具调用结尾，无法读取，因此没有执行。请重新调用这个工具；内容很长时，分几次写入文件。'

export const callsWereText =
  '你把工具调用写成了文字，所以没有执行，用户也看不到那些文字。需要的话，请像之前那样正式调用工具。'

export const answerIsEmpty = '你的回答是空的。请继续；做完之后用几句话告诉用户结果，并调用收尾工具。'

export const callNotRun = '（未执行：一条回答里只有第一个收尾工具有效。）'

export const callsFailed = '还没有收尾：同一条回答里有操作没有成功，它们的结果在上面。'

/** Asks how the turn ends. The previous answer remains the one that the user sees. */
export const askHowTurnEnds = `（这是程序自动发出的，不是用户说的；用户还没有回复你。）你刚才的回答会原样交给用户，不用重复。这一轮到此结束了吗？只调用一个工具来说明：
- 要做的都做完了：task_complete
- 回答就是用户要的，没有什么要改：no_action_needed
- 有没做完的，或你在等用户回答：task_incomplete，要用户提供或决定的写进 need。等用户回答是对的，不用替用户决定。
还有自己能做的，就接着做。`

export const resultsUnseen =
  '还没有收尾：同一条回答里还有读取的结果，在上面。看过之后再回答用户，并重新收尾。'

export function problemsFound(problems: string[]): string {
  return `程序核对了操作记录和文件：
${problems.map((problem) => `- ${problem}`).join('\n')}
需要的话，现在补上或改好。有理由这样，或做不到时，直接再次收尾，程序会把仍然不对的地方告诉用户。`
}
