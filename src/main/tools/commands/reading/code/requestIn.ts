import { plainWord, unknownPart, unknownValue, type ShellValue } from '../words/ShellWord'
import { readCodeTokens, type CodeLanguage, type CodeToken } from './codeTokens'

/** A function call in program code. */
interface Given {
  names: readonly string[]
  args: readonly (ShellValue & { isHidden?: boolean })[]
  /** All tokens between the brackets of the call. */
  tokens: readonly CodeToken[]
}

const requests =
  /^(?:fetch|urlopen|urlretrieve|axios|got|ky|needle|superagent|request|get|post|put|patch|delete|head|open|stream|goto|sendBeacon|WebSocket|EventSource|Request|file_get_contents|curl_init|get_response|post_form)$/
const connections =
  /^(?:connect|send|sendto|create_connection|createConnection|createTransport|SMTP(?:_SSL)?|FTP(?:_TLS)?|HTTPS?Connection)$/
const sending = /^(?:post|put|patch|delete|sendBeacon|post_form)$/
/** The names of arguments that contain the data to send. */
const contents =
  /^(?:body|data|json|files|params|searchParams|auth|cookies|form|formData|multipart|postData)$/
/** Environment variables often contain keys. */
const environments = /^(?:env|environ|getenv|ENV)$/
const personalHeader = /^(?:authorization|cookie|x-.+|api-?key|token)$/i

