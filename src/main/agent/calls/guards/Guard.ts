import type { ConsentRequest } from '../../../tools/registry/types'
import type { CallSurroundings, PreparedCall } from '../PreparedCall'

/** Why a call doesn't run. */
export interface Refusal {
  kind: 'refuse'
  /** What the model is told. */
  answer: string
  /** What the page is told. */
  status: string
  /** A line for the user. */
  notice?: string
}

export interface Question extends ConsentRequest {
  kind: 'ask'
  /** Without an answer a destructive call is cancelled; any other one runs. */
  isDestructive: boolean
}

export type Verdict = { kind: 'run' } | Refusal | Question

/** Judges one call before it runs. */
export type Guard = (call: PreparedCall, around: CallSurroundings) => Verdict | Promise<Verdict>

export const run: Verdict = { kind: 'run' }
