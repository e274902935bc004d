import type { ShellCommand } from '../reading/words/ShellCommand'
import { unknownPart } from '../reading/words/ShellWord'
import type { Connection, Program } from './Program'

export const mail: Program = {
  names: 'mail mailx mutt sendmail msmtp swaks s-nail neomutt',
  sends: { connects: readMail },
}

/** Returns the addresses to which a call sends mail. */
export function readMail({ args }: ShellCommand): Connection {
  const addresses = args.flatMap(({ text }) => text.match(/(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g) ?? [])
  return { addresses: addresses.length > 0 ? addresses : [unknownPart], isSending: true }
}
