/** Matches the addresses that may be opened from a text. */
export const safeAddress = /^(?:https?|mailto):/i

export const isSafeAddress = (address: string): boolean => safeAddress.test(address)
