/**
 * How long a call waits for the user's consent. If nobody answers, a destructive call is cancelled; any other call
 * runs.
 */
export const approvalMs = (isDestructive: boolean): number => (isDestructive ? 180_000 : 120_000)
