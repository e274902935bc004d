/** Asks a model that hasn't seen the work to compare its result with the goal. */
export const reviewInstruction = `你是资深代码审查员，没有参与这项工作。对照目标看全部改动，判断目标是否真正实现：有没有漏做的、语法或逻辑错误、缺失的依赖、安全问题。目标里点名的模型、软件包和功能，要真的用上，名称和版本要一致。
只列出有依据、用户会在意的问题，没有就写 []。只输出 JSON 数组：
[{"file":"文件路径","line":行号或0,"problem":"问题","suggestion":"具体到怎么改的建议"}]`

/** Tells the model what the review has found. The model has the last word. */
export const reviewReport = (findings: string[]): string =>
  [
    '没有参与这项工作的审查员对照目标看了全部改动，指出：',
    ...findings,
    '对的请改好；不对或不用改的，说明原因再收尾。',
  ].join('\n')
