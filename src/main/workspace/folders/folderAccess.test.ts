import { expect, test } from 'vitest'
import { createFolderAccess } from './folderAccess'

test('the user is asked once for a folder in each task', async () => {
  const questions: string[] = []
  const access = createFolderAccess(async (reason, path, action) => {
    try {
      return await action()
    } catch {
      questions.push(`${reason} ${path}`)
      return action()
    }
  })
  const refused = () => Promise.reject(Object.assign(new Error('EACCES'), { code: 'EACCES' }))
  const call = (path: string, taskId: string) =>
    expect(access({ path, use: 'read', taskId }, refused)).rejects.toThrow('EACCES')
  await Promise.all([call('/a/1', 'x'), call('/a/2', 'x')])
  await call('/a/3', 'x')
  await call('/b/1', 'x')
  await call('/a/1', 'y')
  expect(questions.map((question) => question.split(' ')[1])).toEqual(['/a/1', '/b/1', '/a/1'])
})
