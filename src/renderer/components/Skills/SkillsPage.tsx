/*
 * Lays out the skills page: counts, the switch for automatic use, tabs, search, category filter,
 * cards and the two dialogs. The list and all changes to it come from a single useSkills call,
 * whose result is handed down to the cards and dialogs, so a reload reaches them all. Tab, search
 * text, category and open dialog are local state. The visible cards are computed from the list on
 * each render.
 */
import { useState } from 'react'
import { SKILL_CATEGORIES, type SkillListEntry } from '../../../shared/hostApi/skills'
import type { ViewProps } from '../../views'
import { Button } from '../controls/buttons/Button'
import { Switch, TextField } from '../controls/Fields'
import { EmptyState } from '../controls/lists/EmptyState'
import { Page } from '../controls/layout/Page'
import { Segments, Tabs } from '../controls/layout/Tabs'
import { ImportDialog } from './ImportDialog'
import { SkillCard } from './SkillCard'
import { SkillDialog } from './SkillDialog'
import { sourceNames, useSkills, type Skills } from './useSkills'
import './skills.css'

type TabId = 'installed' | 'market'
/**
 * Stands beside the real categories as a choice that filters nothing, so it must differ from all
 * of them.
 */
const ALL = '全部'
const categories = [ALL, ...SKILL_CATEGORIES].map((id) => ({ id, label: id }))

/**
 * "installed" is for a list with no skills at all, "filtered" for one where the search or category
 * leaves none.
 */
const emptyTexts = {
  installed: {
    title: '尚未安装任何技能',
    hint: '点击「导入 Skill」，或把技能文件夹放进 ~/.rezazevar/skills',
  },
  filtered: { title: '没有找到匹配的技能', hint: '试试调整搜索条件或切换分类' },
  market: {
    title: '还没有在线的技能市场',
    hint: '在 GitHub 等网站上找到技能后，点击「导入 Skill」粘贴它的地址',
  },
}

/** The page for skills: guides that the agent can follow. */
export function SkillsPage({ chatWorkspace }: ViewProps) {
  // Undefined without a workspace; useSkills then reports hasProject as false and the cards offer
  // no copying into a project.
  const project = chatWorkspace?.path
  const actions = useSkills(project)
  const [tab, setTab] = useState<TabId>('installed')
  const [search, setSearch] = useState('')
  const [category, setCategory] = useState(ALL)
  // Holds the slug rather than the entry, so the dialog shows fresh data after a reload and goes
  // away once the skill is no longer listed.
  const [openSlug, setOpenSlug] = useState<string>()
  const [isImporting, setImporting] = useState(false)

  // The default spares the code below a check while the list is being read. The empty state looks
  // at actions.skills instead, so that it doesn't appear before the list is known.
  const { skills = [] } = actions
  // A skill can be enabled and still held back, so of 5 skills with 1 disabled and 1 other held
  // back, 3 count as usable.
  const usable = skills.filter(({ isEnabled, isHeldBack }) => isEnabled && !isHeldBack)
  // Category and search must both match. Spaces around the search text are ignored.
  const shown = skills.filter(
    (skill) => (category === ALL || skill.category === category) && matchesSearch(skill, search.trim()),
  )
  // Looks in the full list, not in the shown one, so a filter can't close an open dialog.
  const open = skills.find(({ slug }) => slug === openSlug)
  return (
    <>
      <Page
        className="skills"
        title="技能管理"
        beside={
          <>
            <p>
              {skills.length} 已安装 · {usable.length} 可用技能
              {chatWorkspace && ` · ${chatWorkspace.name}`}
            </p>
            <AutoUse {...actions} />
          </>
        }
      >
        <div className="page-tools">
          <Tabs
            label="技能"
            choices={[
              { id: 'installed', label: skills.length > 0 ? `已安装 ${skills.length}` : '已安装' },
              { id: 'market', label: '技能市场' },
            ]}
            current={tab}
            onChange={setTab}
          />
          <TextField
            type="search"
            aria-label="搜索技能"
            placeholder="搜索技能名称、描述或标签..."
            value={search}
            onChange={(text) => {
              setSearch(text)
              // The market tab shows no skills, so typing there moves to the list that the search
              // applies to.
              setTab('installed')
            }}
          />
          <Button icon="Plus" onClick={() => setImporting(true)}>
            导入 Skill
          </Button>
        </div>
        {tab === 'market' ? (
          <EmptyState {...emptyTexts.market} />
        ) : (
          <>
            {skills.length > 0 && (
              <Segments label="分类" choices={categories} current={category} onChange={setCategory} />
            )}
            <ForeignSkills {...actions} />
            {shown.length > 0 && (
              <ul className="page-cards skills-cards">
                {shown.map((skill) => (
                  <SkillCard
                    key={skill.slug}
                    skill={skill}
                    actions={actions}
                    onOpen={() => setOpenSlug(skill.slug)}
                  />
                ))}
              </ul>
            )}
            {actions.skills && shown.length === 0 && (
              <EmptyState {...emptyTexts[skills.length === 0 ? 'installed' : 'filtered']} />
            )}
          </>
        )}
      </Page>
      {open && (
        <SkillDialog
          key={open.slug}
          skill={open}
          project={project}
          actions={actions}
          onClose={() => setOpenSlug(undefined)}
        />
      )}
      {isImporting && (
        <ImportDialog project={project} onImported={actions.reload} onClose={() => setImporting(false)} />
      )}
    </>
  )
}

/**
 * Matches any part of a field, whatever the case: "PDF" finds a skill tagged "pdf-tools". Blank
 * text matches every skill.
 */
function matchesSearch({ name, description, source, tags }: SkillListEntry, text: string): boolean {
  // Each field is tested on its own, so a text that spans name and description finds nothing. The
  // displayed source name is included, so "全局" finds the skills of the global library.
  const words = [name, description, sourceNames[source], ...tags]
  return words.some((word) => word.toLowerCase().includes(text.toLowerCase()))
}

/**
 * The switch shows the state held by useSkills, which changes only after the host has accepted it.
 */
function AutoUse({ isAutoUse, switchAutoUse }: Skills) {
  const hint = isAutoUse
    ? '已开启：agent 执行任务时会自动挑选相关技能。点击关闭'
    : '已关闭：agent 不会自动挑选技能。点击开启'
  return (
    <label className="skills-switch" title={hint}>
      自动使用技能
      <Switch isOn={isAutoUse} label="自动使用技能开关" onChange={(isOn) => void switchAutoUse(isOn)} />
    </label>
  )
}

/** Asks whether to use skills that are part of the project, because they influence what the agent does. */
function ForeignSkills({ skills = [], allowProject }: Skills) {
  // One switch covers all of these skills, as allowProject takes no single skill.
  const foreign = skills.filter(({ isForeign }) => isForeign)
  // Without this return, every would be true for an empty list and the switch would show as on.
  if (foreign.length === 0) return null
  // The switch is on only if none is held back: with 3 such skills and 1 held back, it is off.
  return (
    <label className="skills-switch skills-foreign">
      <span>
        这个项目自带 {foreign.length} 个技能。技能会告诉 agent
        怎样做事，包括运行哪些命令；只有信任项目的来源时才允许使用。
      </span>
      <Switch
        isOn={foreign.every(({ isHeldBack }) => !isHeldBack)}
        label="允许使用项目自带的技能"
        onChange={(isAllowed) => void allowProject(isAllowed)}
      />
    </label>
  )
}
