import { textVersion } from '../files/textVersion'
import { saveText } from '../history/saveText'

/** Of more letters, the replacement can't be taken back. */
const mostLetters = 50_000_000

/** What the files of one replacement held before it. */
export class ReplacedTexts {
  private texts: { path: string; before: string; version: string }[] = []
  private letters = 0

  keep(path: string, before: string, after: string): void {
    this.letters += before.length
    if (this.letters > mostLetters) this.texts = []
    else this.texts.push({ path, before, version: textVersion(after) })
  }

  /** A file that has changed since stays as it is, and counts as an error. */
  async putBack(): Promise<{ restoredCount: number; errorCount: number }> {
    let restoredCount = 0
    const texts = this.texts.splice(0)
    for (const { path, before, version } of texts)
      restoredCount += await saveText(path, before, version).then(
        () => 1,
        () => 0,
      )
    return { restoredCount, errorCount: texts.length - restoredCount }
  }
}
