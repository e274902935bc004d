/*
 * Stores passwords as salted PBKDF2 hashes and checks one by deriving it again with the salt and
 * rounds kept beside the hash, so hashes made with another round count stay checkable.
 */
import { pbkdf2, randomBytes, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

export interface PasswordHash {
  salt: string
  rounds: number
  hash: string
}

const derive = promisify(pbkdf2)
const currentRounds = 600_000

export async function hashPassword(password: string): Promise<PasswordHash> {
  const salt = randomBytes(16)
  const hash = await derive(password, salt, currentRounds, 32, 'sha256')
  return { salt: salt.toString('base64'), rounds: currentRounds, hash: hash.toString('base64') }
}

export async function isPasswordCorrect(password: string, stored: PasswordHash): Promise<boolean> {
  const expected = Buffer.from(stored.hash, 'base64')
  const salt = Buffer.from(stored.salt, 'base64')
  const hash = await derive(password, salt, stored.rounds, expected.length, 'sha256')
  // `timingSafeEqual` throws on unequal lengths, hence the derivation of exactly `expected.length`
  // bytes.
  return timingSafeEqual(hash, expected)
}
