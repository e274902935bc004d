import { create } from 'zustand'
import { updateSkillEnabled } from '../../../stores/skillStates'
import type { ReferenceType } from './contextReferenceTypes'

interface Choices {
  references: ReferenceType[]
  /** Ids of the catalogue. */
  skills: string[]
}

/** What was chosen in the pickers: it stays for the next messages. */
export const useChoices = create<Choices>()(() => ({ references: [], skills: [] }))

export const addReference = (type: ReferenceType): void =>
  useChoices.setState(({ references }) => ({ references: [...references, type] }))

export const dropReference = (type: ReferenceType): void =>
  useChoices.setState(({ references }) => ({ references: references.filter((each) => each !== type) }))

/** The skill is switched for the whole page, not only for the next message. */
export function switchSkill(id: string, isOn: boolean): void {
  useChoices.setState(({ skills }) => ({
    skills: isOn ? [...skills, id] : skills.filter((each) => each !== id),
  }))
  updateSkillEnabled(id, isOn)
}

/** Takes back what was chosen last. */
export function dropLastChoice(): void {
  const { references, skills } = useChoices.getState()
  const [reference, skill] = [references.at(-1), skills.at(-1)]
  if (reference) dropReference(reference)
  else if (skill) switchSkill(skill, false)
}
