import type { ComplexityLevel } from './pipelines'

const strongWord =
  /论文|白皮书|合同|协议|标书|技术方案|可行性研究|研究报告|学术|深度分析|战略规划|商业计划|招股书|thesis|paper|whitepaper|contract|proposal|dissertation|深度|全面|详细|完整|专业/
const mediumWord = /报告|方案|手册|指南|总结|计划书|规划|report|guide|manual|handbook|summary|文章|博客|教程/

/** The level of a goal by its words and length, for when the model names none. */
export function estimateComplexityLevel(goal: string): ComplexityLevel {
  const { length } = goal
  if (strongWord.test(goal)) return length < 100 ? 3 : length < 300 ? 4 : 5
  if (mediumWord.test(goal)) return length < 50 ? 2 : length < 150 ? 3 : 4
  if (length < 50) return length < 20 ? 1 : 2
  return length < 150 ? 3 : length < 500 ? 4 : 5
}
