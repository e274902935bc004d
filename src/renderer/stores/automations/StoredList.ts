import { isRecord, parseJson } from '../../../shared/record'
import { changeSetting, getSetting, setSetting } from '../../storage/settingsDb'

/** A list that a setting holds. */
export class StoredList<Item extends { id: string }> {
  private text: string | null = null
  private items: Item[] = []

  constructor(private readonly key: string) {}

  isThere(): boolean {
    return isList(getSetting(this.key))
  }

  /** The same list for as long as nothing changes. */
  read(): Item[] {
    return this.itemsOf(getSetting(this.key))
  }

  change(edit: (items: Item[]) => Item[]): Promise<void> {
    return changeSetting(this.key, (stored) => {
      if (stored && !isList(stored)) setSetting(`${this.key}_unreadable`, stored)
      return JSON.stringify(edit(this.itemsOf(stored)))
    })
  }

  private itemsOf(text: string | null): Item[] {
    if (text === this.text) return this.items
    const value = parseJson(text)
    this.text = text
    this.items = Array.isArray(value) ? value.filter(isItem<Item>) : []
    return this.items
  }
}

const isList = (text: string | null) => Array.isArray(parseJson(text))
const isItem = <Item>(value: unknown): value is Item => isRecord(value) && typeof value.id === 'string'
