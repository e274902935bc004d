const intervalMs = 30

/** Batches streamed text. The first piece is sent immediately, and the following ones are joined at short intervals. */
export class TextBatcher {
  private groupId = ''
  private text = ''
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly send: (text: string, groupId: string) => void) {}

  add(text: string, groupId: string): void {
    if (groupId !== this.groupId) this.flush()
    this.groupId = groupId
    this.text += text
    if (!this.timer) this.sendRegularly()
  }

  /** Sends the waiting text. Called before any other event, to keep the order. */
  flush(): void {
    const { text, groupId } = this
    this.text = ''
    if (text) this.send(text, groupId)
  }

  private sendRegularly = (): void => {
    this.timer = this.text ? setTimeout(this.sendRegularly, intervalMs) : undefined
    this.flush()
  }
}
