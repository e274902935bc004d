/*
 * Applies one replacement to an office file in a worker thread and posts a single message back.
 * The job arrives as workerData; the archive is opened, changed in place by the branch for its
 * extension, then packed again. The answer holds either the new bytes or a problem text.
 */
import { extname } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import JSZip from 'jszip'
import { showSlides } from '../../../base/documents/readSlides'
import { unpacksTooLarge } from '../../../base/documents/unpacksTooLarge'
import { showWord } from '../../../base/documents/readWord'
import { messageOf } from '../../../../shared/result'
import type { DocumentToEdit, EditedDocument } from './editDocument'
import { replaceCells } from './replaceCells'
import { Revisions } from './Revisions'
import { replaceShownText } from './replaceShownText'

// A failure in any step becomes a problem text, so the receiver gets a message instead of a
// crashed worker.
parentPort!.postMessage(
  await edit(workerData as DocumentToEdit).catch((error): EditedDocument => ({ problem: messageOf(error) })),
)

async function edit({ path, bytes, replacement, author }: DocumentToEdit): Promise<EditedDocument> {
  if (await unpacksTooLarge(bytes)) throw new Error('没有写入：文件解压后太大')
  const file = await JSZip.loadAsync(bytes)
  const kind = extname(path).toLowerCase()
  // The prefix also covers .xlsx and .xlsm; whatever is neither .xls* nor .ppt* is handled as
  // Word.
  const answer = kind.startsWith('.xls')
    ? await replaceCells(file, replacement)
    : {
        replaced: await changeText(file, kind.startsWith('.ppt') ? showSlides : showWord, {
          replacement,
          author,
        }),
      }
  return { ...answer, bytes: await pack(file, bytes.length) }
}

async function changeText(
  file: JSZip,
  show: typeof showWord,
  { replacement, author }: Pick<DocumentToEdit, 'replacement' | 'author'>,
): Promise<number> {
  const shown = await show(file)
  // A file without this part, such as a presentation, counts as not tracking changes.
  const settings = (await file.file('word/settings.xml')?.async('string')) ?? ''
  return replaceShownText(file, shown, replacement, Revisions.of(shown.parts.values(), settings, author))
}

/** Compresses the file, trying other levels until its size differs, because the page detects changes by file size. */
async function pack(file: JSZip, sizeBefore: number): Promise<Uint8Array> {
  let packed: Uint8Array = new Uint8Array()
  for (const level of [6, 9, 1]) {
    const compression = { compression: 'DEFLATE', compressionOptions: { level } } as const
    packed = await file.generateAsync({ type: 'uint8array', ...compression })
    // If all three levels give the old size, the level 1 result is returned.
    if (packed.length !== sizeBefore) break
  }
  return packed
}
