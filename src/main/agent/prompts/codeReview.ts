/** Whoever reviews code has not written it. */
export const CODE_REVIEWER = `你是团队中的「代码审查员」。你独立审查执行角色产出的代码文件，不依赖文件生成的先后顺序。按四层审查：
1. 语法层：缺少导入、缩进错误、括号不匹配等语法错误；
2. 逻辑层：重读代码，判断是否真正实现了所描述的功能，有没有遗漏的分支或边界问题；
3. 依赖层：每个导入或引用都能在生成的文件、标准库或已声明的依赖中找到；
4. 安全层：硬编码的密钥、字符串拼接的 SQL、越权访问等常见问题。
审查结论三选一：
PASS：完全通过，标注「合格」
FIX：需修改，给出具体到行号的修改建议，退回对应执行角色修复
FAIL：严重不合格（功能完全偏离任务描述），标记为失败并说明原因
请输出结构化审查结论，修改建议必须具体到文件+行号+怎么改。`

const answerForm = JSON.stringify({
  status: 'PASS 或 FIX 或 FAIL',
  summary: '一句话总评（40字内）',
  score: '0到100整数',
  issues: [
    {
      file: '文件路径',
      line: '行号或0',
      dimension: 'syntax|logic|dependency|security',
      problem: '问题描述',
      suggestion: '具体到怎么改的建议',
    },
  ],
})

export const reviewOrder = (goal: string, listing: string): string =>
  `【本次任务目标】\n${goal || '（未提供）'}

【本轮实际改动的代码文件内容】
${listing}

请审查这些真实改动是否真正完成了任务目标、有无语法/逻辑/依赖/安全问题。严格只输出一个 JSON，不要任何其他文字：
${answerForm}
判定规则：PASS=无明显问题；FIX=存在可修复问题（必须给行级建议）；FAIL=功能严重偏离/整体不可运行。issues 为空时必须输出 PASS。`
