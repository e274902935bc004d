import { askConsent, confirmStep } from './askUser'
import { brokenCall } from './brokenCall'
import { consent } from './consent'
import { freshRead } from './freshRead'
import type { Guard, Refusal } from './Guard'
import type { CallSurroundings, PreparedCall } from '../PreparedCall'

/** In this order; the first that refuses decides. Only the last one asks. */
const guards: Guard[] = [brokenCall, freshRead, consent]

/** Nothing when the call may run. */
export async function admitCall(call: PreparedCall, around: CallSurroundings): Promise<Refusal | undefined> {
  for (const guard of guards) {
    const verdict = await guard(call, around)
    if (verdict.kind === 'refuse') return verdict
    // Who has agreed to the call needn't confirm it as a step, too.
    if (verdict.kind === 'ask') return askConsent(call, verdict, around)
  }
  return confirmStep(call, around)
}
