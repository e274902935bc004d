/*
 * Checks which of a conversation's files may be moved, using the list that createdFiles builds
 * from file changes and artifacts.
 */
import { expect, it, vi } from 'vitest'
import type { TaskFileChange } from '../../../stores/tasks/agentTask'
import { createdFiles } from '../sidePanel/artifacts/createdFiles'
import { canBeMoved } from './askTransferMode'

vi.mock('../../controls/overlays/ask')

const artifact = (path: string) => ({ id: path, path, name: path.split('/').at(-1)! })

it('allows moving only finished documents from the output folder', () => {
  // This file is both a change made by the task and an artifact. It must stay, as must c.docx,
  // which lies outside the output folder.
  const written = { filePath: '/quorvel-output/src/a.ts', isNewFile: true, resolved: false } as TaskFileChange
  const files = createdFiles({
    messages: [],
    tasks: [{ fileChanges: [written] }],
    artifacts: [
      artifact('/shop/.quorvel-output/t/b.docx'),
      artifact('/shop/c.docx'),
      artifact(written.filePath),
    ],
  })
  expect(files.filter(canBeMoved).map(({ name }) => name)).toEqual(['b.docx'])
})
