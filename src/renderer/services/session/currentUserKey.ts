import { getCurrentUser } from './authSession'

/** Returns the part of storage keys that separates users: the signed-in user's id, or "anonymous". */
export const currentUserKey = (): string => getCurrentUser()?.id ?? 'anonymous'