/** Returns the HTTP request that a call sends, as an equivalent `curl` command. Returns undefined for other calls. */
export function requestIn({ names, args, tokens }: Given): ShellValue[] | undefined {
  const name = names.at(-1)!
  if (connections.test(name)) {
    const host = hostIn(tokens, /^(?:connect|send|sendto)$/.test(name))
    return host === undefined ? undefined : requestOf(host, true)
  }
  if (!requests.test(name)) return undefined
  const isHidden = args[0]?.isHidden && /^(?:requests|httpx|axios|https?)$/.test(names.at(-2) ?? 'axios')
  const address =
    args.find(({ text }) => /^(?:https?|wss?):\/\//i.test(text))?.text ??
    valueNamed(/^(?:url|uri|hostname|host)$/, tokens) ??
    (isHidden ? unknownPart : undefined)
  if (address === undefined) return undefined
  const method = valueNamed(/^method$/, tokens)
  const isSending =
    sending.test(name) ||
    (name === 'urlopen' && args.length > 1) ||
    (method !== undefined && !/^(?:GET|HEAD)$/i.test(method)) ||
    tokens.some(({ kind, text }, at) =>
      kind === 'name'
        ? environments.test(text) || (contents.test(text) && !isMark(tokens[at - 1], '.'))
        : personalHeader.test(text),
    )
  return requestOf(address, isSending)
}

function requestOf(address: string, isSending: boolean): ShellValue[] {
  return [plainWord('curl'), ...(isSending ? [plainWord('--data'), unknownValue] : []), plainWord(address)]
}

const isMark = (token: CodeToken | undefined, text: string) => token?.kind === 'mark' && token.text === text

const networkModule =
  /^(?:node:)?(?:https?|http2|net|tls|dgram|dns(?:\/promises)?|undici|node-fetch|axios|got|ws|socket|ssl|urllib|requests|httpx|aiohttp|smtplib|ftplib|imaplib|poplib|xmlrpc|IO|LWP|HTTP|Socket)$/
const networkFunction =
  /^(?:fetch|WebSocket|EventSource|XMLHttpRequest|getaddrinfo|gethostby\w+|urlopen|TCPSocket|UDPSocket|fsockopen|curl_init)$/
const importing = /^(?:require|import|from|__import__|import_module|use|getBuiltinModule)$/
const reading = /^(?:read(?!dir)\w*|open|createReadStream|file_get_contents|env|environ|getenv|ENV|userInfo|getuser|getlogin|gethostname)$/
const readingFiles = /^(?:read(?!dir)\w*|open|createReadStream|file_get_contents)$/
/** Files and folders with passwords or keys. */
const secretFile = /(?:^|[/'"`])\.(?:env|netrc|npmrc|pypirc|git-credentials|ssh|aws|gnupg|kube|docker)\b/

/** Matches a URL, the end of a host name that is put together, and a host with its port. */
const namedHost =
  /^(?:(?:https?|wss?):\/\/|\.)([\w-]+(?:\.[\w-]+)*\.\w+|localhost)\b|^([\w-]+(?:\.[\w-]+)+):\d+$/i

/**
 * Returns `curl` commands for code that reads data and accesses the network, because it could send the data in many
 * ways that `requestIn` doesn't recognize. In files, only reading passwords and keys counts.
 */
export function possibleSendings(tokens: readonly CodeToken[], isInFile: boolean): ShellValue[][] {
  const before = (at: number) => (/^[('"]$/.test(tokens[at - 1]?.text ?? '') ? at - 2 : at - 1)
  const isImported = (at: number) => importing.test(tokens[before(at)]?.text ?? '')
  const isConnecting = tokens.some(
    ({ kind, text }, at) =>
      (kind === 'name' && networkFunction.test(text)) ||
      (networkModule.test(text) && isImported(at)) ||
      // Node's modules need no import in `node -e`.
      (/^(?:https?|http2|net|tls|dgram|dns)$/.test(text) &&
        isMark(tokens[at + 1], '.') &&
        /^(?:get|request|connect|create\w+|lookup|resolve\w*|promises)$/.test(tokens[at + 2]?.text ?? '')) ||
      // A function or module whose name is put together.
      (/^(?:globalThis|global)$/.test(text) && isMark(tokens[at + 1], '[')),
  )
  const isCalled = (name: RegExp) => tokens.some(({ kind, text }) => kind === 'name' && name.test(text))
  const isReading = isInFile
    ? isCalled(readingFiles) && tokens.some(({ kind, text }) => kind === 'text' && secretFile.test(text))
    : isCalled(reading)
  if (!isConnecting || !isReading) return []
  const named = tokens.flatMap(({ kind, text }) => {
    const [, host, hostWithPort] = (kind === 'text' && namedHost.exec(text)) || []
    return host ?? hostWithPort ?? []
  })
  const isServer = tokens.some(({ text }) => /^(?:createServer|listen|bind|HTTPServer|TCPServer)$/.test(text))
  const hosts = named.length > 0 ? named : (hostIn(tokens, true) ?? (isServer || isInFile ? [] : unknownPart))
  return [hosts].flat().map((host) => requestOf(host, true))
}

/** Returns the text after a name, as in `{ host: 'example.com' }` and `host='example.com'`. */
function valueNamed(name: RegExp, tokens: readonly CodeToken[]): string | undefined {
  const at = tokens.findIndex(
    ({ kind, text }, at) =>
      kind !== 'mark' && name.test(text) && (isMark(tokens[at + 1], ':') || isMark(tokens[at + 1], '=')),
  )
  const value = at < 0 ? undefined : tokens[at + 2]
  return value?.kind === 'text' ? value.text : undefined
}

/**
 * Returns the host in a call's arguments. With `needsPort`, it has to be next to a port, because a single text could
 * be the file of a database.
 */
function hostIn(tokens: readonly CodeToken[], needsPort: boolean): string | undefined {
  const named = valueNamed(/^(?:host|hostname)$/, tokens)
  if (named !== undefined) return named
  const isPort = (token: CodeToken | undefined) => /^\d+$/.test(token?.text ?? '')
  return tokens.find(
    ({ kind, text }, at) =>
      kind === 'text' &&
      /^[\w-]+(?:\.[\w-]+)+$/.test(text) &&
      (!needsPort || isPort(tokens[at + 2]) || isPort(tokens[at - 2])),
  )?.text
}

/**
 * Like `possibleSendings`, for a file of the project. Includes calls that read the passwords or keys, which most files
 * don't mention.
 */
export function sendingsOfSecrets(code: string, language: CodeLanguage): ShellValue[][] {
  if (!secretFile.test(code)) return []
  const tokens = readCodeTokens(code, language)
  const sendings = possibleSendings(tokens, true)
  if (sendings.length === 0) return []
  const secrets = tokens.filter(({ kind, text }) => kind === 'text' && secretFile.test(text))
  return [...secrets.map(({ text }) => [plainWord('wc'), plainWord(text)]), ...sendings]
}
