/** How long a call waits for consent. Without an answer a destructive one is cancelled; any other one runs. */
export const approvalMs = (isDestructive: boolean): number => (isDestructive ? 180_000 : 120_000)
