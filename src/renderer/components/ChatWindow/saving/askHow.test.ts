/*
 * Checks which of a conversation's files may be moved, using the list that madeFiles builds from
 * file changes and artifacts.
 */
import { expect, it, vi } from 'vitest'
import type { TaskFileChange } from '../../../stores/tasks/agentTask'
import { madeFiles } from '../sidePanel/artifacts/madeFiles'
import { mayBeMoved } from './askHow'

vi.mock('../../controls/overlays/ask')

const artifact = (path: string) => ({ id: path, path, name: path.split('/').at(-1)! })

it('only finished documents are ever moved, from where the program has put them', () => {
  // This file is both a change made by the task and an artifact. It must stay, as must c.docx,
  // which lies outside the output folder.
  const written = { filePath: '/quorvel-output/src/a.ts', isNewFile: true, resolved: false } as TaskFileChange
  const files = madeFiles({
    messages: [],
    tasks: [{ fileChanges: [written] }],
    artifacts: [
      artifact('/shop/.quorvel-output/t/b.docx'),
      artifact('/shop/c.docx'),
      artifact(written.filePath),
    ],
  })
  expect(files.filter(mayBeMoved).map(({ name }) => name)).toEqual(['b.docx'])
})
