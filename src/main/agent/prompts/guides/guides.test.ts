/*
 * Checks which layout guides a goal brings up, in which order, and how they are combined with the
 * rules for a kind of task. The prompt store is replaced by a mock that holds an empty list, so
 * the built-in guides apply until the last test stores one. The guide module keeps stored guides
 * for as long as it is loaded, and nothing here clears them. The last test therefore has to stay
 * last: after it, a goal with "vue" would find the stored guide.
 */
import { afterEach, expect, test, vi } from 'vitest'
import * as promptStore from '../../../cloud/client/promptStore'
import { initProjectStructureGuides, matchProjectStructureGuides } from './projectStructureGuide'
import { buildTaskCategoryGuide } from './taskCategoryGuide'

// Vitest moves this call above the imports, so the guide modules get the mock when they load. '[]'
// is a valid list without guides.
vi.mock('../../../cloud/client/promptStore', () => ({
  PROJECT_STRUCTURE_GUIDES: 'guides',
  getPrompt: vi.fn(async () => '[]'),
  getPromptSync: vi.fn(() => '[]'),
}))
afterEach(() => vi.mocked(promptStore.getPromptSync).mockReturnValue('[]'))

/**
 * Reduces each guide to the label in its leading full-width brackets, so the expectations don't
 * depend on the wording after it. A guide without such a label gives undefined.
 */
const labels = (goal: string) =>
  matchProjectStructureGuides(goal).map(({ guide }) => /^（(.+?)）/.exec(guide)?.[1])

// The results follow the order of the built-in list, not of the words in the goal. The fourth goal
// matches four kinds, but only three are kept, so Go drops out; "docker compose" also finds
// Android, which has "compose" as a keyword and stands earlier.
test.each([
  ['', []],
  ['写一首诗', []],
  ['用 Vue 和 Python 做一个 server', ['Vue/Vite 项目', 'Python 项目', '后端服务']],
  ['vue react html golang', ['Vue/Vite 项目', 'React 项目', '静态站点']],
  ['docker compose', ['Kotlin/Android 项目', 'Docker/部署项目']],
])('the goal "%s" is laid out as %j', (goal, expected) => {
  expect(labels(goal)).toEqual(expected)
})

// "constructor" stands for a name that every plain object inherits; it must count as an unknown
// category, just like "qa". The doc-gen rules are four, so a fifth line appears only from
// complexity 4 on. A tool-task has no rules of its own, and with an empty goal nothing is left.
test('a guide stands for its kind of task, and for the project that the goal wants made', () => {
  const structure = '## 新建项目目录结构（必须遵守）'
  expect(buildTaskCategoryGuide('qa', 5, 'vue')).toBe('')
  expect(buildTaskCategoryGuide('constructor', 5, 'vue')).toBe('')
  expect(buildTaskCategoryGuide('code-task', 3, '新建一个工具')).toContain(structure)
  expect(buildTaskCategoryGuide('code-task', 3, '修复 vue 页面')).not.toContain(structure)
  expect(buildTaskCategoryGuide('tool-task', 3, '用 vue 做一个网站')).toContain('（Vue/Vite 项目）')
  expect(buildTaskCategoryGuide('doc-gen', 3, '')).not.toContain('5. ')
  expect(buildTaskCategoryGuide('doc-gen', 4, '')).toContain('\n5. 本任务复杂度较高')
  expect(buildTaskCategoryGuide('tool-task', 3, '')).toBe('')
})

test('a stored guide replaces the built-in one and comes last, also after the store has forgotten it', async () => {
  // Of the three entries only the first survives: the number 7 is dropped from its keywords, the
  // second has no keywords, and null is no record.
  const stored = [{ keywords: ['vue', 7], guide: '（我们的 Vue）' }, { keywords: [], guide: 'x' }, null]
  // Answers a single read, the one inside `initProjectStructureGuides`. The read made through
  // `labels` gets '[]' again, so the guide can only come from what the module has kept.
  vi.mocked(promptStore.getPromptSync).mockReturnValueOnce(JSON.stringify(stored))
  await initProjectStructureGuides()
  // The built-in Vue entry is gone because its first keyword is also "vue". The stored one comes
  // after the backend guide, although "vue" stands first in the goal.
  expect(labels('vue 后端')).toEqual(['后端服务', '我们的 Vue'])
})
