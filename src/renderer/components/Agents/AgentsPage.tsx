import { Activity, lazy, Suspense, useState } from 'react'
import type { ViewProps } from '../../views'
import { Spinner } from '../controls/Spinner'
import { AgentList } from './AgentList'

/** Loaded separately because it contains the code editor, which is larger than the rest of the page. */
const AgentFileEditor = lazy(async () => ({
  default: (await import('./files/AgentFileEditor')).AgentFileEditor,
}))

/** The user's agents, as cards or as files. */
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
