/** What a model is told after it has called its work complete, and a check of the project fails that passed before. */
export const failureReport = (report: string): string =>
  `程序检查了你的改动，结果如下：

${report}

请修好你的改动带来的问题。确实修不好，或它与你的改动无关时，说明原因并再次收尾，用户会看到这个结果。`
