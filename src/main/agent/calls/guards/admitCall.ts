import { askConsent, confirmStep } from './askUser'
import { brokenCall } from './brokenCall'
import { consent } from './consent'
import { freshRead } from './freshRead'
import type { Guard, Refusal } from './Guard'
import type { CallSurroundings, PreparedCall } from '../PreparedCall'

/** In this order; the first that refuses decides. */
const guards: Guard[] = [brokenCall, freshRead, consent]

/** Nothing when the call may run. */
export async function admitCall(call: PreparedCall, around: CallSurroundings): Promise<Refusal | undefined> {
  for (const guard of guards) {
    const verdict = await guard(call, around)
    const refusal = verdict.kind === 'ask' ? await askConsent(call, verdict, around) : verdict
    if (refusal?.kind === 'refuse') return refusal
  }
  return confirmStep(call, around)
}
