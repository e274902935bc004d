/**
 * The checks that didn't end in their time, by conversation, project and script. They aren't started anew in each turn.
 */
export const slowChecks = new Set<string>()
