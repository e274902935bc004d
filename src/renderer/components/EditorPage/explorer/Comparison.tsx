/*
 * Shows a dialog with either the differences between two files or a list of one file's commits
 * beside the change that the chosen commit made. Both variants load their data in effects and end
 * in the same state: a pair of texts or an error, undefined while nothing has arrived. Difference
 * turns that state into a diff, a message or nothing.
 */
import { useEffect, useState } from 'react'
import type { GitFileLogEntry } from '../../../../shared/hostApi/git'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { Dialog } from '../../controls/overlays/Dialog'
import { formatRelativeTime } from '../../controls/times/relativeTime'
import { useNow } from '../../controls/times/useNow'
import { DiffView } from '../../Diff/DiffView'
import { folderPath } from '../folder/useFolder'
import { readInEncoding } from '../tabs/encodings'
import { modelForPath } from '../tabs/models'

/** What the user wants to compare: two files, or the versions of one in Git. */
export type Compared = { files: [string, string] } | { historyOf: string }

/** Shows how two files differ, or what the commits of one have changed in it. */
export function Comparison({ compared, onClose }: { compared: Compared; onClose(): void }) {
  // The presence of the "files" key tells the two variants of Compared apart, here and when the
  // content is chosen below.
  const title =
    'files' in compared
      ? compared.files.map(fileNameOf).join(' → ')
      : `${fileNameOf(compared.historyOf)} 的提交记录`
  return (
    <Dialog title={title} width={860} onClose={onClose}>
      {'files' in compared ? <TwoFiles paths={compared.files} /> : <Timeline path={compared.historyOf} />}
    </Dialog>
  )
}

function TwoFiles({ paths: [one, other] }: { paths: [string, string] }) {
  const [texts, setTexts] = useState<{ original: string; modified: string } | { error: string }>()
  // Both texts are needed before anything is shown. If either can't be read, the error that textAt
  // throws arrives in the second handler and its message replaces the diff.
  useEffect(() => {
    Promise.all([textAt(one), textAt(other)]).then(
      ([original, modified]) => setTexts({ original, modified }),
      (error: Error) => setTexts({ error: error.message }),
    )
  }, [one, other])
  return <Difference texts={texts} />
}

/** Returns a file's text, with changes that aren't saved yet. */
async function textAt(path: string): Promise<string> {
  // An open model comes first because it holds edits that the file on disk lacks.
  const open = modelForPath(path)
  if (open) return open.getValue()
  const read = await readInEncoding(path)
  if ('error' in read) throw new Error(`无法读取「${fileNameOf(path)}」：${read.error}`)
  return read.content
}

function Difference({ texts }: { texts?: { original: string; modified: string } | { error: string } }) {
  if (!texts) return null
  if ('error' in texts) return <p role="alert">{texts.error}</p>
  // Equal texts get a message, since a diff of them would have nothing to mark.
  return texts.original === texts.modified ? <p>内容相同</p> : <DiffView diff={texts} />
}

function Timeline({ path }: { path: string }) {
  const now = useNow()
  const [log, setLog] = useState<{ log: GitFileLogEntry[] } | { error: string }>()
  const [chosen, setChosen] = useState<GitFileLogEntry>()
  const [texts, setTexts] = useState<{ original: string; modified: string } | { error: string }>()
  useEffect(() => {
    // The first entry is chosen at once so that a change is shown without a click. For an empty
    // log, log[0] is undefined, and the effect below then loads nothing.
    void hostApi.git.fileLog(folderPath()!, path).then((read) => {
      setLog(read)
      if ('log' in read) setChosen(read.log[0])
    })
  }, [path])
  useEffect(() => {
    if (!chosen) return
    // Answers may arrive in another order than the clicks. If commit B is chosen while A is still
    // loading, the cleanup sets A's flag to false and its late answer is dropped. The former texts
    // stay visible until the new ones arrive.
    let isNewest = true
    void hostApi.git.fileChange(folderPath()!, chosen).then((read) => {
      // A failed read already has the shape that Difference shows as an error, so it is stored
      // unchanged.
      if (isNewest) setTexts('error' in read ? read : { original: read.before, modified: read.after })
    })
    // The void operator makes the cleanup return undefined instead of the assigned value.
    return () => void (isNewest = false)
  }, [chosen])
  // Three states come before the list: still loading, failed, and a file without commits.
  if (!log) return null
  if ('error' in log) return <p role="alert">{log.error}</p>
  if (log.log.length === 0) return <p>还没有提交过这个文件</p>
  return (
    <div className="file-timeline">
      <ul role="listbox" aria-label="提交">
        {log.log.map((entry) => (
          <li key={entry.hash} role="option" aria-selected={entry === chosen}>
            <button type="button" title={entry.message} onClick={() => setChosen(entry)}>
              <span>{entry.message}</span>
              <small>
                {entry.author_name} {formatRelativeTime(Date.parse(entry.date), now)}
              </small>
            </button>
          </li>
        ))}
      </ul>
      <Difference texts={texts} />
    </div>
  )
}
