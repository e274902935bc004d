import type { TaskFileChange } from '../../../../stores/tasks/agentTask'

/** What has become of a file. */
export function changeKind({ isDeletedFile, isNewFile }: TaskFileChange): string {
  if (isDeletedFile) return '删除'
  return isNewFile ? '新增' : '修改'
}
