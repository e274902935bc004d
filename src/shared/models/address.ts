import { modelServices, type Protocol } from './services'

/** Where a model service answers. */
export interface ServiceAddress {
  /** Without the path of a single operation. */
  baseUrl: string
  /** How to speak there, as far as the address tells. */
  protocol?: Protocol
}

/** What follows the base address in the documents that people copy from. */
const operation =
  /\/(?:chat\/completions|completions|responses|embeddings|models|(messages)|(api\/(?:chat|generate|tags|version)))\/*$/

/**
 * Reads an address as people type or copy it: without its scheme, in full-width signs, inside a command, with or
 * without `/v1`, or with the path of an operation. Undefined for what is no address.
 */
export function readAddress(text: string): ServiceAddress | undefined {
  const url = urlIn(withDots(text.normalize('NFKC')))
  if (!url) return undefined
  const [ending = '', anthropic, ollama] = operation.exec(url.pathname) ?? []
  const path = url.pathname.slice(0, url.pathname.length - ending.length).replace(/\/+$/, '')
  const service = modelServices.find(({ baseUrl }) => baseUrl && new URL(baseUrl).host === url.host)
  const { origin } = service ? new URL(service.baseUrl) : url // theirs keeps a key unread
  const isAnthropic = anthropic || /\/anthropic(?:\/v1)?$/.test(path) // many services offer this form beside their own
  const isOllama = ollama || url.port === '11434' // its own port, on whatever machine
  return {
    baseUrl: service && !path ? service.baseUrl : origin + path,
    protocol: isAnthropic ? 'anthropic' : isOllama ? 'ollama' : service?.protocol,
  }
}

/** An input method writes the dots of a machine's name as full stops. */
function withDots(text: string): string {
  return text.replace(/^\s*(?:https?:\/\/)?[^/\s]+/i, (host) => host.replace(/。(?=\w)/g, '.'))
}

function urlIn(text: string): URL | undefined {
  const written = /https?:\/\/[^\s"'<>，。；、)]+/i.exec(text)?.[0] ?? withScheme(text.trim())
  return written && URL.canParse(written) ? new URL(written) : undefined
}

/** A machine of one's own is seldom reached with https. */
function withScheme(text: string): string | undefined {
  const host = /^(localhost|\[[\da-f:]+\]|[\w-]+(?:\.[\w-]+)+|[\w-]+(?=:\d))(?::\d+)?(?:\/\S*)?$/i.exec(
    text,
  )?.[1]
  if (!host) return undefined
  const isNear = /^[^.]+$|^[\d.]+$|\.(?:local|lan|internal)$/i.test(host)
  return `${isNear ? 'http' : 'https'}://${text}`
}

/** Where else a service of the usual protocol may answer: most do so under /v1, and their users leave it out. */
export function versionedAddress(baseUrl: string): string | undefined {
  return /\/v\d/.test(new URL(baseUrl).pathname) ? undefined : `${baseUrl.replace(/\/+$/, '')}/v1`
}

/** A key as it is pasted: with blanks, quotes or the name of its header around it. */
export function readKey(text: string): string {
  return text
    .normalize('NFKC')
    .replace(/^\s*(?:authorization:)?\s*(?:bearer\s)?/i, '')
    .replace(/[\s"'`“”‘’]/g, '')
}
