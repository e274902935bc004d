import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { hashPassword, isPasswordCorrect, type PasswordHash } from './passwordHash'
import { StoredList } from '../../base/files/storedList'

export interface LocalAccount {
  /**
   * The key of the account's conversations. It starts with "local-", so that it can't be equal to an id from an
   * external service.
   */
  id: string
  username: string
  nickname: string
  avatar: string
  loginMethod: 'password' | 'wechat'
  phone?: string
  createdAt: number
  /** Undefined for accounts that don't use a password. */
  password?: PasswordHash
  /** The id of the account whose invitation code was used for the registration. */
  invitedBy?: string
}

/** Whether the account was created automatically by the page for this installation. */
export const isDeviceAccount = ({ username }: LocalAccount) => /^local_\w{8}$/.test(username)

/** Manages the accounts that are stored on this machine. */
export class LocalAccounts {
  private readonly accounts: StoredList<LocalAccount>

  constructor(userDataFolder: string) {
    this.accounts = new StoredList(join(userDataFolder, 'auth', 'accounts.json'), isAccount)
  }

  all(): Promise<readonly LocalAccount[]> {
    return this.accounts.all()
  }

  async byId(id: string): Promise<LocalAccount | undefined> {
    return (await this.all()).find((account) => account.id === id)
  }

  /** Returns the account if the name and password are correct. */
  async signIn(username: string, password: string): Promise<LocalAccount | undefined> {
    const account = (await this.all()).find((account) => account.username === username)
    const fits = account?.password && (await isPasswordCorrect(password, account.password))
    return fits ? account : undefined
  }

  /** Creates an account. Returns undefined if the name is already used. */
  async register(
    username: string,
    password: string,
    details: Partial<LocalAccount> = {},
  ): Promise<LocalAccount | undefined> {
    if ((await this.all()).some((account) => account.username === username)) return undefined
    return this.add({ username, password: await hashPassword(password), ...details })
  }

  async add(details: Partial<LocalAccount> & { username: string }): Promise<LocalAccount | undefined> {
    const account: LocalAccount = {
      id: `local-${randomUUID()}`,
      nickname: details.username,
      avatar: '',
      loginMethod: 'password',
      createdAt: Date.now(),
      ...details,
    }
    let taken = false
    await this.accounts.change((accounts) => {
      taken = accounts.some(({ username }) => username === account.username)
      return taken ? accounts : [...accounts, account]
    })
    return taken ? undefined : account
  }

  async setPassword(id: string, password: string): Promise<void> {
    await this.update(id, { password: await hashPassword(password) })
  }

  async remove(id: string): Promise<void> {
    await this.accounts.change((accounts) => accounts.filter((account) => account.id !== id))
  }

  async update(
    id: string,
    fields: Partial<Pick<LocalAccount, 'nickname' | 'phone' | 'password'>>,
  ): Promise<void> {
    await this.accounts.change((accounts) =>
      accounts.map((account) => (account.id === id ? { ...account, ...fields } : account)),
    )
  }
}

function isAccount(value: unknown): value is LocalAccount {
  const account = value as Partial<LocalAccount> | null
  return typeof account?.id === 'string' && typeof account.username === 'string'
}
