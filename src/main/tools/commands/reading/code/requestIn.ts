import { plainWord, unknownPart, unknownValue, type ShellValue } from '../words/ShellWord'
import type { CodeToken } from './codeTokens'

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

/** Returns the `curl` command for a request to an address. */
export function requestOf(address: string, isSending: boolean): ShellValue[] {
  return [plainWord('curl'), ...(isSending ? [plainWord('--data'), unknownValue] : []), plainWord(address)]
}

export const isMark = (token: CodeToken | undefined, text: string) =>
  token?.kind === 'mark' && token.text === text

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
export function hostIn(tokens: readonly CodeToken[], needsPort: boolean): string | undefined {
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
