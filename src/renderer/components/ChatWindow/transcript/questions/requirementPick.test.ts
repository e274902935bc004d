/*
 * Checks the functions that change a requirement selection and turn it into an encoded answer or a
 * sentence. Each case starts from three selected items and applies changes to them. `finished`
 * then saves an open edit and a draft before `choiceOf` or `describePick` reads the selection.
 */
import { expect, it } from 'vitest'
import { decodeDecision, encodeRequirements } from '../../../../../shared/agent/decisionAnswer'
import {
  beginPick,
  choiceOf,
  describePick,
  finished,
  withAdded,
  withoutAdded,
  withToggled,
  type RequirementPick,
} from './requirementPick'

const items = ['a', 'b', 'c'].map((id) => ({ id, label: id }))
/**
 * Everything starts selected, so toggling `a`, `b`, `a` removes both and then appends `a` again,
 * which gives the order c, a.
 */
const toggled = (...ids: string[]) => ids.reduce(withToggled, beginPick(items))
const adding = (pick: RequirementPick, text: string) => withAdded({ ...pick, draft: text })
const rewriting = (text?: string): RequirementPick => ({ ...beginPick(items), edit: { id: 'b', text } })
/**
 * The open edit belongs to the removed requirement, so `withoutAdded` has to drop it too.
 * Otherwise `finished` would file its text under `new-1` in `replaced`, and the answer would no
 * longer be `__ALL__`.
 */
const removed = withoutAdded(
  { ...adding(beginPick(items), '一'), edit: { id: 'new-1', text: '二' } },
  'new-1',
)

it.each<[string, RequirementPick, string]>([
  ['all', toggled(), '__ALL__'],
  ['some, in the order of ticking', toggled('a', 'b', 'a'), '__SELECT__:c,a'],
  ['all again', toggled('a', 'b', 'a', 'b'), '__ALL__'],
  ['one alone, and the next plans unseen', { ...toggled('a', 'b'), isAuto: true }, '__AUTO_SELECT__:c'],
  ['a text that was only looked at', rewriting(), '__ALL__'],
  ['an empty text', rewriting(' '), '__ALL__'],
  ['what was removed while it was being rewritten', removed, '__ALL__'],
  ['what was added and unticked', withToggled(adding(toggled(), '一'), 'new-1'), '__ALL__'],
])('converts the selection to an answer: %s', (_, pick, answer) => {
  expect(encodeRequirements(choiceOf(finished(pick), items))).toBe(answer)
})

it('includes unfinished edits when the user continues', () => {
  const pick = { ...rewriting(' 新的 b '), draft: '再加一个' }
  expect(decodeDecision(encodeRequirements(choiceOf(finished(pick), items)))).toEqual({
    ...{ kind: 'requirements', isAuto: false },
    ...{ select: ['a', 'b', 'c', 'new-1'], add: ['再加一个'], replace: { b: '新的 b' } },
  })
})

it('describes the selection for a reply in words', () => {
  expect(describePick(beginPick(items), items)).toBe('')
  const pick = finished({ ...toggled('a'), edit: { id: 'b', text: '新的 b' }, draft: '再加一个' })
  expect(describePick(pick, items)).toBe('不做「a」；「b」改为「新的 b」；加上「再加一个」')
})

it('does not reuse ids', () => {
  // `addedCount` stays 2 after the removal, so the third gets `new-3`. An id made from the list's
  // length would be `new-2` again.
  const two = adding(adding(beginPick(items), '一'), '二')
  const { added } = adding(withoutAdded(two, 'new-1'), '三')
  expect(added.map(({ id }) => id)).toEqual(['new-2', 'new-3'])
})
