import type { MissedChange } from '../../../../shared/agent/work'
import { withLineEnds } from '../../../workspace/files/lines'
import { readText } from '../../../workspace/files/readText'
import type { PreparedCall } from '../PreparedCall'

interface FailedCall extends PreparedCall {
  /** False for a call that broke off. */
  hasRun: boolean
}

/**
 * What a failed call was to change. A look changes nothing, and a command has run even so. An edit whose result stands in
 * the file already has missed nothing.
 */
export async function missedChange(call: FailedCall): Promise<MissedChange | undefined> {
  const { tool, effects, hasRun } = call
  if (!tool || (call.isWhole && (await standsAlready(call)))) return undefined
  if (tool.makesDocuments) return { isDocument: true }
  const { writes, mayWriteAnything, usesNetwork } = effects
  if (!hasRun) return writes.length > 0 ? { files: writes } : {}
  return tool.onlyReads || mayWriteAnything || usesNetwork ? undefined : {}
}

async function standsAlready({ args, effects: { writes } }: FailedCall): Promise<boolean> {
  const plain = (text: unknown) => withLineEnds(String(text ?? ''), '\n')
  const [old, fresh] = [plain(args.oldString), plain(args.newString)]
  if (!writes[0] || !fresh.trim()) return false
  const text = plain((await readText(writes[0]).catch(() => undefined))?.content)
  return text.includes(fresh) && (old === '' || old === fresh || !text.includes(old))
}
