import { join } from 'node:path'
import type { TaskRequest, TaskRequestContext } from '../../../shared/agent/taskRequest'
import { userDataFolder } from '../../base/program/appFolders'
import { attachmentsOf } from '../history/openTurn'
import type { TurnWriter } from '../task/turn/TurnWriter'
import { readFiles, readImages, type ReferenceFile, saveReferences } from '../vision/referenceImages'
import { imagesAt, placesOf } from '../vision/visionContext'
import { workspaceOfRequest } from './chooseWorkspace'

/** Saves the attachments of a request, in the workspace if there is one. */
export async function saveAttachments(
  { attachedFiles = [] }: TaskRequestContext,
  images: ReferenceFile[],
  workspacePath: string,
) {
  const notes = workspacePath ? join(workspacePath, '.quorvel') : join(userDataFolder(), 'questions')
  return {
    visionImagePaths: await saveReferences(images, notes),
    attachedPaths: await saveReferences(readFiles(attachedFiles), notes),
  }
}

/**
 * Stores the question of a task that was refused or stopped before a model got it, so that the next turn still has its
 * images and files. Without any, the text that the page stores is enough.
 */
export async function keepQuestion(turn: TurnWriter, request: TaskRequest): Promise<void> {
  const { goal, context } = request
  const { attachedFiles = [], visionAttachments = [], reply, workspacePath } = context
  if (attachedFiles.length + visionAttachments.length === 0) return
  try {
    const folder = workspaceOfRequest(goal, workspacePath) ?? ''
    const saved = await saveAttachments(context, readImages(visionAttachments), folder)
    const images = await imagesAt(saved.visionImagePaths)
    const said = [reply ?? goal, attachmentsOf(context, saved.attachedPaths)].filter(Boolean).join('\n\n')
    const content = [said, placesOf(images)].filter(Boolean).join('\n\n')
    turn.save([{ role: 'user', content, said, ...(images.length > 0 && { images }) }])
  } catch (error) {
    console.warn('[Agent] 保存附件失败:', error)
  }
}
