/*
 * Lists the commits in the store's log with short hash, author and age, and hides the section if
 * there are none. Each row's button calls revert, which asks for confirmation before it runs Git.
 */
import { IconButton } from '../../controls/buttons/Button'
import { formatRelativeTime } from '../../controls/times/relativeTime'
import { useNow } from '../../controls/times/useNow'
import { revert, shortHash } from './actions/commits'
import { Section } from './Section'
import { useGit } from './useGit'

export function History() {
  const log = useGit(({ log }) => log)
  // Read once for all rows, so their ages refer to the same moment.
  const now = useNow()
  if (log.length === 0) return null
  return (
    <Section title="提交历史" count={log.length}>
      {log.map((entry) => (
        <div key={entry.hash} className="git-commit">
          <p title={entry.message}>{entry.message}</p>
          <small>
            <code>{shortHash(entry.hash)}</code> {entry.author_name}{' '}
            {formatRelativeTime(Date.parse(entry.date), now)}
          </small>
          <IconButton icon="RotateCcw" size={13} label="撤销此提交" onClick={() => void revert(entry)} />
        </div>
      ))}
    </Section>
  )
}
