/*
 * Runs the access wrapper with an action that the system refuses every time, and records which
 * questions reach the user. Calls that pass the same map share one question per folder.
 */
import { expect, test } from 'vitest'
import { createFolderAccess, type FolderQuestions } from './folderAccess'

test('a task asks the user only once for access to a folder', async () => {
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
  const call = (path: string, asked: FolderQuestions) =>
    expect(access({ path, use: 'read', asked }, refused)).rejects.toThrow('EACCES')
  const [one, other]: [FolderQuestions, FolderQuestions] = [new Map(), new Map()]
  // The first call stores its question before the second looks, so /a/2 only waits for it.
  await Promise.all([call('/a/1', one), call('/a/2', one)])
  await call('/a/3', one)
  await call('/b/1', one)
  await call('/a/1', other)
  // The reasons contain no space, so the second part is the path.
  expect(questions.map((question) => question.split(' ')[1])).toEqual(['/a/1', '/b/1', '/a/1'])
})
