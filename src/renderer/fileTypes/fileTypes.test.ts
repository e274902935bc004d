import { expect, it } from 'vitest'
import { drawings } from '../theme/icons'
import { defineEditorThemes, EDITOR_THEMES } from './editorThemes'
import { fileBadgeFor, fileIconFor } from './fileIcons'
import { fileKindForName, isDocumentFile, languageForFileName, mimeTypeForName } from './fileTypes'

it.each([
  ['MAKEFILE', 'makefile'],
  ['Dockerfile.dev', 'plaintext'],
  ['app.dockerfile', 'dockerfile'],
  ['.env', 'dotenv'],
  ['tsconfig.json', 'jsonc'],
  ['.env.local', 'plaintext'],
  ['.dockerignore', 'ignore'],
  ['yaml', 'yaml'],
  ['README', 'plaintext'],
  ['页面.TSX', 'typescriptreact'],
  ['a.', 'plaintext'],
  ['x.constructor', 'plaintext'],
  ['constructor', 'plaintext'],
])('the language of %s is %s', (name, language) => expect(languageForFileName(name)).toBe(language))

it.each([
  ['Photo.PNG', 'image', false, 'image/png'],
  ['.png', 'text', false, 'application/octet-stream'],
  ['logo.svg', 'text', false, 'image/svg+xml'],
  ['论文.docx', 'binary', true, 'application/octet-stream'],
  ['报告.pdf', 'binary', false, 'application/pdf'],
  ['a.tar.gz', 'binary', false, 'application/octet-stream'],
  ['a.png.', 'text', false, 'application/octet-stream'],
])('%s opens as %s', (name, kind, isDocument, mimeType) => {
  expect([fileKindForName(name), isDocumentFile(name), mimeTypeForName(name)]).toEqual([
    ...[kind, isDocument, mimeType],
  ])
})

it.each([
  ['package.json', 'Package #cb3837', '{} #cb3837'],
  ['LICENSE', 'ScrollText #d4b483', 'LIC #d4b483'],
  ['CHANGELOG', 'ScrollText #8b949e', 'C #8b949e'],
  ['app.dockerfile', 'Container #2496ed', 'DKR #2496ed'],
  ['.env', 'FileKey #f0c674', 'ENV #8b949e'],
  ['.env.local', 'FileKey #f0c674', 'LOC #8b949e'],
  ['settings.env', 'FileKey #f0c674', 'ENV #f0c674'],
  ['.eslintrc.json', 'FileBraces #e3b341', '{} #e3b341'],
  ['photo.heic', 'File #8b949e', 'HEI #8b949e'],
  ['Procfile', 'File #8b949e', 'P #8b949e'],
  ['a.', 'File #8b949e', 'A #8b949e'],
  ['', 'File #8b949e', '? #8b949e'],
  ['x.constructor', 'File #8b949e', 'CON #8b949e'],
])('%s has the icon %s and the badge %s', (name, icon, badge) => {
  const style = fileIconFor(name, false)
  const { label, color } = fileBadgeFor(name, false)!
  expect([`${style.icon} ${style.color}`, `${label} ${color}`]).toEqual([icon, badge])
  expect(Object.keys(drawings)).toContain(style.icon)
})

it('folders have an open and a closed icon, and no badge', () => {
  expect(fileIconFor('src.ts', true)).toEqual({ icon: 'Folder', color: '#7ba2d0' })
  expect(fileIconFor('src', true, true, 'minimal')).toEqual({ icon: 'FolderOpen', color: 'currentColor' })
  expect(fileBadgeFor('src', true)).toBeUndefined()
})

it('all offered editor themes are built in or defined', () => {
  const defined = new Map<string, { rules: unknown[] }>()
  defineEditorThemes({ editor: { defineTheme: (name, theme) => defined.set(name, theme) } })
  const own = EDITOR_THEMES.map(({ id }) => id).filter((id) => !defined.has(id))
  expect(own).toEqual(['vs-dark', 'vs', 'hc-black'])
  expect([...defined.values()].every(({ rules }) => rules.length > 10)).toBe(true)
})
