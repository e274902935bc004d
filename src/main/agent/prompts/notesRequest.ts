/** Asks the model for notes before its earlier messages are dropped. */
export const notesRequest = (
  maxLength: number,
): string => `（这是程序自动发出的，不是用户说的。）上面的对话太长，马上会被整理：用户说过的话、你最后的答复和改动过的文件名会留下，工具的结果不会。
现在给自己写一份笔记，让你之后能接着做，就像什么都没有丢。不超过 ${maxLength} 字，不调用工具：
- 已经查到的：后面还用得上的数字、名称、路径、网址和结论，逐项照原样写；以前笔记里仍然有用的也写上
- 已经决定的和原因，试过但行不通的
- 做到哪里了，接下来要做什么`
