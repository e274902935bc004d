/** What "@" can refer to, in the order of its menu. */
export const CONTEXT_REFERENCE_TYPES = [
  { type: 'file', label: '文件', syntax: '@file', icon: 'FileText', description: '引用单个文件内容' },
  { type: 'folder', label: '文件夹', syntax: '@folder/', icon: 'Folder', description: '引用文件夹结构' },
  { type: 'code', label: '代码片段', syntax: '@file:10-20', icon: 'FileEdit', description: '引用行范围' },
  { type: 'git', label: 'Git 变更', syntax: '@git', icon: 'GitBranch', description: '未提交变更' },
  { type: 'terminal', label: '终端输出', syntax: '@terminal', icon: 'Monitor', description: '终端输出' },
  { type: 'rules', label: '编码规范', syntax: '@rules', icon: 'Ruler', description: '项目规范' },
] as const

/**
 * The union of the `type` values above, such as 'file' or 'git'. It depends on `as const`: without
 * it each `type` would be a plain string. A new entry in the list extends the union by itself.
 */
export type ReferenceType = (typeof CONTEXT_REFERENCE_TYPES)[number]['type']
