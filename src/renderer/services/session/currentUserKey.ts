import { getCurrentUser } from './authSession'

/** Under which the signed-in user's own things are kept on this machine, and those of whoever has not signed in. */
export const currentUserKey = (): string => getCurrentUser()?.id ?? 'anonymous'
