/*
 * Lists the agent files from the store and opens the one that is clicked. The row whose name
 * equals that of the open file is marked as current, so the highlight follows the store and not
 * the click.
 */
import { Icon } from '../../../theme/Icon'
import { Badge } from '../../controls/Badge'
import { GrowingList } from '../../controls/lists/GrowingList'
import { ListRow } from '../../controls/lists/ListRow'
import { Spinner } from '../../controls/Spinner'
import { AgentMark } from './AgentMark'
import { openFile } from './openFile'
import { useAgentFiles } from './useAgentFiles'

export function FileList() {
  // Undefined means still loading and shows the spinner. An empty array means loaded without files
  // and shows the hint instead.
  const files = useAgentFiles(({ files }) => files)
  const openName = useAgentFiles(({ open }) => open?.fileName)
  return (
    <aside className="agent-files-list">
      <h2>
        agents/ {files && <Badge>{files.length}</Badge>}
        {files === undefined && <Spinner />}
      </h2>
      <div>
        {files?.length === 0 && <p>暂无 .vesk 文件，点击「新建」创建</p>}
        <GrowingList
          items={files ?? []}
          renderItem={({ fileName, name, description, icon, color }) => (
            <ListRow
              key={fileName}
              mark={<AgentMark icon={icon} color={color} />}
              label={name}
              title={description || fileName}
              isCurrent={fileName === openName}
              onOpen={() => void openFile(fileName)}
            />
          )}
        />
      </div>
      <footer>
        <Icon name="Info" size={12} />
        .vesk 文件：YAML frontmatter + Markdown 正文（即系统提示词）
      </footer>
    </aside>
  )
}
