import { expect, it } from 'vitest'
import { isWindowsName } from './windowsNames'

it.each(['nul', 'NUL.txt', 'con .md', 'com1', 'a:b', '10:30 会议.md', 'a?', 'a.', 'a '])(
  'Windows has no file %j',
  (name) => expect(isWindowsName(name)).toBe(false),
)

it.each(['null', 'console.ts', 'com10', '.env', '合同 (1).docx', 'a.nul'])('Windows can have %j', (name) =>
  expect(isWindowsName(name)).toBe(true),
)
