import { Activity, lazy, Suspense, useState } from 'react'
import type { ViewProps } from '../../views'
import { Spinner } from '../controls/Spinner'
import { AgentList } from './AgentList'

/** It stands on the code editor, which weighs more than all the rest. */
const AgentFileEditor = lazy(async () => ({
  default: (await import('./files/AgentFileEditor')).AgentFileEditor,
}))

/** The agents that the user has made, as cards or as texts. */
export function AgentsPage(props: ViewProps) {
  const [file, setFile] = useState<{ name?: string }>()
  return (
    <>
      <Activity mode={file ? 'hidden' : 'visible'}>
        <AgentList {...props} onOpenFile={(name) => setFile({ name })} />
      </Activity>
      {file && (
        <Suspense fallback={<Spinner />}>
          <AgentFileEditor initialFileName={file.name} onClose={() => setFile(undefined)} />
        </Suspense>
      )}
    </>
  )
}
