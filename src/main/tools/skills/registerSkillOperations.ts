import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { SkillListEntry } from '../../../shared/hostApi/skills'
import { failure } from '../../../shared/result'
import { folderSize } from '../../base/files/folderSize'
import type { PartOf } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import { getDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { importSkills } from './importSkills'
import { loadAllSkills, type SkillMeta } from './loadSkills'
import { addSkill, installFolder, projectSkillsFolder } from './projectSkillsFolder'
import {
  getSkillState,
  isFromProject,
  isSkillEnabled,
  isSkillAllowed,
  setAllowed,
  setAutoUseSkills,
  setSkillEnabled,
  syncLegacyDisabled,
} from './skillState'
import { categorizeSkill } from './categorizeSkill'

export function registerSkillOperations(bridge: Bridge): void {
  bridge.handle('skills', { ...folders, ...switches })
}

const folders = {
  list: (project) =>
    attempt(async () => Promise.all((await loadAllSkills(projectFolderOf(project))).map(entryOf))),
  installToProject: (slug, project) =>
    attempt(async () => {
      const skill = await findSkill(slug, project)
      if (!skill || skill.source === 'program') throw new Error(`无法安装技能 ${slug}`)
      if (skill.source === 'global') await addSkill(installFolder(projectFolderOf(project)), skill.dir)
    }),
  uninstallFromProject: (slug, project) =>
    attempt(async () => {
      const skill = await findSkill(slug, project)
      if (skill?.source !== 'project') throw new Error(`技能 ${slug} 不存在于项目中`)
      await rm(skill.dir, { recursive: true })
      await setAllowed(skill.dir, undefined)
    }),
  import: (source, project) => attempt(() => importSkills(source, project)),
  allowProject: (isAllowed, project) =>
    attempt(async () => {
      const skills = projectSkillsFolder(projectFolderOf(project))
      if (skills) await setAllowed(skills, isAllowed)
    }),
  getMd: (slug, project) =>
    attempt(async () => {
      const skill = await findSkill(slug, project)
      if (!skill) throw new Error(`找不到技能 ${slug} 的 SKILL.md`)
      return skill.raw
    }),
} satisfies PartOf<'skills'>

const changeState = (change?: Promise<void>) => attempt(() => Promise.resolve(change).then(getSkillState))

const switches = {
  getState: () => changeState(),
  setEnabled: (slug, isEnabled) =>
    slug ? changeState(setSkillEnabled(slug, isEnabled)) : failure(undefined, '缺少 slug'),
  setAutoUse: (isOn) => changeState(setAutoUseSkills(isOn)),
  syncLegacyDisabled: (ids) => changeState(syncLegacyDisabled(ids.map((id) => id.replace(/^skill:/, '')))),
} satisfies PartOf<'skills'>

const projectFolderOf = (project?: string): string => project || getDefaultWorkspacePath()

/** Finds a skill by the slug that the page has sent. The slug is never used as a path. */
async function findSkill(slug: string, project?: string): Promise<SkillMeta | undefined> {
  return (await loadAllSkills(projectFolderOf(project))).find((skill) => skill.slug === slug)
}

async function entryOf(skill: SkillMeta): Promise<SkillListEntry> {
  const { slug, name, description, version, source, dir } = skill
  return {
    ...{ slug, path: join(dir, 'SKILL.md'), name, description: description || name, version, source },
    ...categorizeSkill(slug, description),
    size: await folderSize(dir),
    isEnabled: isSkillEnabled(slug),
    isForeign: isFromProject(skill),
    isHeldBack: isSkillAllowed(skill) !== true,
  }
}

async function attempt<Data>(action: () => Promise<Data>) {
  try {
    return { success: true as const, data: await action() }
  } catch (error) {
    return failure(error)
  }
}
