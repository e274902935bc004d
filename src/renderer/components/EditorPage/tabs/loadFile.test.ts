/*
 * Checks what `loadFile` makes of a file's name, size and content: editable text, read-only text,
 * an image or a notice. `mockFile` replaces the global `hostApi` before each load, and `afterEach`
 * removes it and resets the shared `read` mock. The first table covers files whose text is
 * returned, the second those without text, and the last test a failed read.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { loadFile } from './loadFile'

vi.mock('../../../storage/settingsDb', () => ({ getSetting: () => null }))

const MB = 1_048_576
const read = vi.fn()

interface Entry {
  size?: number
  /** 1 is a file, 64 a link, for which only the link's own size is known. */
  type?: number
  content?: string
  undecodable?: true
}

/**
 * The image bytes are fixed at 1 and 2, which the image row expects as base64 `AQI=`.
 */
function mockFile({ size = 1, type = 1, content = 'text', undecodable }: Entry): void {
  read.mockImplementation(async () => ({ content, version: 'v', undecodable }))
  vi.stubGlobal('hostApi', {
    fsBridge: { stat: async () => ({ type, size }), readFile: async () => ({ data: Uint8Array.of(1, 2) }) },
    workspace: { readFile: read },
  })
}
afterEach(() => {
  vi.unstubAllGlobals()
  read.mockReset()
})

// Both limits are inclusive: exactly 2 MB stays editable and exactly 10 MB is still shown. The
// link's `stat` size of 1 is ignored, so its size is measured from the content.
test.each<[string, Entry, object, string?]>([
  ['a.ts', { size: 2 * MB }, { kind: 'text', language: 'typescript', readOnly: undefined }],
  ['.env', {}, { kind: 'text', language: 'dotenv' }],
  ['a.log', { size: 2 * MB + 1 }, { readOnly: '只读（文件过大，已停用编辑）' }, '文件较大（2.0 MB）'],
  ['a.log', { size: 10 * MB }, { kind: 'text' }, '文件较大（10.0 MB）'],
  [
    'link',
    { type: 64, content: 'x'.repeat(2 * MB + 1) },
    { readOnly: expect.stringContaining('过大') },
    '2.0 MB',
  ],
  ['a.txt', { undecodable: true }, { readOnly: expect.stringContaining('损坏') }, '只读'],
  ['program', { content: 'a\0b' }, { readOnly: expect.stringContaining('损坏') }, '只读'],
])('shows %s with %o as text', async (name, entry, shown, message = '') => {
  mockFile(entry)
  const loaded = await loadFile(`/work/${name}`, name)
  expect(loaded).toMatchObject({ shown, text: { version: 'v' } })
  expect(loaded.message ?? '').toContain(message)
})

// The name decides before the size does, so an image of 99 MB is still shown.
test.each<[string, Entry, object]>([
  [
    'a.log',
    { size: 10 * MB + 1 },
    { kind: 'binary', notice: expect.stringContaining('文件过大（10.0 MB）') },
  ],
  [
    'link',
    { type: 64, content: 'x'.repeat(10 * MB + 1) },
    { kind: 'binary', notice: expect.stringContaining('过大') },
  ],
  ['report.DOCX', {}, { kind: 'binary', notice: expect.stringContaining('这是 DOCX 文档') }],
  ['a.tar.gz', {}, { kind: 'binary', notice: expect.stringContaining('这是二进制文件（GZ）') }],
  ['a.png', { size: 99 * MB }, { kind: 'image', dataUrl: 'data:image/png;base64,AQI=' }],
])('doesn’t show %s with %o as text', async (name, entry, shown) => {
  mockFile(entry)
  const loaded = await loadFile(`/work/${name}`, name)
  expect(loaded).toMatchObject({ shown })
  expect(loaded.text).toBeUndefined()
  // Only a link has to be read before its size is known.
  if (entry.type !== 64) expect(read).not.toHaveBeenCalled()
})

test('rejects with a message for the user if a file can’t be read', async () => {
  mockFile({})
  // Overrides the result set by `mockFile`, so it has to come after that call.
  read.mockResolvedValue({ error: 'EACCES' })
  await expect(loadFile('/work/a.txt', 'a.txt')).rejects.toThrow('❌ 无法读取文件: EACCES')
})
