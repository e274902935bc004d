import type { Change, ChangeLog, Version } from './ChangeLog'
import type { UndoPlan } from './UndoPlan'

/**
 * Returns a later change of the same path as it would be if an undone change had never been made. So undoing the later
 * one, too, restores the state before both.
 */
export async function withoutEarlier(
  later: Change,
  undone: Change,
  plan: UndoPlan,
  log: ChangeLog,
): Promise<Change> {
  if (later.movedFrom === undone.path && later.path !== undone.path)
    return { ...later, ...(later.former && { former: withFormerTimes(later.former, undone) }) }
  const { movedFrom, former } = undone
  if (movedFrom !== undefined) {
    const move = { before: former ?? null, after: undone.after }
    const moved = (state: Version | null) => state && withFormerTimes(state, move)
    return {
      ...later,
      path: movedFrom,
      before: moved(later.before),
      ...(later.after !== undefined && { after: moved(later.after) }),
    }
  }
  const without = (state: Version | null) => stateWithout(state, undone, plan, log)
  return {
    ...later,
    before: await without(later.before),
    // A file that was moved here has another history.
    ...(later.after !== undefined && later.movedFrom === undefined && { after: await without(later.after) }),
  }
}

async function stateWithout(
  state: Version | null,
  undone: Change,
  plan: UndoPlan,
  log: ChangeLog,
): Promise<Version | null> {
  const { before, after = null } = undone
  if ([state, before, after].some((each) => each?.isFolder))
    return kindOf(state) === kindOf(after) ? before && { ...before, ...timesOf(state, undone) } : state
  const content = await plan.contentWithout(undone, state && { version: state })
  if (content === undefined) return plan.mayReplace ? before : state
  if (!content || 'at' in content) return null
  if ('version' in content) return { ...content.version, ...timesOf(state, undone) }
  const { text } = content
  return { copy: await log.keepBytes(text), size: text.length, ...timesOf(state, undone) }
}

const kindOf = (state: Version | null) => (state ? state.isFolder === true : undefined)

type Times = Pick<Version, 'mode' | 'modified'>

/** Returns the mode and modification time without a change, unless they have changed again since. */
function timesOf(state: Times | null, { before, after }: Pick<Change, 'before' | 'after'>): Times {
  if (!state) return {}
  const { mode, modified } = state
  return {
    ...(mode !== undefined && { mode: mode === after?.mode ? (before?.mode ?? mode) : mode }),
    ...(modified !== undefined && {
      modified: modified === after?.modified ? (before?.modified ?? modified) : modified,
    }),
  }
}

const withFormerTimes = <State extends Times>(
  state: State,
  change: Pick<Change, 'before' | 'after'>,
): State => ({ ...state, ...timesOf(state, change) })
