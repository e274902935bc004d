import { failure } from '../../../../../shared/result'
import type { ChatAttachment } from '../../../../../shared/conversation'
import type { EditorPart } from '../../../../pageEvents'
import { showToast } from '../../../controls/overlays/Toast'
import { attachmentsOf, changeAttachments, loadAttachments } from '../../state/attachments'
import { toAttachment } from './toAttachment'

const MB = 1024 * 1024
const MAX_BYTES = 10 * MB
/** The maximum size of all attachments together, because they are stored in the conversation. */
const MAX_TOGETHER = 20 * MB

let reading = Promise.resolve()

/** Attaches picked, dropped or pasted files to the next message. Tells the user which ones can't be attached. */
export function readAttachments(conversationId: string, files: File[]): Promise<void> {
  reading = reading.then(() => attachEach(conversationId, files))
  return reading
}

/** Attaches a part of a file from the code editor with its current text. Attaching the same part again replaces it. */
export function attachFromEditor(conversationId: string, part: EditorPart): Promise<void> {
  reading = reading.then(async () => {
    const { path, name, content } = part
    const read =
      content === undefined ? await hostApi.fsBridge.readFile(path).catch(failure) : { data: content }
    const problem =
      'error' in read
        ? `读不了：${read.error}`
        : await attach(conversationId, new File([read.data as BlobPart], name), path)
    if (problem) showToast(`没有附加：${name} ${problem}`)
  })
  return reading
}

/** Shows the attachments that were stored with the conversation's draft. */
export function restoreAttachments(conversationId: string): void {
  reading = reading.then(() => loadAttachments(conversationId))
}

/** Resolves when all files are attached. Large pictures take a while, and the user may send the message before that. */
export const allAttached = (): Promise<void> => reading

async function attachEach(conversationId: string, files: File[]): Promise<void> {
  const refused: string[] = []
  for (const file of files) {
    const problem = await attach(conversationId, file)
    if (problem) refused.push(`${file.name} ${problem}`)
  }
  if (refused.length > 0) showToast(`没有附加：${refused.join('、')}`)
}

/** Attaches a file in place of an earlier attachment with the same path. Returns the reason if that isn't possible. */
async function attach(conversationId: string, file: File, path?: string): Promise<string | undefined> {
  const others = (attached: ChatAttachment[]) => attached.filter((one) => !path || one.path !== path)
  const sizes = others(attachmentsOf(conversationId)).map(({ size }) => size)
  if (file.size > MAX_BYTES) return '超过 10 MB'
  if (sizes.reduce((sum, size) => sum + size, file.size) > MAX_TOGETHER) return '放不下，一次最多 20 MB'
  const attachment = await toAttachment(file).catch(() => undefined)
  if (!attachment) return '读不了（文件夹请在输入框下面选择）'
  const placed = path ? { ...attachment, path } : attachment
  changeAttachments(conversationId, (attached) => [...others(attached), placed])
  return undefined
}
