import { createHmac } from 'node:crypto'
import { isSameSecret } from '../../../base/program/isSameSecret'

const lifetimeSeconds = 30 * 24 * 60 * 60
const header = encode({ alg: 'HS256', typ: 'JWT' })

/** Creates and verifies the tokens of signed-in accounts, which are JSON Web Tokens. */
export class Tokens {
  hasIssued = false

  /** New tokens are signed with the first key. Those signed with the others stay valid. */
  constructor(public signingKeys: readonly string[]) {}

  issue(accountId: string): string {
    this.hasIssued = true
    const issuedAt = Math.floor(Date.now() / 1000)
    const signed = `${header}.${encode({ sub: accountId, iat: issuedAt, exp: issuedAt + lifetimeSeconds })}`
    return `${signed}.${sign(signed, this.signingKeys[0])}`
  }

  /** Returns the account's id if the token is valid and hasn't expired. */
  accountId(token: string): string | undefined {
    const end = token.lastIndexOf('.')
    const signed = token.slice(0, end)
    const signature = token.slice(end + 1)
    if (end < 0 || !this.signingKeys.some((key) => isSameSecret(signature, sign(signed, key))))
      return undefined
    const claims = JSON.parse(Buffer.from(signed.split('.')[1] ?? '', 'base64url').toString()) as Claims
    return claims.exp * 1000 > Date.now() ? claims.sub : undefined
  }
}

function sign(text: string, key = ''): string {
  return createHmac('sha256', key).update(text).digest('base64url')
}

interface Claims {
  sub: string
  exp: number
}

function encode(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url')
}
