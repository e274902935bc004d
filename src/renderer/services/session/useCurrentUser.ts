import { useSyncExternalStore } from 'react'
import { onProtectedChange } from '../../storage/protectedStorage'
import { peekCurrentUser } from './userSession'

/**
 * Returns the signed-in user, and updates the component when the session or profile changes in any window.
 */
export const useCurrentUser = () => useSyncExternalStore(onProtectedChange, peekCurrentUser)
