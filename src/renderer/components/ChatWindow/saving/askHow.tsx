/*
 * Decides which files may be moved and asks the user how to bring a conversation's files into its
 * folder. The same check splits the files into the two lists of the dialog and determines whether
 * moving is offered at all. The answer is only returned; nothing is copied or deleted here.
 */
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { askToChoose } from '../../controls/overlays/ask'
import type { Way } from '../../Documents/transferToFolder'
import type { MadeFile } from '../sidePanel/artifacts/madeFiles'
import { isInOutputFolder, parentOf } from '../../../fileTypes/paths'
import './saving.css'

/** All others were put where they lie, and what lies around them may need them there. */
export const mayBeMoved = ({ path, isWork }: MadeFile): boolean => !isWork && isInOutputFolder(path)

/** How files that lie elsewhere are to come to the folder. */
export function askHow(files: MadeFile[], { name }: Workspace): Promise<Way | 'leave' | null> {
  const movable = files.filter(mayBeMoved)
  const others = files.filter((file) => !mayBeMoved(file))
  // With b.docx in the output folder and c.docx elsewhere, both lists and all three choices
  // appear. With c.docx alone, moving isn't offered. Null is distinct from 'leave', which still
  // saves the conversation.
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

/**
 * Files from different folders can have the same name, so the path serves as key and the parent
 * folder is shown.
 */
const FileNames = ({ label, files }: { label: string; files: MadeFile[] }) => (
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
