import { create } from 'zustand'
import type { ChatAttachment } from '../../../../shared/conversation'
import { updateSkillEnabled } from '../../../stores/skillStates'
import type { ReferenceType } from './pickers/contextReferenceTypes'

interface ComposerState {
  /** What is attached and not sent, by conversation. */
  attachments: Record<string, ChatAttachment[]>
  /** What was chosen under the at sign, and which skills are in use: they stay for the next message. */
  references: ReferenceType[]
  skills: string[]
}

export const useComposerStore = create<ComposerState>()(() => ({
  attachments: {},
  references: [],
  skills: [],
}))

const none: ChatAttachment[] = []

export const attachmentsOf = (conversationId: string): ChatAttachment[] =>
  useComposerStore.getState().attachments[conversationId] ?? none

export const useAttachments = (conversationId: string): ChatAttachment[] =>
  useComposerStore(({ attachments }) => attachments[conversationId] ?? none)

export function changeAttachments(
  conversationId: string,
  change: (attached: ChatAttachment[]) => ChatAttachment[],
): void {
  useComposerStore.setState(({ attachments }) => ({
    attachments: { ...attachments, [conversationId]: change(attachments[conversationId] ?? none) },
  }))
}

export const dropReference = (type: ReferenceType): void =>
  useComposerStore.setState(({ references }) => ({ references: references.filter((each) => each !== type) }))

/** The skill is switched for the whole page, not only for the next message. */
export function switchSkill(id: string, isOn: boolean): void {
  useComposerStore.setState(({ skills }) => ({
    skills: isOn ? [...skills, id] : skills.filter((each) => each !== id),
  }))
  updateSkillEnabled(id, isOn)
}

/** Takes back what was chosen last; answers whether there was anything. */
export function dropLastChoice(): boolean {
  const { references, skills } = useComposerStore.getState()
  const [reference, skill] = [references.at(-1), skills.at(-1)]
  if (reference) dropReference(reference)
  else if (skill) switchSkill(skill, false)
  return (reference ?? skill) !== undefined
}
