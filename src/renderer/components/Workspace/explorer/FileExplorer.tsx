import { useEffect, useState } from 'react'
import type { FileTreeNode } from '../../../../shared/hostApi/workspace'
import { ListRow } from '../../controls/lists/ListRow'
import { useFolder } from '../folder/useFolder'
import { openFileNode } from '../tabs/openFile'

/** The folder's files. */
export function FileExplorer() {
  const path = useFolder(({ folder }) => folder?.path)
  const [nodes, setNodes] = useState<FileTreeNode[]>([])
  useEffect(() => {
    if (path) void hostApi.workspace.readDir(path).then(setNodes)
  }, [path])
  return nodes.map((node) => (
    <ListRow key={node.path} icon="File" label={node.name} onOpen={() => void openFileNode(node)} />
  ))
}
