import { DiffView } from '../../Diff/DiffView'
import { askToChoose } from '../../controls/overlays/ask'
import { loadFile } from './loadFile'
import { textOf } from './models'
import type { EditorTab } from './useTabs'

/** Asks whether a tab keeps its own text or gets the one of its file, and shows how they differ. */
export async function askWhichText(
  { id, name, path }: EditorTab,
  problem: string,
): Promise<'theirs' | 'mine' | null> {
  const loaded = path && (await loadFile(path, name).catch(() => undefined))
  const diff = loaded && loaded.text && { original: loaded.text.content, modified: textOf(id) }
  return askToChoose({
    title: `「${name}」有两份不同的改动`,
    message: `${problem}，与这里的改动不同。要保留哪一份？`,
    width: diff ? 860 : undefined,
    children: diff && (
      <>
        <p className="diff-sides">
          <del>磁盘上的</del> <ins>这里的</ins>
        </p>
        <DiffView diff={diff} />
      </>
    ),
    choices: [
      { label: '载入磁盘上的', answer: 'theirs' },
      { label: '保留这里的', answer: 'mine' },
    ],
  })
}
