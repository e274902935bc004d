/*
 * Lists the remotes from the Git store and adds new ones through a dialog. The dialog is mounted
 * only while isAdding is true, so its fields start blank each time it opens. Its form passes the
 * trimmed name and address to addRemote.
 */
import { useState, type FormEvent } from 'react'
import { Button } from '../../controls/buttons/Button'
import { FormRow, TextField } from '../../controls/Fields'
import { Dialog } from '../../controls/overlays/Dialog'
import { addRemote } from './actions/remotes'
import { Section } from './Section'
import { useGit } from './useGit'

/**
 * The DOM id by which showSection opens this section from the menu in Changes.
 */
export const REMOTES = 'git-remotes'

/**
 * The section starts open if there are no remotes, to show the hint. A state that Section has
 * remembered under this title takes precedence.
 */
export function Remotes() {
  const remotes = useGit(({ remotes }) => remotes)
  const [isAdding, setAdding] = useState(false)
  return (
    <Section
      id={REMOTES}
      title="远程仓库"
      count={remotes.length}
      isOpenAtFirst={remotes.length === 0}
      action={
        <Button kind="quiet" icon="Plus" onClick={() => setAdding(true)}>
          添加
        </Button>
      }
    >
      {remotes.length === 0 && <p className="git-note">暂未配置远程仓库</p>}
      {remotes.map(({ name, url }) => (
        <p key={`${name} ${url}`} className="git-remote" title={url}>
          {name} <small>{url}</small>
        </p>
      ))}
      {isAdding && <AddRemote onClose={() => setAdding(false)} />}
    </Section>
  )
}

function AddRemote({ onClose }: { onClose(): void }) {
  const [name, setName] = useState('')
  const [url, setUrl] = useState('')
  const add = (event: FormEvent) => {
    event.preventDefault()
    // Only the address is required. A blank name is passed on as an empty string.
    if (!url.trim()) return
    // The dialog closes before the remote is added, so the user does not wait in it and a failure
    // does not bring the typed values back.
    onClose()
    void addRemote(name.trim(), url.trim())
  }
  return (
    <Dialog title="添加远程仓库" onClose={onClose}>
      <form onSubmit={add}>
        <FormRow label="名称" isStacked>
          <TextField placeholder="名称（默认 origin）" value={name} onChange={setName} />
        </FormRow>
        <FormRow label="地址" isStacked>
          <TextField placeholder="仓库 URL" value={url} onChange={setUrl} />
        </FormRow>
        <footer className="form-footer">
          <span />
          <Button kind="primary" type="submit" disabled={!url.trim()}>
            确定
          </Button>
        </footer>
      </form>
    </Dialog>
  )
}
