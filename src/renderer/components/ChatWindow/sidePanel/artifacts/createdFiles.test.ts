/*
 * Checks createdFiles and newestVersion on plain objects, without a store or a rendered component.
 * The small builders fill in only the fields that the code under test reads, and casts cover the
 * rest. No currentPath is passed, so paths are compared as written.
 */
import { expect, test } from 'vitest'
import type { AgentTask, TaskFileChange } from '../../../../stores/tasks/agentTask'
import { createdFiles, newestVersion } from './createdFiles'

const change = (filePath: string, rest: Partial<TaskFileChange> = {}) =>
  ({ filePath, isNewFile: true, resolved: false, ...rest }) as TaskFileChange
const task = (...fileChanges: TaskFileChange[]) => ({ fileChanges }) as AgentTask

const pathsOf = (...tasks: AgentTask[]) =>
  createdFiles({ messages: [], tasks, artifacts: [] }).map(({ path }) => path)

test('lists created files, the latest first', () => {
  // Changes inside a task run oldest first, while the tasks themselves are passed newest first.
  // /old.ts was only edited, so it is never added.
  const former = task(change('/a.ts'), change('/b.ts'), change('/old.ts', { isNewFile: false }))
  expect(pathsOf(task(change('/c.ts')), former)).toEqual(['/c.ts', '/b.ts', '/a.ts'])
})

test('leaves out undone and deleted files, and includes those that were created again', () => {
  const former = task(change('/a.ts'), change('/b.ts', { resolved: true }), change('/c.ts'))
  // An unresolved deletion removes the path. /c.ts returns because a creation follows its deletion
  // in the same task.
  const gone = { isNewFile: false, isDeletedFile: true as const }
  expect(pathsOf(task(change('/a.ts', gone), change('/c.ts', gone), change('/c.ts')), former)).toEqual([
    '/c.ts',
  ])
})

test('lists a Word file without its Markdown copy, and keeps its preview', () => {
  const artifact = (name: string, html = '') => ({
    id: name,
    type: '',
    name,
    path: `/${name}`,
    html,
    size: 9,
  })
  const artifacts = [artifact('合同.docx', '<p>甲方</p>'), artifact('合同.md'), artifact('说明.md')]
  // Has neither size nor html, so both must survive from the artifact added earlier. Adding it
  // again also moves it to the front of the result.
  const file = { path: '/合同.docx', name: '合同.docx', type: 'docx', changeType: 'added' as const }
  const files = createdFiles({ messages: [], tasks: [{ files: [file] }], artifacts })
  expect(files).toEqual([
    { path: '/合同.docx', name: '合同.docx', html: '<p>甲方</p>', size: 9 },
    { path: '/说明.md', name: '说明.md', html: undefined, size: 9 },
  ])
})

test('finds the newest version of a document', () => {
  // Cutting three characters turns /3/合同.docx into 合同.docx.
  const files = ['/3/合同.docx', '/2/合同 (2).docx', '/1/合同.docx', '/1/报价.xlsx'].map((path) => ({
    path,
    name: path.slice(3),
  }))
  expect(files.map((file) => newestVersion(files, file)?.path)).toEqual([
    '/3/合同.docx',
    '/3/合同.docx',
    '/3/合同.docx',
    undefined,
  ])
})
