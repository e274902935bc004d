import { createHmac } from 'node:crypto'
import { isSameSecret } from '../../../base/program/isSameSecret'

const lifetimeSeconds = 30 * 24 * 60 * 60
const header = encode({ alg: 'HS256', typ: 'JWT' })

/** Creates and verifies the tokens of signed-in accounts, which are JSON Web Tokens. */
export class Tokens {
  constructor(private readonly signingKey: string) {}

  issue(accountId: string): string {
    const issuedAt = Math.floor(Date.now() / 1000)
    const signed = `${header}.${encode({ sub: accountId, iat: issuedAt, exp: issuedAt + lifetimeSeconds })}`
    return `${signed}.${this.sign(signed)}`
  }

  /** Returns the account's id if the token is valid and hasn't expired. */
  accountId(token: string): string | undefined {
    const end = token.lastIndexOf('.')
    const signed = token.slice(0, end)
    if (end < 0 || !isSameSecret(token.slice(end + 1), this.sign(signed))) return undefined
    const claims = JSON.parse(Buffer.from(signed.split('.')[1] ?? '', 'base64url').toString()) as Claims
    return claims.exp * 1000 > Date.now() ? claims.sub : undefined
  }

  private sign(text: string): string {
    return createHmac('sha256', this.signingKey).update(text).digest('base64url')
  }
}

interface Claims {
  sub: string
  exp: number
}

function encode(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url')
}
