import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { ignoreMissing } from '../../base/files/fileEntry'
import { writeJson } from '../../base/files/jsonFile'
import { withTimeout } from '../../base/processes/withTimeout'
import { writeStartupLog } from '../../base/program/startupLog'
import { systemKey } from './systemKey'

export interface SecretStore {
  /** Returns all texts. Waits until the stored ones can be read, which may need a password from the user. */
  all(): Promise<Record<string, string>>
  /** Rejects if the stored texts can't be read now. */
  get(key: string): Promise<string | undefined>
  /** While the stored texts can't be read, the change applies to this run, and is stored once they can. */
  set(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
}

interface Sealed {
  iv: string
  tag: string
  text: string
  /** Identifies the key in the system's credential store, if the file has replaced an unreadable one. */
  keyId?: string
}

interface Opened {
  key: Buffer
  keyId?: string
  texts: Map<string, string>
}

/** The system may ask the user for a password. Callers wait for the answer only this long. */
const longestWaitMs = 2000

/**
 * Stores encrypted texts in one file. The key is in the system's credential store or, if there is none, in a second
 * file that only its owner can read.
 */
export class EncryptedSecrets implements SecretStore {
  private readonly file: string
  private opened: Opened | undefined
  /** The last attempt to open the file, and the same with a limited waiting time. */
  private attempt: { result: Promise<void>; soon: Promise<unknown> } | undefined
  private markReadable = (_opened: Opened) => {}
  private readonly readable = new Promise<Opened>((resolve) => (this.markReadable = resolve))
  /** Changes that were made while the file could not be read. Removed texts are undefined. */
  private readonly unstored = new Map<string, string | undefined>()

  constructor(
    private readonly folder: string,
    private readonly onNoCredentialStore: () => void,
  ) {
    this.file = join(folder, 'secrets.json')
  }

  async all(): Promise<Record<string, string>> {
    void this.whenOpened()
    return Object.fromEntries((await this.readable).texts)
  }

  /** Returns the texts that can be read now, and whether these are all. */
  async readableNow(): Promise<{ texts: Record<string, string>; isComplete: boolean }> {
    const opened = await this.whenOpened()
    const texts = opened?.texts ?? new Map(this.unstored)
    const entries = [...texts].filter((entry): entry is [string, string] => entry[1] !== undefined)
    return { texts: Object.fromEntries(entries), isComplete: opened !== undefined || !existsSync(this.file) }
  }

  async get(key: string): Promise<string | undefined> {
    const opened = await this.whenOpened()
    if (opened) return opened.texts.get(key)
    if (this.unstored.has(key)) return this.unstored.get(key)
    throw new Error('系统的密码保管处没有解锁，暂时不能读取登录信息和模型密钥')
  }

  set(key: string, text: string): Promise<void> {
    return this.change(key, text)
  }

  remove(key: string): Promise<void> {
    return this.change(key, undefined)
  }

  /** Tries again to open the file. Rejects if the system still doesn't provide its key. */
  openAgain(): Promise<void> {
    if (this.opened) return Promise.resolve()
    return this.startAttempt().result
  }

  /** Continues with a new file, and keeps the unreadable one under another name. */
  async replaceUnreadable(): Promise<void> {
    if (this.opened) return
    await rename(this.file, `${this.file}.locked-${Date.now()}`).catch(ignoreMissing)
    const keyId = randomBytes(4).toString('hex') // the key of the former file must not be overwritten
    const opened = {
      key: await this.openKey({ keyId, isNew: true }),
      keyId,
      texts: new Map<string, string>(),
    }
    await this.save(opened)
    await this.finishOpening(opened)
  }

  /** Changes a text. If writing fails, the former text stays, so that the next attempt writes again. */
  private async change(key: string, text: string | undefined): Promise<void> {
    const opened = await this.whenOpened()
    if (!opened) return void this.unstored.set(key, text)
    const { texts } = opened
    const former = texts.get(key)
    if (text === former) return
    put(texts, key, text)
    try {
      await this.save(opened)
    } catch (error) {
      if (texts.get(key) === text) put(texts, key, former)
      throw error
    }
  }

