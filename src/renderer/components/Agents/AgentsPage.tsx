import { useCustomAgents } from '../../stores/customAgents'
import { AgentIcon } from '../AgentEditor/AgentIcon'
import { Page } from '../controls/layout/Page'
import { Nothing } from '../controls/lists/Nothing'

/** The agents that the user has made. */
export function AgentsPage() {
  const agents = useCustomAgents(({ agents }) => agents)
  return (
    <Page title="智能体管理" beside={<p>{agents.length} 个智能体</p>}>
      {agents.length === 0 && <Nothing icon="Bot" title="还没有创建智能体" />}
      <ul>
        {agents.map(({ id, icon, name }) => (
          <li key={id}>
            <AgentIcon icon={icon} /> {name}
          </li>
        ))}
      </ul>
    </Page>
  )
}
