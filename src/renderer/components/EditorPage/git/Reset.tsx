/*
 * Offers git reset in a section that starts collapsed. The mode and the target are local state,
 * and submitting the form passes them to reset, which asks for confirmation before it runs Git.
 */
import { useState, type FormEvent } from 'react'
import type { GitResetMode } from '../../../../shared/hostApi/git'
import { Icon } from '../../../theme/Icon'
import { Button } from '../../controls/buttons/Button'
import { TextField } from '../../controls/Fields'
import { Segments } from '../../controls/layout/Tabs'
import { reset } from './actions/commits'
import { Section } from './Section'

/**
 * The const assertion keeps the ids as literal types, so that the chosen one fits GitResetMode in
 * setMode.
 */
const modes = [
  { id: 'soft', label: '--soft', hint: '更改留在暂存区' },
  { id: 'mixed', label: '--mixed', hint: '更改留在文件里，不再暂存' },
  {
    id: 'hard',
    label: (
      <>
        <Icon name="AlertTriangle" size={14} /> --hard
      </>
    ),
    hint: '丢弃所有更改',
  },
] as const

/** Resets the branch to an earlier commit. */
export function Reset() {
  // Starts with Git's own default mode, which leaves the changes in the files.
  const [mode, setMode] = useState<GitResetMode>('mixed')
  const [target, setTarget] = useState('')
  const run = async (event: FormEvent) => {
    event.preventDefault()
    // The target is cleared only after a successful reset. If the user declines or Git fails,
    // reset returns false and the text stays.
    if (target.trim() && (await reset(mode, target.trim()))) setTarget('')
  }
  return (
    <Section title="高级操作" isOpenAtFirst={false}>
      <p className="git-note">Reset 到指定提交</p>
      <div className="git-form">
        <Segments label="Reset 的方式" choices={modes} current={mode} onChange={setMode} />
      </div>
      <form className="git-form" onSubmit={(event) => void run(event)}>
        <TextField aria-label="提交" placeholder="提交 hash" value={target} onChange={setTarget} />
        <Button type="submit" disabled={!target.trim()}>
          Reset
        </Button>
      </form>
    </Section>
  )
}
