const mark =
  /【步骤完成】\s*\d+[^\S\n]*\n?|【评估】\s*[:：]?\s*(?:YES|NO)\b[^\S\n]*\n?|【(?:理由|剩余)】[^\S\n]*/gi
/** What the next piece may make a mark, or the rest of one. */
const maybeMark =
  /【[^】\s]{0,4}$|【(?:步骤完成|评估)】\s*[:：]?\s*(?:\d*|Y|YE|YES|N|NO)[^\S\n]*$|【(?:理由|剩余)】[^\S\n]*$/i

/** Keeps the marks from the user by which a model tells the loop how far it is, while the answer comes in pieces. */
export class MarkFilter {
  private rest = ''

  add(piece: string): string {
    const text = this.rest + piece
    const start = text.search(maybeMark)
    const end = start < 0 ? text.length : start
    this.rest = text.slice(end)
    return text.slice(0, end).replace(mark, '')
  }

  end(): string {
    const last = this.rest.replace(mark, '')
    this.rest = ''
    return last
  }
}
