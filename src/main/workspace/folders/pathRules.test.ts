/*
 * Checks which paths tools and commands may reach, using a real tree of folders and links that is
 * built once and shared. Some links lead out of the workspace, others back into it, and one to
 * nothing. Two tests add a data folder to the tree and point QUORVEL_USER_DATA at it until they
 * end.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { expandHomePath, isSubPath } from '../../base/files/paths'
import { isOffLimits, isNpmErrorLog, isPathAllowed, resolveToolPath } from './pathRules'

let root: string
let workspace: string

beforeAll(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'path-rules-')))
  workspace = join(root, 'workspace')
  for (const folder of ['workspace/inner/deep', 'outside', 'workspace-two'])
    mkdirSync(join(root, folder), { recursive: true })
  symlinkSync(join(root, 'outside'), join(workspace, 'way-out'))
  // The target doesn't exist, so this path has to be judged by where the link points, not by what
  // is found there.
  symlinkSync(join(root, 'outside/not-there'), join(workspace, 'way-to-nothing'))
  symlinkSync('inner', join(workspace, 'way-in'))
  symlinkSync(workspace, join(root, 'other-name'))
  symlinkSync(join(workspace, 'inner'), join(root, 'outside/into'))
})
afterAll(() => rmSync(root, { recursive: true, force: true }))

// '..a' is an ordinary name despite its dots, and 'workspace-two' merely starts like the
// workspace. 'outside/into' is a link that lies outside, so it doesn't count as inside although
// its target does; 'other-name' is the workspace itself under a second name.
it.each([
  ['.', true],
  ['inner/new/file.txt', true],
  ['..a', true],
  ['inner/../..', false],
  ['../workspace-two/x', false],
  ['../outside/into', false],
  ['way-in/file.txt', true],
  ['way-out', false],
  ['way-out/new/file.txt', false],
  ['way-to-nothing', false],
  ['way-to-nothing/file.txt', false],
  ['../other-name/inner', true],
  ['/', false],
])('isSubPath for %s below the workspace: %s', (path, inside) => {
  expect(isSubPath(workspace, path)).toBe(inside)
  // Here the folder is given by its other name and the path is absolute. Joining '/' to the
  // workspace yields the workspace itself, hence the exception for that row.
  expect(isSubPath(join(root, 'other-name'), join(workspace, path))).toBe(path === '/' ? true : inside)
})

it('resolves a relative path against the workspace, not against each allowed folder', () => {
  const allowed = [join(root, 'outside')]
  expect(isPathAllowed('../outside/file', workspace, allowed)).toBe(true)
  expect(isPathAllowed('../workspace-two/file', workspace, allowed)).toBe(false)
  // This comes down to 'secret' directly below the root: passing through an allowed folder on the
  // way isn't enough.
  expect(isPathAllowed('../outside/../secret', workspace, allowed)).toBe(false)
})

it('replaces only ~ and $HOME by the home folder', () => {
  expect(expandHomePath('$HOME/a:$HOMEWORK')).toBe(`${homedir()}/a:$HOMEWORK`)
  expect(expandHomePath('~user/a')).toBe('~user/a')
})

// '_logs.txt' only begins like npm's log folder, and a plain 'debug.log' lacks the part before
// 'debug' that the accepted name has.
it.each([
  ['~/.npm/_logs/', true],
  ['/p/2024-debug-0.log', true],
  ['npm-error.log', true],
  ['/p/eresolve-report.txt', true],
  ['/p/.npm/_logs.txt', false],
  ['/p/debug.log', false],
])('recognizes logs of npm: %s', (path, isLog) => {
  expect(isNpmErrorLog(path)).toBe(isLog)
})

it('denies tools access to the data of the program, even inside the workspace or through links', () => {
  const data = join(workspace, 'inner/data')
  mkdirSync(data, { recursive: true })
  symlinkSync(data, join(workspace, 'innocent'))
  vi.stubEnv('QUORVEL_USER_DATA', data)
  for (const path of ['inner/data', 'inner/data/secrets.key', 'innocent/secrets.key', 'way-in/data/x'])
    expect(() => resolveToolPath(path, { workspacePath: workspace }, 'read')).toThrow('只有用户自己')
  // 'database' starts with the name of the data folder but is a different folder, so it stays
  // readable.
  expect(resolveToolPath('inner/database', { workspacePath: workspace }, 'read')).toContain('database')
  vi.unstubAllEnvs()
})

it('lets a task read, but not change, documents that the program has stored elsewhere', () => {
  const data = join(root, 'own-data')
  mkdirSync(join(data, 'quorvel-output'), { recursive: true })
  writeFileSync(join(data, 'secrets.key'), 'key')
  // The link lies in the readable output folder, but its target is private and decides the
  // outcome.
  symlinkSync(join(data, 'secrets.key'), join(data, 'quorvel-output/link'))
  vi.stubEnv('QUORVEL_USER_DATA', data)
  const place = { workspacePath: workspace }
  const document = join(data, 'quorvel-output/通知.docx')
  expect(resolveToolPath(document, place, 'read')).toBe(document)
  expect(() => resolveToolPath(document, place, 'write')).toThrow('超出工作区')
  // The path is put together as text because `join` would remove the '..' before the rule sees it.
  for (const path of ['quorvel-output/link', 'quorvel-output/../secrets.key'])
    expect(() => resolveToolPath(`${data}/${path}`, place, 'read')).toThrow('只有用户自己')
  vi.unstubAllEnvs()
})

// A process's environment and memory are closed by number, also below 'task', and a wildcard in
// place of the number counts too, since a shell would expand it.
it.each([
  ['/proc/4711/environ', true],
  ['/proc/*/environ', true],
  ['/proc/4711/cwd', false],
  ['/proc/1/task/1/mem', true],
  ['/proc/self/environ', false],
  ['/proc/cpuinfo', false],
  ['/dev/stdin', false],
])('%s is off limits for commands: %s', (path, closed) => {
  expect(isOffLimits(path)).toBe(closed)
})
