import { useEffect, useState } from 'react'
import { showToast } from './overlays/Toast'

/** By form: what was changed in it when it was closed before its end. */
const drafts = new Map<string, object>()

/** A form that goes on where it was left, should a click beside it have closed it. */
export function useDraft<Form extends object>(name: string, begin: () => Form) {
  const [start] = useState(begin)
  const [changes, setChanges] = useState(() => (drafts.get(name) ?? {}) as Partial<Form>)
  useEffect(() => {
    if (drafts.has(name)) showToast('已恢复上次未保存的改动')
  }, [name])
  return {
    form: { ...start, ...changes },
    change(more: Partial<Form>) {
      const all = { ...changes, ...more }
      drafts.set(name, all)
      setChanges(all)
    },
    /** It was saved, or isn't wanted. */
    drop: () => void drafts.delete(name),
  }
}
