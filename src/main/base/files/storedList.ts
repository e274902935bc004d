import { readJson, writeJson } from './jsonFile'

/** A list in one JSON file: read at the first use, written whole with each change. */
export class StoredList<Item> {
  private items: readonly Item[] = []
  private loaded: Promise<void> | undefined

  constructor(
    private readonly file: string,
    private readonly isItem: (value: unknown) => value is Item,
  ) {}

  async all(): Promise<readonly Item[]> {
    this.loaded ??= readJson(this.file, Array.isArray).then((stored = []) => {
      this.items = stored.filter(this.isItem)
    })
    await this.loaded
    return this.items
  }

  /**
   * `edit` gets the newest list and answers at once, so that two callers can't lose each other's change. The same list
   * is no change. When the file can't be written, nothing has changed.
   */
  async change(edit: (items: readonly Item[]) => readonly Item[]): Promise<void> {
    await this.all()
    const before = this.items
    const edited = edit(before)
    if (edited === before) return
    this.items = edited
    try {
      await writeJson(this.file, edited, { mode: 0o600 })
    } catch (error) {
      if (this.items === edited) this.items = before
      throw error
    }
  }
}
