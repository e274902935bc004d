import { askConsent, confirmStep } from './askUser'
import { brokenCall } from './brokenCall'
import { consent } from './consent'
import { freshRead } from './freshRead'
import type { Guard, Refusal } from './Guard'
import type { CallEnvironment, PreparedCall } from '../PreparedCall'

/** The guards in order. The first refusal counts. Only the last guard asks the user. */
const guards: Guard[] = [brokenCall, freshRead, consent]

/** Returns a refusal, or undefined if the call may run. */
export async function admitCall(call: PreparedCall, env: CallEnvironment): Promise<Refusal | undefined> {
  for (const guard of guards) {
    const verdict = await guard(call, env)
    if (verdict.kind === 'refuse') return verdict
    // If the user has approved the call, it needs no confirmation as a step.
    if (verdict.kind === 'ask') return askConsent(call, verdict, env)
  }
  return confirmStep(call, env)
}
