/*
 * Shows one skill in a dialog, with its details, its guide and the same actions as on the card.
 * The details come from the entry passed in, while the guide is read separately through the host
 * API, so the dialog appears before the text has arrived.
 */
import { useEffect, useState } from 'react'
import type { SkillListEntry } from '../../../shared/hostApi/skills'
import { formatFileSize } from '../../../shared/text/formatFileSize'
import { Button } from '../controls/buttons/Button'
import { Dialog } from '../controls/overlays/Dialog'
import { SkillActions } from './SkillCard'
import { sourceNames, type Skills } from './useSkills'

interface SkillDialogProps {
  skill: SkillListEntry
  project?: string
  actions: Skills
  onClose(): void
}

/** The details of a skill, and its guide as the agent reads it. */
export function SkillDialog({ skill, project, actions, onClose }: SkillDialogProps) {
  const { slug, name, description, source, category, tags, version, size } = skill
  const [guide, setGuide] = useState('')
  // Reads the guide again if the skill or the project changes.
  useEffect(() => {
    // A failed read leaves the guide unset, so the preview is left out and the rest of the dialog
    // still works.
    void hostApi.skills.getMd(slug, project).then((result) => result.success && setGuide(result.data))
  }, [slug, project])
  return (
    <Dialog
      title={name}
      className="skill-dialog"
      width={680}
      onClose={onClose}
      footer={
        <>
          <SkillActions skill={skill} actions={actions} />
          <Button kind="primary" data-first-focus onClick={onClose}>
            确定
          </Button>
        </>
      }
    >
      <p>{description}</p>
      <small>
        {[version, formatFileSize(size), sourceNames[source], category, ...tags].filter(Boolean).join(' · ')}
      </small>
      {guide && <pre aria-label="SKILL.md 预览">{guide}</pre>}
    </Dialog>
  )
}
