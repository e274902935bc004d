import { useSyncExternalStore } from 'react'
import { onProtectedChange } from '../../storage/protectedStorage'
import { peekCurrentUser } from './userSession'

/** The signed-in user as a component shows it: follows sign-in, sign-out and changes of the profile in any window. */
export const useCurrentUser = () => useSyncExternalStore(onProtectedChange, peekCurrentUser)
