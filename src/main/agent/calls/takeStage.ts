import type { PreparedCall, ReadCall } from './PreparedCall'

type Kind = 'look' | 'write' | 'alone'

/**
 * Removes the next calls that can run in parallel from the waiting ones: calls that only read, or writes to different
 * files. The result is the same as running all calls one after another.
 */
export function takeStage(waiting: ReadCall[], prepare: (call: ReadCall) => PreparedCall): PreparedCall[] {
  const stage: PreparedCall[] = []
  const written = new Set<string>()
  let kind: Kind | undefined
  for (const next of waiting) {
    const call = prepare(next)
    const files = [...call.effects.writes, ...call.effects.deletes]
    const isFitting = kindOf(call) === kind && kind !== 'alone' && !files.some((file) => written.has(file))
    if (kind && !isFitting) break
    kind = kindOf(call)
    for (const file of files) written.add(file)
    stage.push(call)
  }
  waiting.splice(0, stage.length)
  return stage
}

function kindOf({ effects }: PreparedCall): Kind {
  if (effects.canWriteAnything || effects.mustRunInOrder) return 'alone'
  return effects.writes.length + effects.deletes.length > 0 ? 'write' : 'look'
}
