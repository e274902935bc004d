/** The user's switches for skills. */
export interface SkillState {
  /** The slugs of skills that the agent must not use. */
  disabled: string[]
  /** The agent picks skills that fit a task by itself. */
  autoUse: boolean
  /** The user, or what an earlier version kept, has set something. */
  initialized: boolean
}
