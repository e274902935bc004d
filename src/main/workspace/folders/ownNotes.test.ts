/*
 * Checks that files which the program keeps in a user's project aren't written through links that
 * lead elsewhere. The tests create real links below one shared temporary root, each case in a
 * folder of its own. A blocked write either rejects or, for a task's files, moves to the program's
 * own output folder.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { ownOutputFolder } from '../../base/program/appFolders'
import { writeNote, writeTaskNote } from './ownNotes'
import { createOutputDirResolver } from './outputFolder'

const root = realpathSync(mkdtempSync(join(tmpdir(), 'notes-')))
afterAll(() => rmSync(root, { recursive: true, force: true }))

const note = Buffer.from('[]')

// A link's target counts from the folder that holds the link: '../../mine' in project/notes is the
// file 'mine' beside the project.
it.each([
  ['a link in the place of a file', 'notes/list.json', '../../mine'],
  ['a link in the place of a folder', 'notes', '../home'],
  ['a link to what is not there yet', 'notes/list.json', '../../new'],
  ['a link in the place of the rules for git', 'notes/.gitignore', '../../mine'],
])('does not write through %s', async (name, link, target) => {
  const home = join(root, name)
  const project = join(home, 'project')
  mkdirSync(dirname(join(project, link)), { recursive: true })
  mkdirSync(join(home, 'home'))
  writeFileSync(join(home, 'mine'), 'mine')
  symlinkSync(target, join(project, link))
  // The existence check follows the link to 'mine', so the rules for git count as present and only
  // a.png is written.
  if (link.endsWith('.gitignore')) await writeTaskNote(join(project, 'notes'), ['a.png'], note)
  else await expect(writeNote(project, ['notes', 'list.json'], note)).rejects.toThrow('链接')
  expect(readFileSync(join(home, 'mine'), 'utf8')).toBe('mine')
  expect([existsSync(join(home, 'new')), existsSync(join(home, 'home/list.json'))]).toEqual([false, false])
})

it.each([
  ['a link', (place: string) => symlinkSync('..', place)],
  ['a file', (place: string) => writeFileSync(place, 'mine')],
])("saves a task's files elsewhere if the project has %s in their place", async (name, take) => {
  const project = join(root, `taken by ${name}`)
  mkdirSync(project)
  // Either obstacle makes the write into the project fail, and the same relative path is then used
  // below the program's own output folder.
  take(join(project, 'notes'))
  const path = await writeTaskNote(join(project, 'notes'), ['ref', 'a.png'], note)
  expect([path, readFileSync(path, 'utf8')]).toEqual([join(ownOutputFolder(), 'ref/a.png'), '[]'])
})

it('writes into a project that the user has opened through a link', async () => {
  mkdirSync(join(root, 'real'))
  symlinkSync('real', join(root, 'linked'))
  // The project folder is resolved before the check, so only links below it count. The returned
  // path keeps the name 'linked'.
  const path = await writeNote(join(root, 'linked'), ['notes', 'list.json'], note)
  expect([path, readFileSync(path, 'utf8')]).toEqual([join(root, 'linked/notes/list.json'), '[]'])
  await expect(writeNote(join(root, 'gone'), ['notes', 'x'], note)).rejects.toThrow('文件夹不存在')
})

it('uses another folder for documents if the output folder is a link', async () => {
  const workspacePath = join(root, 'documents')
  mkdirSync(join(workspacePath, 'out'), { recursive: true })
  symlinkSync(root, join(workspacePath, 'output'))
  const resolve = createOutputDirResolver({ chooseFolder: async () => null })
  const dirOf = async (name: string) =>
    (await resolve({ workspacePath, outputDir: join(workspacePath, name) }, { fallbackDir: root })).dir
  expect(await dirOf('out')).toBe(join(workspacePath, 'out'))
  // The link leads to the root, which is also the fallback folder here, so the pattern proves that
  // the program's own output folder was taken instead.
  expect(await dirOf('output')).toMatch(/quorvel-output$/)
})
