import { lazy } from 'react'

/** The agents as texts: their files, and an editor for them, which is loaded only by who wants it. */
export const AgentFileEditor = lazy(async () => ({
  default: (await import('./AgentFilesView')).AgentFilesView,
}))
