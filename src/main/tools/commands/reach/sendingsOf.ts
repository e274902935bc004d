import type { Sending } from '../../registry/types'
import { dataSentByGet, dataSentTo } from '../../registry/sendings'
import { unknownPlace } from '../programs/Program'
import { programOf } from '../programs/programs'
import { isReadOnlyCall } from '../effects/fileRules'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf, plainWord, unknownPart } from '../reading/words/ShellWord'
import { isFile } from '../../../base/files/fileEntry'
import { connectionOf } from './connectionOf'
import { contentFor, environment, filesReadBy, identity } from './namedPaths'
import { uploadServiceOf } from './services'

/** Returns where the commands of a line send data. Downloads don't count. */
export async function sendingsOf(commands: readonly ShellCommand[], workspace: string): Promise<Sending[]> {
  const found: Sending[] = []
  const readBefore = new Set<string>()
  for (const [at, call] of commands.entries()) {
    const filled = contentFor(call, readBefore)
    const read = filesReadBy(call)
    const content = { filled, what: [...new Set([...filled, ...read])] }
    const { addresses, isSending, possible = [] } = connectionOf(call)
    for (const address of addresses) found.push(...sentWith({ ...content, address, isSending, workspace }))
    // A call with the content of a hidden file, such as `.env`, is judged more strictly.
    if (filled.some(isPrivate))
      for (const address of possible.filter((text) => !placesOf(plainWord(text), call.folders).some(isFile)))
        found.push(...sentWith({ ...content, address, isSending: true, workspace }))
    const isConnecting = addresses.length > 0 || !isReadOnlyCall(call.name, call.args)
    if (isConnecting) found.push(...(call.proxies ?? []).flatMap((proxy) => dataSentTo(proxy)))
    const service = uploadServiceOf(call)
    if (service) found.push({ to: service })
    const repositories = await programOf(call.name)?.sends?.toRepositories?.(call, {
      before: commands.slice(0, at),
      what: content.what,
    })
    found.push(...(repositories ?? []))
    for (const path of read) readBefore.add(path)
  }
  return found
}

const isPrivate = (path: string) => path === environment || path === identity || /[\\/]\.[^\\/]+$/.test(path)

interface Request {
  /** The files whose content the URL or the input can contain. */
  filled: readonly string[]
  /** The files whose content the call can send, including those that it reads itself. */
  what: string[]
  address: string
  isSending: boolean
  workspace: string
}

function sentWith({ filled, what, address, isSending, workspace }: Request): Sending[] {
  const known = address.replace(`:${unknownPart}`, '') // the port isn't needed
  const isHostUnknown = new RegExp(`^(?:[a-z+]+://)?[^/?#]*${unknownPart}`, 'i').test(known)
  if (/^[^@/]+@[^@/]+$/.test(address)) return [{ to: address, what }] // an email address
  if (isHostUnknown) return isSending || what.length > 0 ? [{ to: unknownPlace, what }] : []
  // The URL can contain data that the line has read before. That is common for a version or date, but not for a
  // hidden file such as `.env`.
  const isFilled = known.includes(unknownPart) ? what.length > 0 : filled.some(isPrivate)
  return isSending || isFilled
    ? dataSentTo(known, { what })
    : dataSentByGet(known.replaceAll(unknownPart, 'x'), workspace)
}
