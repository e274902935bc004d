import { expect, it } from 'vitest'
import { folderIn } from './appFolders'

it('finds documents that were moved or lie in OneDrive on Windows', () => {
  const bytes = Array.from(Buffer.from('%USERPROFILE%\\OneDrive\\文档\0', 'utf16le'), (byte) =>
    byte.toString(16).padStart(2, '0'),
  )
  const lines = [...bytes.slice(0, 20), '\\\r\n  ' + bytes[20], ...bytes.slice(21)].join(',')
  const exported = (value: string) =>
    `Windows Registry Editor Version 5.00\r\n\r\n[HKEY_CURRENT_USER\\…]\r\n"My Pictures"="C:\\\\a"\r\n"Personal"=${value}\r\n"Templates"=hex(2):25,00\r\n`
  const env = { USERPROFILE: 'C:\\Users\\li' }
  expect(folderIn(exported(`hex(2):${lines}`), 'Personal', env)).toBe('C:\\Users\\li\\OneDrive\\文档')
  expect(folderIn(exported('"D:\\\\我的 文档"'), 'Personal', env)).toBe('D:\\我的 文档')
  expect(folderIn('', 'Personal', env)).toBeUndefined()
})
