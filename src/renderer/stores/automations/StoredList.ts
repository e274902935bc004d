import { isRecord, parseJson } from '../../../shared/record'
import { currentUserKey } from '../../services/session/currentUserKey'
import { changeSetting, getSetting, setSetting } from '../../storage/settingsDb'

interface Stored {
  id: string
  /** Whose it is. In lists of older versions it is absent, and whoever changes the list first keeps the items. */
  userKey?: string
}

/** A list that a setting holds. The users of this machine share the setting, and each sees only their own items. */
export class StoredList<Item extends Stored> {
  private text: string | null = null
  private userKey = ''
  private items: Item[] = []

  constructor(private readonly key: string) {}

  isThere(): boolean {
    return isList(getSetting(this.key))
  }

  /** The same list for as long as nothing changes. */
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
