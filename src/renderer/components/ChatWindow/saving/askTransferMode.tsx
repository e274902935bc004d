import type { Workspace } from '../../../../shared/hostApi/workspace'
import { askToChoose } from '../../controls/overlays/ask'
import type { Way } from '../../Documents/transferToFolder'
import type { CreatedFile } from '../sidePanel/artifacts/createdFiles'
import { isInOutputFolder, parentOf } from '../../../fileTypes/paths'
import './saving.css'

/** Returns whether a file may be moved. Files outside the output folder may be needed where they are. */
export const canBeMoved = ({ path, isWork }: CreatedFile): boolean => !isWork && isInOutputFolder(path)

/** Asks the user how to get files from elsewhere into the folder: by copying, by moving, or not at all. */
export function askTransferMode(files: CreatedFile[], { name }: Workspace): Promise<Way | 'leave' | null> {
  const movable = files.filter(canBeMoved)
  const others = files.filter((file) => !canBeMoved(file))
  return askToChoose<Way | 'leave'>({
    title: '选择保存方式',
    children: (
      <>
        <p>
          有 <b>{files.length}</b> 个产物文件需要合并到「<b>{name}</b>」文件夹，请选择处理方式：
        </p>
        {movable.length > 0 && <FileNames label="清理时会移走" files={movable} />}
        {others.length > 0 && <FileNames label="只复制，原文件总会保留" files={others} />}
      </>
    ),
    explainedChoices: [
      { icon: 'Files', label: '仅保存', detail: '复制产物到主文件夹，原位置文件保留', answer: 'copyFile' },
      ...(movable.length > 0
        ? [
            {
              icon: 'Trash2' as const,
              label: '保存并清理',
              detail: '复制到主文件夹后，删除原位置文件（产物只保留在主文件夹）',
              answer: 'moveFile' as const,
              isDanger: true,
            },
          ]
        : []),
      { icon: 'FileText', label: '不合并', detail: '只保存对话，产物留在原位置', answer: 'leave' },
    ],
  })
}

const FileNames = ({ label, files }: { label: string; files: CreatedFile[] }) => (
  <section className="saved-files">
    <h3>
      {label} ({files.length})
    </h3>
    <ul>
      {files.map(({ path, name }) => (
        <li key={path} title={path}>
          {name} <small>{parentOf(path)}</small>
        </li>
      ))}
    </ul>
  </section>
)
