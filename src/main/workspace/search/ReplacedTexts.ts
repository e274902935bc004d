import { textVersion } from '../files/textVersion'
import { saveText } from '../history/saveText'

/** If the texts are longer than this in total, the replacement can't be undone. */
const mostCharacters = 50_000_000

/** The former texts of the files that one replacement has changed. */
export class ReplacedTexts {
  private texts: { path: string; before: string; version: string }[] = []
  private characters = 0

  keep(path: string, before: string, after: string): void {
    this.characters += before.length
    if (this.characters > mostCharacters) this.texts = []
    else this.texts.push({ path, before, version: textVersion(after) })
  }

  /** Restores the texts. A file that has changed since is left as it is and counts as an error. */
  async restore(): Promise<{ restoredCount: number; errorCount: number }> {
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
