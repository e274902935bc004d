/*
 * Reads the indentation and line endings from a tab's editor model and keeps components up to date
 * when either changes. The changes go straight to the model, whose events then cause the next
 * reading.
 */
import { useSyncExternalStore } from 'react'
import { monaco } from '../../CodeEditor/monaco'
import { modelOf } from '../tabs/models'

interface Indentation {
  size: number
  isTab?: boolean
}

export const INDENTATIONS: Indentation[] = [
  ...[2, 4, 8].map((size) => ({ size })),
  ...[2, 4, 8].map((size) => ({ size, isTab: true })),
]
export const LINE_ENDINGS = ['LF', 'CRLF'] as const

export const indentationOf = ({ size, isTab }: Indentation): string => `${isTab ? '制表符' : '空格'}: ${size}`

/** Returns the indentation and line endings of a tab's text, and functions that change them. */
export function useModelFormat(tabId: string) {
  const model = modelOf(tabId)
  const subscribe = (listener: () => void) => {
    // Changed line endings are reported as a change of content, not of options, so both events are
    // needed.
    const subscriptions = [model?.onDidChangeOptions(listener), model?.onDidChangeContent(listener)]
    return () => subscriptions.forEach((subscription) => subscription?.dispose())
  }
  const read = () => {
    if (!model || model.isDisposed()) return ''
    const { tabSize, insertSpaces } = model.getOptions()
    // React compares snapshots by identity, so a new object for each reading would render
    // endlessly. A string such as "空格: 2/LF" is equal while nothing changes, and is split again
    // below.
    return `${indentationOf({ size: tabSize, isTab: !insertSpaces })}/${model.getEOL() === '\n' ? 'LF' : 'CRLF'}`
  }
  const format = useSyncExternalStore(subscribe, read)
  if (!model || !format) return undefined
  const [indentation = '', lineEnding = ''] = format.split('/')
  return {
    indentation,
    lineEnding,
    // Sets the width of a tab and of an indentation step together; the existing text stays as it
    // is.
    setIndentation: ({ size, isTab = false }: Indentation) =>
      model.updateOptions({ tabSize: size, indentSize: size, insertSpaces: !isTab }),
    /** Rewrites the indentation of the existing text. */
    convertIndentation: (to: 'spaces' | 'tabs') => {
      const action = to === 'spaces' ? 'editor.action.indentationToSpaces' : 'editor.action.indentationToTabs'
      // The action belongs to an editor, not to the model, so nothing happens if no editor shows
      // this text.
      const editor = monaco.editor.getEditors().find((editor) => editor.getModel() === model)
      void editor?.getAction(action)?.run()
    },
    /** Can be undone. */
    setLineEnding: (ending: (typeof LINE_ENDINGS)[number]) => {
      const { LF, CRLF } = monaco.editor.EndOfLineSequence
      model.pushEOL(ending === 'LF' ? LF : CRLF)
    },
  }
}
