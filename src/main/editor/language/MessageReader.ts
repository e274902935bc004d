import { isRecord, parseJson, type JsonRecord } from '../../../shared/record'

const headerEnd = '\r\n\r\n'

/** Reads a stream of messages, each with a header that contains its length, as language servers write them. */
export class MessageReader {
  private parts: Buffer[] = []
  private size = 0
  /** The length of the next body; undefined until its header was read. */
  private length?: number

  constructor(
    private readonly name: string,
    private readonly onMessage: (message: JsonRecord) => void,
  ) {}

  read(bytes: Buffer): void {
    this.parts.push(bytes)
    this.size += bytes.length
    for (;;) {
      this.length ??= this.readHeader()
      if (this.length === undefined || this.size < this.length) return
      const body = this.take(this.length)
      this.length = undefined
      this.passOn(body)
    }
  }

  private readHeader(): number | undefined {
    const received = this.take(this.size)
    const end = received.indexOf(headerEnd)
    if (end < 0) {
      this.keep(received)
      return undefined
    }
    const length = /content-length: (\d+)/i.exec(received.toString('latin1', 0, end))?.[1]
    if (length === undefined) console.error(`[LSP:${this.name}] Invalid header, clearing buffer`)
    else this.keep(received.subarray(end + headerEnd.length))
    return length === undefined ? undefined : Number(length)
  }

  private take(count: number): Buffer {
    const received = this.parts.length === 1 ? this.parts[0]! : Buffer.concat(this.parts)
    this.keep(received.subarray(count))
    return received.subarray(0, count)
  }

  private keep(bytes: Buffer): void {
    this.parts = [bytes]
    this.size = bytes.length
  }

  /**
   * Parses and passes on a message. If it is invalid, only its length is logged, because it may contain the user's
   * texts.
   */
  private passOn(body: Buffer): void {
    const message = parseJson(body.toString())
    if (isRecord(message)) this.onMessage(message)
    else console.error(`[LSP:${this.name}] Failed to parse message: ${body.length} bytes`)
  }
}

export function writtenMessage(message: object): Buffer {
  const body = Buffer.from(JSON.stringify(message))
  return Buffer.concat([Buffer.from(`Content-Length: ${body.length}${headerEnd}`), body])
}
