import { TASK_TYPE_LABEL, type TaskClassification, type TaskType } from '../classify/classifyTask'

const TASK_TYPE_GUIDES: Record<TaskType, [string, string]> = {
  'feature-implement': [
    '1. 从零实现新功能：先确认与既有代码风格/结构一致（入口、导出、配置、数据流），再落实现。',
    '2. 关注边界与异常处理，验收时给出功能是否可用的验证方式（命令或手动步骤）。',
  ],
  'feature-enhance': [
    '1. 扩展现有功能：先定位现有实现与调用点，在原有基础上增量修改，避免破坏既有行为。',
    '2. 明确新增/改动点与兼容性，验收时验证新旧场景都能正常工作。',
  ],
  'bug-fix': [
    '1. 错误修复：先复现 → 定位根因 → 最小改动修复，避免顺带重构无关代码。',
    '2. 修复后回归验证原场景及关联场景（调用方/依赖方），验收时说明根因与验证结果。',
  ],
  refactor: [
    '1. 代码重构：先确认外部行为（必要时先建测试基线），保持接口与行为不变。',
    '2. 分步小提交降低风险，验收时说明哪些行为被验证保持了一致。',
  ],
  'code-understand': [
    '1. 代码理解：按入口/调用链梳理目标代码，输出结论（作用、调用关系、关键逻辑、潜在风险）即可，不要改动代码。',
    '2. 验收标准是"讲解清楚"，不需要产物文件。',
  ],
  'test-write': [
    '1. 测试编写：覆盖正常/边界/异常路径，尽量贴近真实调用，并说明测试如何运行。',
    '2. 若项目已有测试框架，沿用其风格与命令（如 npm test / vitest / jest / pytest）。',
  ],
  'perf-optimize': [
    '1. 性能优化：先量化基线（耗时/内存/吞吐），定位瓶颈后再优化，避免无依据的猜测式改动。',
    '2. 优化后给出前后对比数据，验收时用对比结果说话。',
  ],
  'config-deploy': [
    '1. 配置部署：直接给出可执行的命令/配置与验证方式（如启动、构建、部署命令），执行后确认结果。',
    '2. 涉及环境变量/依赖变更时，说明影响范围与回滚方式。',
  ],
  'non-code': [
    '1. 非代码任务：按文档/工具/问答类处理，产出交付物（如文档、数据）即可，不套代码研发流程。',
    '2. 明确交付物形态与验收方式。',
  ],
}

function buildTypeGuideNote(classification?: Pick<TaskClassification, 'type'>): string {
  if (!classification) return ''
  const { type } = classification
  return `\n## 任务类型要点（${TASK_TYPE_LABEL[type]}）\n${TASK_TYPE_GUIDES[type].join('\n')}`
}

interface TeamWork {
  goal: string
  workspacePath: string
  /** What the roles before this one have said at their end. */
  conclusions: string
  /** The result of the conversation's team before this one. */
  priorTaskContext: string
  classification?: Pick<TaskClassification, 'type'>
}

/** What a role of a team is told to do. */
export function buildRoleGoal(
  { name, emoji }: { name: string; emoji: string },
  { goal, workspacePath, conclusions, priorTaskContext, classification }: TeamWork,
): string {
  const folder = workspacePath || '当前目录'
  return [
    `任务目标：${goal}\n\n你是「${name}」${emoji}，请专注于你职责范围内的工作并完成它。相关产物已经/应当落在工作区（${folder}），请直接读写文件推进任务。`,
    conclusions.trim() &&
      `\n\n# 其他角色已产出的结论（请在其基础上补充，不要重复已完成的部分）\n${conclusions.trim()}\n`,
    `\n\n# 工作区接续提示\n本工作区（${folder}）可能已存在上一任务生成的文件/目录。动手前请先用 file-list 盘点已有产物，优先在既有文件基础上增量修改与扩展；确需新建时请明确命名，避免覆盖或重复已有内容。`,
    priorTaskContext.trim() &&
      `\n\n# 上一团队任务产出摘要（请基于它继续推进，不要推翻或重复已有成果）\n${priorTaskContext.trim()}\n`,
    buildTypeGuideNote(classification),
  ].join('')
}
