import { useEffect, useState } from 'react'
import { showToast } from './overlays/Toast'

/** The unsaved changes by form. */
const drafts = new Map<string, object>()

/** A form whose unsaved changes are kept while it is closed. */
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
    /** Discards the unsaved changes after the form was saved or cancelled. */
    leave() {
      drafts.delete(name)
      setChanges({})
      onLeave()
    },
  }
}

/**
 * A form in a dialog, which may be closed by a click
 * outside. Shows a message if unsaved changes were restored.
 */
export function useDialogDraft<Form extends object>(name: string, begin: () => Form, onClose: () => void) {
  useEffect(() => {
    if (drafts.has(name)) showToast('已恢复上次未保存的改动')
  }, [name])
  return useDraft(name, begin, onClose)
}
