import { useEffect, useState } from 'react'
import { showToast } from './overlays/Toast'

/** By form: what was changed in it and isn't saved. */
const drafts = new Map<string, object>()

/** A form that goes on where it was left, whatever was looked at meanwhile. */
export function useDraft<Form extends object>(name: string, begin: () => Form, onLeave: () => void) {
  const [start] = useState(begin)
  const [changes, setChanges] = useState(() => (drafts.get(name) ?? {}) as Partial<Form>)
  return {
    form: { ...start, ...changes },
    change(more: Partial<Form>) {
      const all = { ...changes, ...more }
      drafts.set(name, all)
      setChanges(all)
    },
    /** It was saved, or isn't wanted. */
    leave() {
      drafts.delete(name)
      setChanges({})
      onLeave()
    },
  }
}

/** The same in a dialog, which a click beside it may have closed: it says that it goes on. */
export function useDialogDraft<Form extends object>(name: string, begin: () => Form, onClose: () => void) {
  useEffect(() => {
    if (drafts.has(name)) showToast('已恢复上次未保存的改动')
  }, [name])
  return useDraft(name, begin, onClose)
}
