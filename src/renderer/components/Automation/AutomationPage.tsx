/*
 * Puts together the two tabs of the automation page and the dialog for creating a task. Choosing a
 * template sets `created`, which mounts the dialog over the page; closing clears it. Both tabs
 * open conversations through the same function, which also receives `onNavigate` to change the
 * view.
 */
import { useState } from 'react'
import type { ViewProps } from '../../views'
import { Page } from '../controls/layout/Page'
import { Tabs } from '../controls/layout/Tabs'
import { AutomationList } from './AutomationList'
import { CreateAutomation } from './CreateAutomation'
import { ExecutionLog } from './ExecutionLog'
import { TemplateList } from './TemplateList'
import type { AutomationTemplate } from './templates'
import { openConversation } from './useAutomationNotifications'
import './automation.css'

/**
 * `as const` keeps the ids as literals, so that the tab state below accepts only these.
 */
const TABS = [
  { id: 'tasks', label: '任务管理', icon: 'Zap' },
  { id: 'history', label: '执行记录', icon: 'History' },
] as const

/** The page for scheduled tasks and their log. */
export function AutomationPage({ onNavigate }: ViewProps) {
  const [tab, setTab] = useState<(typeof TABS)[number]['id']>('tasks')
  // The object says that the dialog is open, the template inside is optional. `{ template:
  // undefined }` therefore opens an empty form, while undefined closes the dialog.
  const [created, setCreated] = useState<{ template?: AutomationTemplate }>()
  const open = (conversationId: string) => openConversation(conversationId, onNavigate)
  return (
    <>
      <Page
        className="automation"
        title="自动化"
        beside={<Tabs label="自动化" choices={TABS} current={tab} onChange={setTab} />}
      >
        {tab === 'tasks' ? (
          <>
            <TemplateList onChoose={(template) => setCreated({ template })} />
            <AutomationList onOpenConversation={open} />
          </>
        ) : (
          <ExecutionLog onOpenConversation={open} />
        )}
      </Page>
      {created && <CreateAutomation {...created} onClose={() => setCreated(undefined)} />}
    </>
  )
}
