/** The first row with a word that goal or workspace hold, in whatever longer word it stands. */
const experts: [words: string[], domain: string, role: string][] = [
  [['vue', '.vue'], 'Vue 生态', '前端开发专家'],
  [['react', 'jsx', 'tsx', 'next'], 'React 生态', '前端开发专家'],
  [['angular'], 'Angular 生态', '前端开发专家'],
  [['node', 'express', 'nest', 'koa'], 'Node.js 后端', '服务端开发专家'],
  [['python', 'django', 'flask', 'fastapi', 'pytorch'], 'Python', 'Python 开发专家'],
  [['java', 'spring'], 'Java', 'Java 开发专家'],
  [['go', 'golang'], 'Go', 'Go 开发专家'],
  [['rust', 'cargo'], 'Rust', 'Rust 开发专家'],
  [['docker', 'k8s', 'kubernetes', '部署', 'devops'], '云原生/运维', 'DevOps 工程专家'],
  [['数据库', 'sql', 'mysql', 'postgres', 'mongodb'], '数据库', '数据库工程专家'],
  [['机器学习', '深度学习', '模型', '训练', 'llm', 'agent'], 'AI/机器学习', 'AI 工程专家'],
]

/** The sentence that tells the model who it is. */
export function buildExpertRole(goal: string, workspacePath: string): string {
  const text = `${goal} ${workspacePath}`.toLowerCase()
  const expert = experts.find(([words]) => words.some((word) => text.includes(word)))
  return expert
    ? `你是一个精通${expert[1]}的${expert[2]}。`
    : '你是一个精通软件工程与多技术栈的资深开发专家。'
}
