/*
 * Copies Monaco's markers for the open tabs into a store that components can read. Each change of
 * markers rebuilds the whole list, in the order of the tabs and by line within a tab.
 */
import { create } from 'zustand'
import { monaco } from '../../../CodeEditor/monaco'
import { modelOf } from '../../tabs/models'
import type { Place } from '../../tabs/places'
import { useTabs } from '../../tabs/useTabs'

/**
 * Hides the global Error in this module.
 */
const { Error, Warning, Hint } = monaco.MarkerSeverity

export interface Problem extends Place {
  tabId: string
  /** The tab's name. */
  name: string
  message: string
  severity: 'error' | 'warning' | 'info'
}

/** All errors and warnings in the open files. */
export const useProblems = create<{ problems: Problem[] }>()(() => ({ problems: readProblems() }))

monaco.editor.onDidChangeMarkers(() => useProblems.setState({ problems: readProblems() }))

/**
 * Selects a number, so components render again only when the count changes, not for each new
 * array.
 */
export const useProblemCount = (): number => useProblems(({ problems }) => problems.length)

function readProblems(): Problem[] {
  return useTabs.getState().tabs.flatMap(({ id, name }) => {
    const resource = modelOf(id)?.uri
    // Without a resource, Monaco would return the markers of all models, so a tab without a model
    // gets an empty list instead.
    const markers = resource ? monaco.editor.getModelMarkers({ resource }) : []
    return markers
      .filter(({ severity }) => severity !== Hint) // hints only suggest another way of writing
      .toSorted((one, other) => one.startLineNumber - other.startLineNumber)
      .map(({ startLineNumber, startColumn, message, severity }) => ({
        tabId: id,
        name,
        line: startLineNumber,
        column: startColumn,
        message,
        severity: severity === Error ? 'error' : severity === Warning ? 'warning' : 'info',
      }))
  })
}
