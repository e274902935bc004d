/** How a turn of the agent ended. The page claims no more than this. */
export type TurnEnding =
  /** Something was changed, made or run, the model calls its work complete, and no fact speaks against it. */
  | { kind: 'done' }
  /** The answer was all that was wanted: nothing was changed, made or run. */
  | { kind: 'answered' }
  /** The model needs something from the user before it can go on. */
  | { kind: 'waiting'; need: string }
  /** Each reason is a fact, or something that the model says is left. */
  | { kind: 'unfinished'; reasons: string[] }
