const joinedMs = 30

/** Running texts, however fast they come: the first piece goes out at once, those that follow within a moment together. */
export class TextPieces {
  private groupId = ''
  private text = ''
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly send: (text: string, groupId: string) => void) {}

  add(text: string, groupId: string): void {
    if (groupId !== this.groupId) this.flush()
    this.groupId = groupId
    this.text += text
    if (!this.timer) this.sendEveryMoment()
  }

  /** Whatever else is told comes after the text before it. */
  flush(): void {
    const { text, groupId } = this
    this.text = ''
    if (text) this.send(text, groupId)
  }

  private sendEveryMoment = (): void => {
    this.timer = this.text ? setTimeout(this.sendEveryMoment, joinedMs) : undefined
    this.flush()
  }
}
