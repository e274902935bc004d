/*
 * Shows the help sections in one dialog, where mode picks the visible one and supplies the
 * dialog's title and icon. Everything comes from the table HELP_SECTIONS: its keys form the type
 * of mode, and its draw functions fill the dialog.
 */
import type { ReactNode } from 'react'
import { Icon } from '../../theme/Icon'
import type { IconName } from '../../theme/icons'
import { Dialog } from '../controls/overlays/Dialog'
import { FeedbackForm } from '../About/FeedbackForm'
import { ApiGuide, Changelog, Docs, Shortcuts, VersionInfo } from './sections'
import { Onboarding } from './Onboarding'
import './help.css'

interface Section {
  title: string
  icon: IconName
  /**
   * Receives the dialog's onClose, which only the onboarding uses, so that its last step can close
   * the dialog.
   */
  draw(onClose: () => void): ReactNode
}

/**
 * Checked with satisfies and not annotated as a Record, which would widen the keys to string and
 * make HelpSection accept any text.
 */
const HELP_SECTIONS = {
  docs: { title: '产品文档', icon: 'BookOpen', draw: () => <Docs /> },
  shortcuts: { title: '快捷键参考', icon: 'Keyboard', draw: () => <Shortcuts /> },
  api: { title: 'API 文档', icon: 'Plug', draw: () => <ApiGuide /> },
  changelog: { title: '更新日志', icon: 'ClipboardList', draw: () => <Changelog /> },
  version: { title: '版本信息', icon: 'Info', draw: () => <VersionInfo /> },
  onboarding: { title: '新手引导', icon: 'Rocket', draw: (onClose) => <Onboarding onClose={onClose} /> },
  feedback: { title: '意见反馈', icon: 'MessageSquare', draw: () => <FeedbackForm /> },
} satisfies Record<string, Section>

export type HelpSection = keyof typeof HELP_SECTIONS

interface HelpModalProps {
  visible: boolean
  mode: HelpSection
  onClose(): void
}

/** The help dialog. All sections stay mounted, so that typed feedback isn't lost. */
export function HelpModal({ visible, mode, onClose }: HelpModalProps) {
  const { title, icon } = HELP_SECTIONS[mode]
  return (
    <Dialog
      className="help"
      title={
        <>
          <Icon name={icon} size={18} />
          {title}
        </>
      }
      width={640}
      isOpen={visible}
      onClose={onClose}
    >
      {(Object.entries(HELP_SECTIONS) as [HelpSection, Section][]).map(([id, { draw }]) => (
        <div key={id} hidden={id !== mode}>
          {draw(onClose)}
        </div>
      ))}
    </Dialog>
  )
}
