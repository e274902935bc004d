/**
 * Builds the order to review changed code; the answer form is an object whose values describe what
 * belongs there, serialized once so that its quotes and brackets are right.
 */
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
