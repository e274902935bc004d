import { extname } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import JSZip from 'jszip'
import { showSlides } from '../../../base/documents/readSlides'
import { showWord } from '../../../base/documents/readWord'
import { messageOf } from '../../../../shared/result'
import type { DocumentToEdit, EditedDocument } from './editDocument'
import { replaceCells } from './replaceCells'
import { replaceShownText } from './replaceShownText'

parentPort!.postMessage(
  await edit(workerData as DocumentToEdit).catch((error): EditedDocument => ({ problem: messageOf(error) })),
)

async function edit({ path, bytes, replacement }: DocumentToEdit): Promise<EditedDocument> {
  const file = await JSZip.loadAsync(bytes)
  const kind = extname(path).toLowerCase()
  const replaced = kind.startsWith('.xls')
    ? await replaceCells(file, replacement)
    : replaceShownText(file, await (kind.startsWith('.ppt') ? showSlides : showWord)(file), replacement)
  return { replaced, bytes: await file.generateAsync({ type: 'uint8array', compression: 'DEFLATE' }) }
}
