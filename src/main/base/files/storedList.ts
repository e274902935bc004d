import { readJson, writeJson } from './jsonFile'

/** A list in a JSON file. It is read at first use, and written completely with each change. */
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
   * Changes the list. `edit` receives the newest list and is synchronous, so that two callers can't overwrite each
   * other's change. If it returns the same list, nothing is written. If writing fails, the list stays as it was.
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
