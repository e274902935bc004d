/**
 * Sorts a goal into a task type, a complexity and a path by regular expressions alone.
 * classifyTask returns at once for a goal with non-code words; otherwise the first matching row
 * gives the type, and feature-implement is the fallback. The type and the length of the goal then
 * set the complexity, from which the path and part of needsMultiRole follow. The order of the rows
 * is therefore part of the result: 解释这个报错 is code-understand, although 报错 stands in the bug-fix
 * row.
 */
export type TaskType =
  | 'feature-implement'
  | 'feature-enhance'
  | 'bug-fix'
  | 'refactor'
  | 'code-understand'
  | 'test-write'
  | 'perf-optimize'
  | 'config-deploy'
  | 'non-code'

export interface TaskClassification {
  type: TaskType
  complexity: 1 | 2 | 3
  path: 'fast' | 'lite' | 'full'
  needsMultiRole: boolean
  reason: string
}

export const TASK_TYPE_LABEL: Record<TaskType, string> = {
  'feature-implement': '功能实现',
  'feature-enhance': '功能增强',
  'bug-fix': '错误修复',
  refactor: '代码重构',
  'code-understand': '代码理解',
  'test-write': '测试编写',
  'perf-optimize': '性能优化',
  'config-deploy': '配置部署',
  'non-code': '非代码任务',
}

const nonCode = /文档|报告|PPT|幻灯片|表格|Excel|Word|写一份|画图|图片|搜索|查询|天气|总结.*内容/is

/** The first type whose words a goal holds. */
const wordsOfType: [TaskType, RegExp][] = [
  [
    'config-deploy',
    /运行|启动|跑起来|跑一下|执行|构建|编译|打包|安装依赖|部署|重启|停止|关闭|启动服务|起服务|npm\s+(?:run|start|dev|install|build)|(?:yarn|pnpm|npx)\s/is,
  ],
  [
    'code-understand',
    /解释|讲解|说明|理解|分析.*(?:代码|源码|项目|实现)|这个.*(?:文件|函数|类|模块|代码).*(?:是|干什么|做什么|作用|含义)|代码.*(?:作用|含义|逻辑)|梳理|阅读.*代码|浏览.*代码|看看.*(?:代码|实现|逻辑)|代码.*什么意思/is,
  ],
  [
    'bug-fix',
    /修复|修一下|修好|修bug|解决.*(?:错误|报错|异常|问题)|报错|崩溃|挂了|不工作|无法运行|不能运行|跑不起来|运行不了|error|exception|failed|bug/is,
  ],
  [
    'test-write',
    /单测|单元测试|集成测试|端到端测试|测试用例|补.*测试|写.*测试|coverage|覆盖率|jest|vitest|pytest/is,
  ],
  [
    'refactor',
    /重构|整理.*(?:代码|结构)|优化.*(?:结构|代码)|代码.*(?:拆分|合并|清理|瘦身)|消除.*(?:重复|冗余|坏味道)/is,
  ],
  [
    'perf-optimize',
    /性能|优化.*(?:速度|慢|卡|延迟|性能)|太慢|卡顿|吞吐|耗时|内存泄漏|内存占用|并行化|缓存/is,
  ],
  [
    'feature-enhance',
    /增强|改进|增加.*(?:能力|功能|支持)|扩展|新增.*(?:能力|功能)|优化.*(?:功能|体验)|升级|支持.*新|补上.*功能/is,
  ],
]

/**
 * Read for the types without a length rule of their own. 重构登录页 has five characters but reaches
 * level 3 through 重构, while 整理一下代码, a refactor too, stays at 2.
 */
const large = /多文件|多个文件|整个|全局|所有|全项目|架构|模块化|大规模|复杂|深度|跨模块|系统级|重构|性能/

const pathOfComplexity = { 1: 'fast', 2: 'lite', 3: 'full' } as const

/** The type of a task by the words of its goal, without asking a model. */
export function classifyTask(goal: string): TaskClassification {
  const text = goal.trim()
  if (nonCode.test(text))
    return {
      type: 'non-code',
      complexity: 2,
      path: 'lite',
      needsMultiRole: false,
      reason: '命中非代码信号词（文档/工具/问答类）',
    }
  // The patterns carry no g flag, so test keeps no position between calls and the table can be
  // shared.
  const type = wordsOfType.find(([, words]) => words.test(text))?.[0] ?? 'feature-implement'
  const complexity = complexityOf(type, text)
  const path = pathOfComplexity[complexity]
  return {
    type,
    complexity,
    path,
    needsMultiRole: complexity === 3 || type === 'refactor' || type === 'perf-optimize',
    reason: `识别为${TASK_TYPE_LABEL[type]}，复杂度 ${complexity} 级，走 ${path} 路径`,
  }
}

function complexityOf(type: TaskType, text: string): 1 | 2 | 3 {
  // 启动项目 has 4 characters and gets level 1; beyond 12 it would get 2, never 3.
  if (type === 'config-deploy' || type === 'code-understand') return text.length <= 12 ? 1 : 2
  const isSmall = text.length <= 30
  if (type === 'test-write' || type === 'bug-fix') return isSmall ? 2 : 3
  return isSmall && !large.test(text) ? 2 : 3
}
