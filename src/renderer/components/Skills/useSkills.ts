/*
 * Loads the skills for a project and offers the functions that change them. The list is read at
 * the start, when the project changes, when the window gets focus and after each successful
 * change. The changes share one path, run, which awaits the host's result, shows a toast and
 * reloads. The setting for automatic use is read once and kept apart from the list.
 */
import { useCallback, useEffect, useState } from 'react'
import type { SkillListEntry, SkillSource } from '../../../shared/hostApi/skills'
import { failure, type Failure } from '../../../shared/result'
import { askIfSure } from '../controls/overlays/ask'
import { showToast } from '../controls/overlays/Toast'

/** The skills that are available in a project, and functions to change them. */
export function useSkills(project?: string) {
  // The project is stored with its list, so that after a switch the old list isn't shown as the
  // new project's: skills is undefined until a matching list arrives.
  const [loaded, setLoaded] = useState<{ project?: string; skills: SkillListEntry[] }>()
  // Counts as on until the host has answered, and stays so if that read fails.
  const [isAutoUse, setAutoUse] = useState(true)
  // Changes only with the project; the effect below then reads the new list and replaces its focus
  // listener.
  const reload = useCallback(
    () => void listSkills(project).then((skills) => setLoaded({ project, skills })),
    [project],
  )
  useEffect(() => {
    reload()
    addEventListener('focus', reload) // the user may have added a skill folder
    return () => removeEventListener('focus', reload)
  }, [reload])
  useEffect(() => {
    void hostApi.skills.getState().then((result) => result.success && setAutoUse(result.data.autoUse))
  }, [])

  /** Shows the result of an action and loads the list again. */
  const run = async (action: Promise<{ success: true } | Failure>, done: string, failed: string) => {
    // A rejected call becomes a failure result, so both kinds of error reach the same toast.
    const result = await action.catch(failure)
    showToast(result.success ? done : `${failed}: ${result.error}`)
    if (result.success) reload()
    // Tells switchAutoUse whether it may update its own state, which reload doesn't cover.
    return result.success
  }
  return {
    /** Undefined until the list has been read. */
    skills: loaded?.project === project ? loaded?.skills : undefined,
    isAutoUse,
    hasProject: project !== undefined,
    reload,
    install: ({ slug }: SkillListEntry) =>
      run(hostApi.skills.installToProject(slug, project), '技能已放进项目', '没能放进项目'),
    async uninstall({ slug, name }: SkillListEntry) {
      // Nothing is removed unless the user confirms.
      if (await askIfSure('卸载技能', '卸载', `「${name}」的文件夹会从项目中删除，无法恢复。`))
        await run(hostApi.skills.uninstallFromProject(slug, project), '技能已卸载', '卸载失败')
    },
    setEnabled: ({ slug }: SkillListEntry, isOn: boolean) =>
      run(
        hostApi.skills.setEnabled(slug, isOn),
        isOn ? '已启用：agent 可按需自动使用该技能' : '已禁用：agent 不会自动使用该技能',
        '操作失败',
      ),
    allowProject: (isAllowed: boolean) =>
      run(
        hostApi.skills.allowProject(isAllowed, project),
        isAllowed ? '已允许使用项目自带的技能' : '不再使用项目自带的技能',
        '操作失败',
      ),
    async switchAutoUse(isOn: boolean) {
      const done = isOn
        ? '已开启自动使用技能：agent 会按任务自动挑选技能'
        : '已关闭自动使用技能：agent 不再自动挑选技能'
      if (await run(hostApi.skills.setAutoUse(isOn), done, '操作失败')) setAutoUse(isOn)
    },
  }
}

/**
 * A failed read gives a toast and an empty list, so callers get a list either way and have no
 * error to handle.
 */
async function listSkills(project?: string): Promise<SkillListEntry[]> {
  const result = await hostApi.skills.list(project)
  if (result.success) return result.data
  showToast(`技能列表加载失败: ${result.error}`)
  return []
}

export type Skills = ReturnType<typeof useSkills>

/**
 * Used for display on cards and in the dialog, and also searched by the page.
 */
export const sourceNames: Record<SkillSource, string> = {
  project: '项目本地',
  global: '全局技能库',
  program: '程序自带',
}
