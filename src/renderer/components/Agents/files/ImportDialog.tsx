/*
 * Lets the user pick an agent from the list and opens the file that the host provides for it. The
 * dialog closes only after an import without error or warning; until then it stays and shows the
 * problem, so another agent can be tried.
 */
import { useState } from 'react'
import type { AgentDefinition } from '../../../../shared/hostApi/agentManager'
import { failure } from '../../../../shared/result'
import { useCustomAgents } from '../../../stores/agents/customAgents'
import { GrowingList } from '../../controls/lists/GrowingList'
import { ListRow } from '../../controls/lists/ListRow'
import { Notice } from '../../controls/Notice'
import { Dialog } from '../../controls/overlays/Dialog'
import { modelTextOf } from '../describeAgent'
import { AgentMark } from './AgentMark'
import { openFile } from './openFile'
import { loadFiles, showStatus } from './useAgentFiles'

/** Opens an agent's file, and creates it if needed. */
export function ImportDialog({ onClose }: { onClose(): void }) {
  const agents = useCustomAgents(({ agents }) => agents)
  const [problem, setProblem] = useState('')
  const importAgent = async ({ id }: AgentDefinition) => {
    const result = await hostApi.agentFiles.import(id).catch(failure)
    if (!result.success) return setProblem(`导入失败: ${result.error}`)
    const { fileName, warning } = result
    // A warning counts as a reason to stop here: the file isn't opened and the dialog stays,
    // unlike in the agent list, where a warning doesn't prevent opening.
    if (warning) return setProblem(warning)
    onClose()
    // The list and the file load side by side, and the status appears once both are done.
    await Promise.all([loadFiles(), openFile(fileName)])
    showStatus('已导入')
  }
  return (
    <Dialog title="从智能体列表导入" width={460} className="agent-files-import" onClose={onClose}>
      {agents.length === 0 && <p>没有可导入的智能体</p>}
      <div>
        <GrowingList
          items={agents}
          renderItem={(agent) => (
            <ListRow
              key={agent.id}
              mark={<AgentMark {...agent} />}
              label={agent.name}
              detail={modelTextOf(agent)}
              onOpen={() => void importAgent(agent)}
            />
          )}
        />
      </div>
      {problem && <Notice isError text={problem} />}
    </Dialog>
  )
}