  /** Returns the opened file; undefined if that fails, or takes long because the system asks the user first. */
  private async whenOpened(): Promise<Opened | undefined> {
    if (!this.opened) await (this.attempt ?? this.startAttempt()).soon
    return this.opened
  }

  private startAttempt() {
    const result = this.open().then((opened) => this.finishOpening(opened))
    const settled = result.catch((error: unknown) => {
      writeStartupLog('SECRETS', error)
      if (!existsSync(this.file)) this.attempt = undefined // a new file could not be written; the next call tries again
    })
    return (this.attempt = { result, soon: withTimeout(settled, longestWaitMs) })
  }

  private async finishOpening(opened: Opened): Promise<void> {
    if (this.opened) return // another attempt was faster
    this.opened = opened
    for (const [key, text] of this.unstored) put(opened.texts, key, text)
    if (this.unstored.size > 0) await this.save(opened).catch(() => {}) // the error is logged; the next change tries again
    this.unstored.clear()
    this.markReadable(opened)
  }

  private async open(): Promise<Opened> {
    const stored = await readFile(this.file, 'utf8').catch(ignoreMissing)
    const sealed = stored === undefined ? undefined : parseSealed(stored)
    const keyId = sealed?.keyId
    const key = await this.openKey({ keyId, isNew: stored === undefined })
    if (stored === undefined) return { key, texts: new Map() }
    try {
      const texts = Object.entries(JSON.parse(unseal(sealed!, key)) as Record<string, string>)
      return { key, keyId, texts: new Map(texts) }
    } catch {
      // The key is another one or the file is damaged. Keep the file, in case the right key becomes available again.
      await rename(this.file, `${this.file}.corrupt-${Date.now()}`)
      console.error('[Secrets] 受保护的数据无法解密，已另存，请重新登录')
      return { key, keyId, texts: new Map() }
    }
  }

  private async save({ key, keyId, texts }: Opened): Promise<void> {
    const sealed = { ...seal(JSON.stringify(Object.fromEntries(texts)), key), keyId }
    await writeJson(this.file, sealed, { mode: 0o600 })
  }

  private async openKey(file: { keyId?: string; isNew: boolean }): Promise<Buffer> {
    const keyFile = join(this.folder, 'secrets.key')
    const kept = await readFile(keyFile, 'utf8').catch(ignoreMissing)
    const fresh = randomBytes(32).toString('hex')
    // If there is a key file, even a damaged one, the system has no credential store.
    const known = kept === undefined ? await this.openSystemKey(fresh, file) : /[0-9a-f]{64}/.exec(kept)?.[0]
    if (known) return Buffer.from(known, 'hex')
    this.onNoCredentialStore()
    await writeJson(keyFile, fresh, { mode: 0o600 })
    return Buffer.from(fresh, 'hex')
  }

  /**
   * Returns the key from the system's store, or `fresh` after storing it there; undefined if there is no such store.
   */
  private async openSystemKey(
    fresh: string,
    { keyId, isNew }: { keyId?: string; isNew: boolean },
  ): Promise<string | undefined> {
    const store = systemKey(keyId ? `${this.folder}#${keyId}` : this.folder)
    try {
      const stored = await store.read()
      if (stored) return stored
      // The user may have cancelled the system's question. A new key would then replace the right one.
      if (!isNew) throw new Error('the credential store has returned no key')
      await store.write(fresh)
      return (await store.read()) === fresh ? fresh : undefined
    } catch (error) {
      if (!isNew) throw new Error('系统的密码保管处没有解锁，或者打不开', { cause: error })
      return undefined
    }
  }
}

function parseSealed(text: string): Sealed | undefined {
  try {
    return JSON.parse(text) as Sealed
  } catch {
    return undefined
  }
}

function put(texts: Map<string, string>, key: string, text: string | undefined): void {
  if (text === undefined) texts.delete(key)
  else texts.set(key, text)
}

function seal(text: string, key: Buffer): Sealed {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return {
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    text: sealed.toString('base64'),
  }
}

function unseal(sealed: Sealed, key: Buffer): string {
  const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(sealed.iv, 'base64'))
  decipher.setAuthTag(Buffer.from(sealed.tag, 'base64'))
  return Buffer.concat([decipher.update(Buffer.from(sealed.text, 'base64')), decipher.final()]).toString(
    'utf8',
  )
}
