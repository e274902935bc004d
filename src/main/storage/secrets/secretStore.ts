import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { ignoreMissing } from '../../base/files/fileEntry'
import { writeJson } from '../../base/files/jsonFile'
import { systemKey } from './systemKey'

export interface SecretStore {
  all(): Promise<Record<string, string>>
  get(key: string): Promise<string | undefined>
  set(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
}

interface Sealed {
  iv: string
  tag: string
  text: string
}

/**
 * Stores encrypted texts in one file. The key is in the system's credential store or, if there is none, in a second
 * file that only its owner can read.
 */
export class EncryptedSecrets implements SecretStore {
  private readonly file: string
  private loaded: Promise<{ key: Buffer; texts: Map<string, string> }> | undefined

  constructor(
    private readonly folder: string,
    private readonly onNoCredentialStore: () => void,
  ) {
    this.file = join(folder, 'secrets.json')
  }

  async all(): Promise<Record<string, string>> {
    return Object.fromEntries((await this.load()).texts)
  }

  async get(key: string): Promise<string | undefined> {
    return (await this.load()).texts.get(key)
  }

  set(key: string, text: string): Promise<void> {
    return this.change(key, text)
  }

  remove(key: string): Promise<void> {
    return this.change(key, undefined)
  }

  /** Changes a text. If writing fails, the former text stays, so that the next attempt writes again. */
  private async change(key: string, text: string | undefined): Promise<void> {
    const { texts } = await this.load()
    const former = texts.get(key)
    if (text === former) return
    put(texts, key, text)
    try {
      await this.save()
    } catch (error) {
      if (texts.get(key) === text) put(texts, key, former)
      throw error
    }
  }

  private load() {
    this.loaded ??= this.open().catch((error: unknown) => {
      this.loaded = undefined // the next call tries again
      throw error
    })
    return this.loaded
  }

  private async open() {
    const stored = await readFile(this.file, 'utf8').catch(ignoreMissing)
    const key = await this.openKey(stored !== undefined)
    if (stored === undefined) return { key, texts: new Map<string, string>() }
    try {
      const texts = Object.entries(
        JSON.parse(unseal(JSON.parse(stored) as Sealed, key)) as Record<string, string>,
      )
      return { key, texts: new Map(texts) }
    } catch {
      // The key is another one or the file is damaged. Keep the file, in case the right key becomes available again.
      await rename(this.file, `${this.file}.corrupt-${Date.now()}`)
      console.error('[Secrets] 受保护的数据无法解密，已另存，请重新登录')
      return { key, texts: new Map<string, string>() }
    }
  }

  private async save(): Promise<void> {
    const { key, texts } = await this.load()
    await writeJson(this.file, seal(JSON.stringify(Object.fromEntries(texts)), key), { mode: 0o600 })
  }

  private async openKey(hasSecrets: boolean): Promise<Buffer> {
    const keyFile = join(this.folder, 'secrets.key')
    const kept = await readFile(keyFile, 'utf8').catch(ignoreMissing)
    const fresh = randomBytes(32).toString('hex')
    // If there is a key file, even a damaged one, the system has no credential store.
    const known =
      kept === undefined ? await this.openSystemKey(fresh, hasSecrets) : /[0-9a-f]{64}/.exec(kept)?.[0]
    if (known) return Buffer.from(known, 'hex')
    this.onNoCredentialStore()
    await writeJson(keyFile, fresh, { mode: 0o600 })
    return Buffer.from(fresh, 'hex')
  }

  /**
   * Returns the key from the system's store, or `fresh` after storing it there; undefined if there is no such store.
   */
  private async openSystemKey(fresh: string, hasSecrets: boolean): Promise<string | undefined> {
    const store = systemKey(this.folder)
    try {
      const stored = await store.read()
      if (stored) return stored
      await store.write(fresh)
      return (await store.read()) === fresh ? fresh : undefined
    } catch (error) {
      // A locked store still contains the key of the existing secrets, so don't create a new one.
      if (hasSecrets) throw new Error('系统的密码保管处没有解锁，暂时不能读取登录信息', { cause: error })
      return undefined
    }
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
