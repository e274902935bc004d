import { plainWord, unknownPart, type ShellValue } from '../words/ShellWord'
import { readCodeTokens, type CodeLanguage, type CodeToken } from './codeTokens'
import { hostIn, isMark, requestOf } from './requestIn'

const networkModule =
  /^(?:node:)?(?:https?|http2|net|tls|dgram|dns(?:\/promises)?|undici|node-fetch|axios|got|ws|socket|ssl|urllib|requests|httpx|aiohttp|smtplib|ftplib|imaplib|poplib|xmlrpc|IO|LWP|HTTP|Socket)$/
const networkFunction =
  /^(?:fetch|WebSocket|EventSource|XMLHttpRequest|getaddrinfo|gethostby\w+|urlopen|TCPSocket|UDPSocket|fsockopen|curl_init)$/
const importing = /^(?:require|import|from|__import__|import_module|use|getBuiltinModule)$/
const readingFiles = /^(?:read(?!dir)\w*|open|createReadStream|file_get_contents)$/
const readingSystem = /^(?:env|environ|getenv|ENV|userInfo|getuser|getlogin|gethostname)$/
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
    : isCalled(readingFiles) || isCalled(readingSystem)
  if (!isConnecting || !isReading) return []
  const named = tokens.flatMap(({ kind, text }) => {
    const [, host, hostWithPort] = (kind === 'text' && namedHost.exec(text)) || []
    return host ?? hostWithPort ?? []
  })
  const isServer = tokens.some(({ text }) => /^(?:createServer|listen|bind|HTTPServer|TCPServer)$/.test(text))
  const hosts = named.length > 0 ? named : (hostIn(tokens, true) ?? (isServer || isInFile ? [] : unknownPart))
  return [hosts].flat().map((host) => requestOf(host, true))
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
