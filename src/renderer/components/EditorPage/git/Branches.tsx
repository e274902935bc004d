/*
 * Lists the branches with the current one on top, and lets the user create, switch, delete and
 * merge them. The names come from the useGit store, while the work is done by the functions in
 * actions/branches. Merge keeps only the text being typed as its own state.
 */
import { useState, type FormEvent } from 'react'
import { Button, IconButton } from '../../controls/buttons/Button'
import { TextField } from '../../controls/Fields'
import { ListRow } from '../../controls/lists/ListRow'
import { checkoutBranch, createBranch, deleteBranch, mergeBranch } from './actions/branches'
import { Section } from './Section'
import { useGit } from './useGit'

/**
 * Serves as the DOM id of the section, by which showSection finds it when the user picks branch
 * management from the menu in Changes.
 */
export const BRANCHES = 'git-branches'

export function Branches() {
  const branches = useGit(({ branches }) => branches)
  const current = useGit(({ branch }) => branch)
  // The current branch is taken out here, so it appears once, as the first row, and is not
  // suggested for a merge into itself. The count in the title still includes it.
  const others = branches.filter((name) => name !== current)
  return (
    <Section
      id={BRANCHES}
      title="分支"
      count={branches.length}
      action={
        <Button kind="quiet" icon="Plus" onClick={() => void createBranch()}>
          新建
        </Button>
      }
    >
      <div className="git-rows">
        {current && <Branch name={current} isCurrent />}
        {others.map((name) => (
          <Branch key={name} name={name} />
        ))}
      </div>
      <Merge branches={others} />
    </Section>
  )
}

function Branch({ name, isCurrent = false }: { name: string; isCurrent?: boolean }) {
  return (
    <ListRow
      icon={isCurrent ? 'Check' : 'GitBranch'}
      label={name}
      title={isCurrent ? name : `切换到 ${name}`}
      isCurrent={isCurrent}
      onOpen={() => void checkoutBranch(name)}
    >
      {!isCurrent && (
        <>
          <Button kind="quiet" title="切换" onClick={() => void checkoutBranch(name)}>
            切换
          </Button>
          <IconButton icon="X" size={13} label="删除" onClick={() => void deleteBranch(name)} />
        </>
      )}
    </ListRow>
  )
}

function Merge({ branches }: { branches: string[] }) {
  const [name, setName] = useState('')
  const merge = async (event: FormEvent) => {
    event.preventDefault()
    // The field is cleared only when the merge succeeds. After a failure the name stays, so the
    // user can correct it or try again.
    if (name.trim() && (await mergeBranch(name.trim()))) setName('')
  }
  return (
    <form className="git-form" onSubmit={(event) => void merge(event)}>
      <TextField
        aria-label="要合并的分支"
        placeholder="合并分支..."
        suggestions={branches}
        value={name}
        onChange={setName}
      />
      <Button type="submit" disabled={!name.trim()}>
        合并
      </Button>
    </form>
  )
}
