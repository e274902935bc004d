import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { ConsentRequest } from '../../../tools/registry/types'
import type { CallEnvironment, PreparedCall } from '../PreparedCall'

/** The reason why a call doesn't run. */
export interface Refusal {
  kind: 'refuse'
  /** The result for the model. */
  answer: string
  /** What the user has typed instead of an approval. */
  said?: string
  /** The call's status for the page. */
  status: string
  /** A line for the user. */
  notice?: string
  /** Whether the user has refused the call. Otherwise its change counts as missed. */
  isDeclined?: true
  /** Set if nobody has answered the question whether the call may run. */
  unanswered?: ToolExecutionRecord['unanswered']
}

export interface Question extends ConsentRequest {
  kind: 'ask'
  /** If the user doesn't answer, a destructive call is cancelled and any other one runs. */
  isDestructive: boolean
}

export type Verdict = { kind: 'run' } | Refusal | Question

/** Decides whether a call may run. */
export type Guard = (call: PreparedCall, env: CallEnvironment) => Verdict | Promise<Verdict>

export const run: Verdict = { kind: 'run' }
