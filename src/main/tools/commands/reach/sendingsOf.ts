import type { Sending } from '../../registry/types'
import { dataSentByGet, dataSentTo } from '../../web/sendings'
import { isReadOnlyCall } from '../effects/fileRules'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf, plainWord, unknownPart } from '../reading/words/ShellWord'
import { isFile } from '../../../base/files/fileEntry'
import { connectionOf } from './connectionOf'
import { contentFor, environment, filesReadBy, identity } from './namedPaths'
import { pushedTo, unknownPlace } from './pushedTo'
import { uploadServiceOf } from './services'

/** Returns where the commands of a line send data. Downloads don't count. */
export async function sendingsOf(commands: readonly ShellCommand[], workspace: string): Promise<Sending[]> {
  const found: Sending[] = []
  for (const [at, call] of commands.entries()) {
    const before = commands.slice(0, at)
    const { addresses, isSending, possible = [] } = connectionOf(call)
    for (const address of addresses) found.push(...sentWith({ call, before, address, isSending, workspace }))
    // A call with the content of a hidden file, such as `.env`, is judged more strictly.
    if (contentFor(call, before).some(isPrivate))
      for (const address of possible.filter((text) => !placesOf(plainWord(text), call.folders).some(isFile)))
        found.push(...sentWith({ call, before, address, isSending: true, workspace }))
    const isConnecting = addresses.length > 0 || !isReadOnlyCall(call.name, call.args)
    if (isConnecting) found.push(...(call.proxies ?? []).flatMap((proxy) => dataSentTo(proxy)))
    const service = uploadServiceOf(call)
    if (service) found.push({ to: service })
    found.push(...(await pushedTo(call, before)))
  }
  return found
}

const isPrivate = (path: string) => path === environment || path === identity || /[\\/]\.[^\\/]+$/.test(path)

interface Request {
  call: ShellCommand
  before: readonly ShellCommand[]
  address: string
  isSending: boolean
  workspace: string
}

function sentWith({ call, before, address, isSending, workspace }: Request): Sending[] {
  const known = address.replace(`:${unknownPart}`, '') // the port isn't needed
  const isHostUnknown = new RegExp(`^(?:[a-z+]+://)?[^/?#]*${unknownPart}`, 'i').test(known)
  const filled = contentFor(call, before)
  const what = [...new Set([...filled, ...filesReadBy(call)])]
  if (/^[^@/]+@[^@/]+$/.test(address)) return [{ to: address, what }] // an email address
  if (isHostUnknown) return isSending || what.length > 0 ? [{ to: unknownPlace, what }] : []
  // The URL can contain data that the line has read before. That is common for a version or date, but not for a
  // hidden file such as `.env`.
  const isFilled = known.includes(unknownPart) ? what.length > 0 : filled.some(isPrivate)
  return isSending || isFilled
    ? dataSentTo(known, { what })
    : dataSentByGet(known.replaceAll(unknownPart, 'x'), workspace)
}
