/*
 * Offers the automation templates as cards that can be narrowed down by category. A click on a
 * card passes its template to onChoose, while the add button calls it without one to ask for an
 * empty form. Each card's schedule text comes from newForm and describeSchedule, so it matches
 * what the form will hold.
 */
import { useState } from 'react'
import { Icon } from '../../theme/Icon'
import { Button } from '../controls/buttons/Button'
import { Tabs } from '../controls/layout/Tabs'
import { newForm } from './automationForm'
import { describeSchedule } from './describeAutomation'
import { AUTOMATION_TEMPLATES, TEMPLATE_CATEGORIES, type AutomationTemplate } from './templates'

type Category = AutomationTemplate['category'] | 'all'

/**
 * Built once when the module loads, and only from categories that have a template, so no tab leads
 * to an empty list. The Set drops duplicates but keeps the order of first appearance: ci-cd,
 * monitor, report, data, reminder.
 */
const CATEGORIES: { id: Category; label: string }[] = [
  { id: 'all', label: '全部' },
  ...[...new Set(AUTOMATION_TEMPLATES.map(({ category }) => category))].map((id) => ({
    id,
    label: TEMPLATE_CATEGORIES[id],
  })),
]

/** Templates for automations, and a button for an empty form. */
export function TemplateList({ onChoose }: { onChoose(template?: AutomationTemplate): void }) {
  const [category, setCategory] = useState<Category>('all')
  const shown = AUTOMATION_TEMPLATES.filter((each) => category === 'all' || each.category === category)
  return (
    <section>
      <div className="automation-bar">
        <h2>
          <Icon name="Package" size={15} />
          自动化模板
        </h2>
        <Tabs label="模板分类" choices={CATEGORIES} current={category} onChange={setCategory} />
        <Button kind="primary" icon="Plus" onClick={() => onChoose()}>
          添加任务
        </Button>
      </div>
      <div className="automation-templates">
        {shown.map((template) => (
          <button key={template.id} type="button" onClick={() => onChoose(template)}>
            <Icon name={template.icon} size={18} />
            <strong>{template.title}</strong>
            <span>{template.description}</span>
            <small>
              <Icon name="Timer" size={12} /> {describeSchedule(newForm(template))}
            </small>
            <i>+ 添加</i>
          </button>
        ))}
      </div>
    </section>
  )
}
