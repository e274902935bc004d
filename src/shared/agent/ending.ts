/** How a turn of the agent ended. The page must not claim more than this. */
export type TurnEnding =
  /** Something was changed, made or run, the model calls its work complete, and no fact speaks against it. */
  | { kind: 'done' }
  /**
   * The turn ends in an answer: nothing was changed, or the model hasn't called its work complete, or facts speak
   * against it. Each of the `doubts` is such a fact, as a sentence for the user.
   */
  | { kind: 'answered'; doubts?: string[] }
  /** The model needs something from the user before it can go on. */
  | { kind: 'waiting'; need: string }
  /** Each reason is a fact, or something that the model says is left. */
  | { kind: 'unfinished'; reasons: string[] }

/** Returns whether the task counts as successful for code that started it, such as an automation or a team. */
export const hasSucceeded = ({ kind }: TurnEnding): boolean => kind === 'done' || kind === 'answered'
