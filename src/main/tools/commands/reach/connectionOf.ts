import { isPlainHeader } from '../../registry/sendings'
import { isAddress, type Connection } from '../programs/Program'
import { programOf } from '../programs/programs'
import { fileRuleOf, isReadOnlyCall } from '../effects/fileRules'
import { hasOption, optionValues, readOptions, type CallOptions } from '../reading/words/readOptions'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { unknownPart } from '../reading/words/ShellWord'

/**
 * Returns the hosts in the arguments of a call. Git remotes and services are handled by `pushedTo` and
 * `uploadServiceOf`.
 */
export function connectionOf(call: ShellCommand): Connection {
  const { name, args, redirects } = call
  const device = redirects.flatMap(
    ({ target }) => /^\/dev\/(?:tcp|udp)\/([^/]+)/.exec(target.text)?.[1] ?? [],
  )
  if (device.length > 0) return { addresses: device, isSending: true }
  const proxy = args.findIndex(({ text }) => /^(?:.+\.|https?-)?proxy$/i.test(text))
  if (proxy > 0 && /\bconfig\b/.test(args[0]!.text) && args[proxy + 1])
    return { addresses: [args[proxy + 1]!.text], isSending: true } // later calls send everything through it
  const known =
    programOf(name)?.sends?.connects ?? (Object.hasOwn(byProgram, name) ? byProgram[name] : undefined)
  if (known) return known(call)
  if (isReadOnlyCall(name, args) || /^(?:g?sed|jq|yq|export|alias)$/.test(name)) return noConnection
  const words = args.map(({ text }) => text.replace(/^--?[\w-]+=/, ''))
  const addresses = words.filter((text) => isAddress(text))
  const possible = [...addresses, ...words.filter((text) => isHost.test(text))]
  return { addresses, isSending: false, possible }
}

const noConnection: Connection = { addresses: [], isSending: false }

const isHost = new RegExp(`^[\\w${unknownPart}-]+(?:\\.[\\w${unknownPart}-]+)+(?::\\d+)?$`)

type Read = (call: ShellCommand) => Connection

const byProgram: Record<string, Read> = {
  ...each('curl', readCurl),
  ...each('wget wget2 aria2c', readWget),
  ...each('http https xh xhs httpie', readHttpie),
  ...each('nc ncat netcat telnet ftp lftp tftp ncftpput', readSocket),
  ...each('socat openssl', readSocketOption),
  ...each('ssh sftp', ({ args }) => ({
    addresses: firstHost(readOptions(args, { valued: hostOptions })),
    isSending: true,
  })),
  ...each('scp rsync', readCopy),
  ...each('dig nslookup host getent ping ping6 whois traceroute mtr', ({ args }) => ({
    addresses: args
      .map(({ text }) => text.replace('@', ''))
      .filter((text) => /^[^-+][^/]*\.[^/]+$/.test(text)),
    isSending: false,
  })),
}

function each(names: string, read: Read): Record<string, Read> {
  return Object.fromEntries(names.split(' ').map((name) => [name, read]))
}

function optionsOf({ name, args }: ShellCommand): CallOptions {
  const { into = '', valued = '' } = fileRuleOf(name)
  return readOptions(args, { valued: `${into} ${valued}` })
}

const isFetching = (method: string | undefined) =>
  method === undefined || /^(?:GET|HEAD|OPTIONS)$/i.test(method)
const isPersonal = (header: string) =>
  !isPlainHeader(header.split(':')[0]!.trim()) || header.includes(unknownPart)

function readCurl(call: ShellCommand): Connection {
  const given = optionsOf(call)
  const values = (names: string) => optionValues(given, names).map(({ text }) => text)
  const isSending =
    hasOption(
      given,
      `-d --data --data-raw --data-binary --data-ascii --data-urlencode --json --url-query -F --form --form-string -T
       --upload-file -u --user -b --cookie -K --config --oauth2-bearer`.replace(/\s+/g, ' '),
    ) ||
    !isFetching(values('-X --request')[0]) ||
    values('-H --header').some(isPersonal)
  const targets = [...given.operands.map(({ text }) => text), ...values('--url')]
  // These options redirect a request to another host.
  const detours = [
    ...values('-x --proxy --preproxy --socks5 --socks5-hostname --doh-url'),
    ...values('--connect-to').map((text) => text.split(':')[2] ?? ''),
    ...values('--resolve').map((text) => text.split(':').slice(2).join(':')),
  ].filter(Boolean)
  const isHidden = targets.length === 0 && hasOption(given, '-K --config')
  return {
    addresses: isHidden ? [unknownPart] : [...targets, ...detours],
    isSending: isSending || detours.length > 0,
  }
}

function readWget(call: ShellCommand): Connection {
  const given = optionsOf(call)
  const values = (names: string) => optionValues(given, names).map(({ text }) => text)
  const isSending =
    hasOption(given, '--post-data --post-file --body-data --body-file --user --password') ||
    !isFetching(values('--method')[0]) ||
    values('--header').some(isPersonal)
  const isListed = hasOption(given, '-i --input-file')
  const targets = given.operands.map(({ text }) => text)
  return { addresses: isListed ? [...targets, unknownPart] : targets, isSending }
}

/** Reads a call such as `http POST example.com name=Mei`. */
function readHttpie({ args, input }: ShellCommand): Connection {
  const words = args.map(({ text }) => text).filter((text) => !text.startsWith('-'))
  const method = /^[A-Z]+$/.test(words[0] ?? '') ? words.shift() : undefined
  const [address, ...items] = words
  return {
    addresses: address ? [address] : [],
    isSending: !isFetching(method) || items.length > 0 || Boolean(input),
  }
}

const hostOptions = '-p -P -i -l -o -F -J -L -R -D -b -c -e -E -I -m -O -Q -S -w -W'
const socketOptions = '-w -p -s -i -x -X -q -c -e -u --exec --sh-exec'

/** Reads a call of a program such as `nc`. Without input, it only tests the connection. */
function readSocket({ name, args, input }: ShellCommand): Connection {
  const given = readOptions(args, { valued: socketOptions })
  if (hasOption(given, '-l --listen')) return { addresses: [], isSending: false }
  const isProgram = hasOption(given, '-c -e --exec --sh-exec') || name.includes('ftp')
  return { addresses: firstHost(given), isSending: Boolean(input) || isProgram }
}

const firstHost = ({ operands }: CallOptions) => operands.slice(0, 1).map(({ text }) => hostIn(text))

function readSocketOption({ name, args, input }: ShellCommand): Connection {
  const addresses = args.flatMap(({ text }, at) => {
    if (name === 'openssl') return args[at - 1]?.text === '-connect' ? [text] : []
    return /^(?:tcp|udp|openssl|ssl)[46]?(?:-connect|-sendto)?:([^,]+)/i.exec(text)?.[1] ?? []
  })
  return { addresses, isSending: name === 'socat' || Boolean(input) }
}

/** Reads a call that copies files. Only copying to another machine sends data. */
function readCopy(call: ShellCommand): Connection {
  const target = optionsOf(call).operands.at(-1)?.text ?? ''
  const isRemote = /^(?:rsync:\/\/|(?:[^@/:]+@)?[^/:]{2,}:)/.test(target)
  return { addresses: isRemote ? [hostIn(target)] : [], isSending: true }
}

/** Returns the host in an address: "example.com" for `mei@example.com:folder`. */
function hostIn(address: string): string {
  return address
    .replace(/^\w+:\/\//, '')
    .replace(/^[^@/]*@/, '')
    .replace(/[:/].*$/, '')
}
