import type { Sending } from '../../registry/types'
import { dataSentByGet, dataSentTo } from '../../web/sendings'
import { onlyLooks } from '../effects/fileRules'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { unknownPart } from '../reading/words/ShellWord'
import { connectionOf } from './connectionOf'
import { contentFor, environment, filesReadBy } from './namedPaths'
import { pushedTo, unknownPlace } from './pushedTo'
import { serviceOf } from './services'

/** Where the commands of a line send something. To fetch what stands at an address isn't sending. */
export async function sendingsOf(commands: readonly ShellCommand[]): Promise<Sending[]> {
  const found: Sending[] = []
  for (const [at, call] of commands.entries()) {
    const before = commands.slice(0, at)
    const { addresses, isSending } = connectionOf(call)
    for (const address of addresses) found.push(...sentWith({ call, before, address, isSending }))
    const isConnecting = addresses.length > 0 || !onlyLooks(call.name, call.args)
    if (isConnecting) found.push(...(call.proxies ?? []).flatMap((proxy) => dataSentTo(proxy)))
    const service = serviceOf(call)
    if (service) found.push({ to: service })
    found.push(...(await pushedTo(call, before)))
  }
  return found
}

const isHiddenFile = (path: string) => path === environment || /[\\/]\.[^\\/]+$/.test(path)

interface Request {
  call: ShellCommand
  before: readonly ShellCommand[]
  address: string
  isSending: boolean
}

function sentWith({ call, before, address, isSending }: Request): Sending[] {
  const known = address.replace(`:${unknownPart}`, '') // its port
  const isHostUnknown = new RegExp(`^(?:[a-z+]+://)?[^/?#]*${unknownPart}`, 'i').test(known)
  const filled = contentFor(call, before)
  const what = [...new Set([...filled, ...filesReadBy(call)])]
  if (/^[^@/]+@[^@/]+$/.test(address)) return [{ to: address, what }] // somebody's mailbox
  if (isHostUnknown) return isSending || what.length > 0 ? [{ to: unknownPlace, what }] : []
  // The address may carry what the line has read; that of a version or a date is common, that of `.env` isn't.
  const isFilled = known.includes(unknownPart) ? what.length > 0 : filled.some(isHiddenFile)
  return isSending || isFilled
    ? dataSentTo(known, { what })
    : dataSentByGet(known.replaceAll(unknownPart, 'x'))
}
