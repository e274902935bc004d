import { modelServices, type Protocol } from './services'

/** The address of a model service. */
export interface ServiceAddress {
  /** The address without the path of an operation such as `/chat/completions`. */
  baseUrl: string
  /** The protocol, if it can be told from the address. */
  protocol?: Protocol
}

/** Paths of operations, which documentation often includes in the address. */
const operation =
  /\/(?:chat\/completions|completions|responses|embeddings|models|(messages)|(api\/(?:chat|generate|tags|version)))\/*$/

/**
 * Parses an address as people type or copy it: without scheme, with full-width characters, inside a command, with or
 * without `/v1`, or with the path of an operation. Returns undefined when the text has no address.
 */
export function readAddress(text: string): ServiceAddress | undefined {
  const url = urlIn(withDots(text.normalize('NFKC')))
  if (!url) return undefined
  const [ending = '', anthropic, ollama] = operation.exec(url.pathname) ?? []
  const path = url.pathname.slice(0, url.pathname.length - ending.length).replace(/\/+$/, '')
  const service = modelServices.find(({ baseUrl }) => baseUrl && new URL(baseUrl).host === url.host)
  // The service's own address uses https, which protects the key.
  const { origin } = service ? new URL(service.baseUrl) : url
  // Many services also offer the Anthropic protocol under such a path.
  const isAnthropic = anthropic || /\/anthropic(?:\/v1)?$/.test(path)
  const isOllama = ollama || url.port === '11434' // Ollama's default port
  return {
    baseUrl: service && !path ? service.baseUrl : origin + path,
    protocol: isAnthropic ? 'anthropic' : isOllama ? 'ollama' : service?.protocol,
  }
}

/** Replaces the Chinese full stops that an input method writes for the dots of a host name. */
function withDots(text: string): string {
  return text.replace(/^\s*(?:https?:\/\/)?[^/\s]+/i, (host) => host.replace(/。(?=\w)/g, '.'))
}

function urlIn(text: string): URL | undefined {
  const written = /https?:\/\/[^\s"'<>，。；、)]+/i.exec(text)?.[0] ?? withScheme(text.trim())
  return written && URL.canParse(written) ? new URL(written) : undefined
}

/** Adds the missing scheme: http for local machines, which rarely have https, else https. */
function withScheme(text: string): string | undefined {
  const host = /^(localhost|\[[\da-f:]+\]|[\w-]+(?:\.[\w-]+)+|[\w-]+(?=:\d))(?::\d+)?(?:\/\S*)?$/i.exec(
    text,
  )?.[1]
  if (!host) return undefined
  const isNear = /^[^.]+$|^[\d.]+$|\.(?:local|lan|internal)$/i.test(host)
  return `${isNear ? 'http' : 'https'}://${text}`
}

/** Returns the address with `/v1`, which users often leave out; undefined when it has a version already. */
export function versionedAddress(baseUrl: string): string | undefined {
  return /\/v\d/.test(new URL(baseUrl).pathname) ? undefined : `${baseUrl.replace(/\/+$/, '')}/v1`
}

/** Cleans a pasted API key from blanks, quotes and the name of its header. */
export function readKey(text: string): string {
  return text
    .normalize('NFKC')
    .replace(/^\s*(?:authorization:)?\s*(?:bearer\s)?/i, '')
    .replace(/[\s"'`“”‘’]/g, '')
}
