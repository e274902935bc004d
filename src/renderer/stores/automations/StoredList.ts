import { isRecord, parseJson } from '../../../shared/record'
import { currentUserKey } from '../../services/session/currentUserKey'
import { changeSetting, getSetting, setSetting } from '../../storage/settingsDb'

interface Stored {
  id: string
  /**
   * The user who owns the item. Items of older versions have none
   * and are assigned to the first user who changes the list.
   */
  userKey?: string
}

/**
 * A list that is stored in a setting. All users of this
 * computer share the setting, but see only their own items.
 */
export class StoredList<Item extends Stored> {
  private text: string | null = null
  private userKey = ''
  private items: Item[] = []

  constructor(private readonly key: string) {}

  isThere(): boolean {
    return isList(getSetting(this.key))
  }

  /** Returns the same array until something changes. */
  read(): Item[] {
    const text = getSetting(this.key)
    const userKey = currentUserKey()
    if (text === this.text && userKey === this.userKey) return this.items
    this.text = text
    this.userKey = userKey
    this.items = itemsIn<Item>(text).filter(isOwn)
    return this.items
  }

  change(edit: (items: Item[]) => Item[]): Promise<void> {
    return changeSetting(this.key, (stored) => {
      if (stored && !isList(stored)) setSetting(`${this.key}_unreadable`, stored)
      const items = itemsIn<Item>(stored)
      const own = edit(items.filter(isOwn)).map((item) => ({ ...item, userKey: currentUserKey() }))
      return JSON.stringify([...own, ...items.filter((item) => !isOwn(item))])
    })
  }
}

const isOwn = ({ userKey }: Stored) => userKey === undefined || userKey === currentUserKey()
const isList = (text: string | null) => Array.isArray(parseJson(text))
const isItem = <Item>(value: unknown): value is Item => isRecord(value) && typeof value.id === 'string'

function itemsIn<Item>(text: string | null): Item[] {
  const value = parseJson(text)
  return Array.isArray(value) ? value.filter(isItem<Item>) : []
}
