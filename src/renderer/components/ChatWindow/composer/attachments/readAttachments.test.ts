import { beforeEach, expect, it, vi } from 'vitest'
import { openTestWindow } from '../../../../storage/testStorage'

const showToast = vi.fn()

beforeEach(() => {
  openTestWindow()
  vi.stubGlobal('hostApi', { database: { create: async () => ({}) } })
  // The mock is shared by all tests, so earlier calls would spoil the check for exactly one toast.
  showToast.mockClear()
  // `doMock` isn't hoisted and affects only later imports, so a static import of the tested module
  // would get the real toast.
  vi.doMock('../../../controls/overlays/Toast', () => ({ showToast }))
  vi.stubGlobal('FileReader', DataUrlReader)
  vi.stubGlobal('createImageBitmap', async (file: File) => {
    // Only data that starts like a GIF counts as a picture. The broken PNG and the SVG are refused
    // here and take the path for other files.
    if (!(await file.text()).startsWith('GIF8')) throw new Error('no picture')
    return { width: 10, height: 10, close() {} }
  })
})

/** Replaces the browser's `FileReader`, which Node lacks. */
class DataUrlReader {
  result = ''
  onload = () => {}
  onerror = () => {}
  readAsDataURL(file: File) {
    file.arrayBuffer().then((bytes) => {
      // The result must be set before `onload` runs, because the handler reads it.
      this.result = `data:${file.type};base64,${Buffer.from(bytes).toString('base64')}`
      this.onload()
    }, this.onerror)
  }
}

async function attach(...files: File[]) {
  const { readAttachments } = await import('./readAttachments')
  const { attachmentsOf } = await import('../../state/attachments')
  await readAttachments('conv-1', files)
  return attachmentsOf('conv-1')
}

/**
 * The text 你好 in GBK. These bytes aren't valid UTF-8, so decoding has to fall back to the Chinese
 * encoding.
 */
const GBK = new Uint8Array([0xc4, 0xe3, 0xba, 0xc3])

it.each([
  ['shot', 'image/png', 'GIF89a', { type: 'image', content: 'data:image/gif;base64,R0lGODlh' }],
  ['照片.JPG', '', 'GIF89a', { type: 'image', content: 'data:image/gif;base64,R0lGODlh' }],
  ['坏图.png', 'image/png', '\0', { type: 'text', base64: 'data:;base64,AA==' }],
  ['标志.svg', 'image/svg+xml', '<svg/>', { type: 'text', content: '<svg/>' }],
  ['a.pdf', 'application/pdf', '%PDF', { type: 'pdf', base64: 'data:application/pdf;base64,JVBERg==' }],
  ['notes.md', '', '# 好', { type: 'code', content: '# 好' }],
  ['lib.h', '', 'int a;', { type: 'text', content: 'int a;' }],
  ['旧文件.txt', 'text/plain', GBK, { type: 'code', content: '你好' }],
  ['book.xlsx', '', 'PK\0', { type: 'text', base64: 'data:;base64,UEsA' }],
])('attaches %s in the expected format', async (name, type, data, kept) => {
  const [attachment] = await attach(new File([data], name, { type }))
  expect(attachment).toMatchObject({ name, ...kept })
  // Exactly one of `content` and `base64` must be set.
  expect(attachment?.content === undefined).toBe(attachment?.base64 !== undefined)
})

it('rejects files that are too large, and names them', async () => {
  // A null character takes one byte, so the sizes are exact: 9 + 9 = 18 MB fits, and a third file
  // would make 27 MB.
  const file = (name: string, megabytes: number) => new File(['\0'.repeat(megabytes * 1024 * 1024)], name)
  const attached = await attach(file('电影.mp4', 11), ...[1, 2, 3].map((part) => file(`${part}.zip`, 9)))
  expect(attached.map(({ name }) => name)).toEqual(['1.zip', '2.zip'])
  expect(showToast).toHaveBeenCalledExactlyOnceWith(
    '没有附加：电影.mp4 超过 10 MB、3.zip 放不下，一次最多 20 MB',
  )
})

it('attaches a part of a file from the code editor only once, with its current text and line numbers', async () => {
  const { attachFromEditor } = await import('./readAttachments')
  const { attachmentsOf } = await import('../../state/attachments')
  const part = { path: '/shop/cart.ts#L3-4', name: 'cart.ts:3-4', content: 'total()' }
  // Both calls start without waiting for each other. They are queued, so the second finds the
  // first one's attachment by its path and replaces it.
  await Promise.all([
    attachFromEditor('conv-1', { ...part, content: 'sum()' }),
    attachFromEditor('conv-1', part),
  ])
  expect(attachmentsOf('conv-1')).toEqual([expect.objectContaining(part)])
})
