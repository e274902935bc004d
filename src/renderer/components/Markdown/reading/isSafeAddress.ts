/** Which addresses out of a text may be opened. */
export const safeAddress = /^(?:https?|mailto):/i

export const isSafeAddress = (address: string): boolean => safeAddress.test(address)
