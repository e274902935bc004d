import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'

const maxFileBytes = 50_000

/**
 * Returns the hidden file of a folder, such as `.env`, of which a URL contains a password or key. A model that was
 * misled by a text could pass one on in this way.
 */
export function findSentSecret(address: string, folder: string): string | undefined {
  const sent = plain(decoded(address))
  return hiddenFilesIn(folder).find((path) =>
    secretsIn(readSmallFile(path)).some((secret) => sent.includes(plain(secret))),
  )
}

function hiddenFilesIn(folder: string): string[] {
  try {
    const names = readdirSync(folder).filter((name) => name.startsWith('.') && !name.startsWith('.git'))
    return names.map((name) => join(folder, name))
  } catch {
    return [] // the folder doesn't exist
  }
}

function readSmallFile(path: string): string {
  const found = entryAt(path)
  if (!found?.isFile() || found.size > maxFileBytes) return ''
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return '' // it isn't readable for the model either
  }
}

/** Returns the passwords and keys in lines such as `API_KEY=…`, and those in URLs. Ordinary words don't count. */
function secretsIn(text: string): string[] {
  const lines = text.matchAll(/^.*(?:key|secret|token|pass|pwd|auth|credential)\w*["']?\s*[=:]\s*(.+)$/gim)
  const logins = text.matchAll(/:\/\/[^\s:/@]*:([^\s@]+)@/g)
  return [...lines, ...logins]
    .map(([, value = '']) => value.trim().replace(/^(["'])(.*)\1.*$/, '$2'))
    .filter((value) => plain(value).length >= 6 && /[^a-z]/.test(value))
}

/** Returns a URL without escapes, followed by the texts that its parts encode. */
function decoded(address: string): string {
  const text = address.replace(/(?:%[\da-f]{2})+/gi, (escaped) => {
    return Buffer.from(escaped.replaceAll('%', ''), 'hex').toString()
  })
  const parts = text.split(/[^\w+=-]|[?&]\w+=/).filter((part) => part.length >= 8)
  return [text, ...parts.flatMap((part) => [Buffer.from(part, 'base64'), Buffer.from(part, 'hex')])].join(
    '\n',
  )
}

/** Removes what is often left out or changed on the way, as in host names. */
const plain = (text: string): string => text.toLowerCase().replace(/[\W_]/g, '')
