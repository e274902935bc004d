/*
 * Checks that the models, features and packages named in a goal turn up in what was written.
 * extractConstraints supplies the wishes, and readAll joins the changed sources and the manifest
 * into one text. Each wish that isn't found there adds a line to the output, and a single one
 * fails the check. This is a search for text: it doesn't run the product.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { entryAt } from '../../../base/files/fileEntry'
import { sourcesChangedBy } from '../project/changedSources'
import { type CheckResult, passed } from '../checks/CheckResult'
import { type Constraints, extractConstraints } from './extractConstraints'

/**
 * A file of this many bytes or more is left out of the search.
 */
const longestFile = 2_000_000

const featureMarks: Record<Constraints['features'][number], RegExp> = {
  stream:
    /\bstream["']?\s*[:=]\s*true\b|response\s*\.\s*body\s*\.\s*getReader|\bon\s*\(\s*["']message["']|ReadableStream|EventSource|event-stream|for await/i,
  darkmode: /dark\s*-?mode|暗模式|暗黑模式|夜间模式|prefers-color-scheme|\bdark\b/i,
}

/** Holds what the task has written against the models, features and packages that its goal names. */
export async function verifyRequirements(
  goal: string,
  records: readonly ToolExecutionRecord[],
  folder: string,
  /** Those of a team whose goal it is, too. */
  madeByOthers: readonly string[] = [],
): Promise<CheckResult> {
  const { models, features, deps } = extractConstraints(goal)
  const files = new Set(records.flatMap(sourcesChangedBy))
  // Without a wish, or without a source changed by these records, there is nothing to hold the
  // goal against. Files made by others don't change that.
  if (models.length + features.length + deps.length === 0 || files.size === 0) return passed
  // The manifest is added so that a declared package counts even if no changed source mentions it.
  // The set keeps a file from being read twice.
  const product = await readAll([...new Set([...files, ...madeByOthers]), join(folder, 'package.json')])
  // Model names are compared without regard to case, package names exactly, and features by their
  // marks in the code.
  const missing = [
    ...models
      .filter((model) => !product.toLowerCase().includes(model.toLowerCase()))
      .map((model) =>
        complaint(
          'model',
          model,
          `产物中未找到模型「${model}」。请确认实际调用的模型名与要求一致（注意 GLM-4-flash ≠ GLM-4.7-Flash，大小写/版本号需精确匹配）。`,
        ),
      ),
    ...features
      .filter((feature) => !featureMarks[feature].test(product))
      .map((feature) =>
        complaint(
          'feature',
          feature,
          `产物中未找到「${feature}」的真实实现。若任务要求流式/打字机，必须 stream:true 且边收边渲染，而非非流式 + setInterval 假打字。`,
        ),
      ),
    ...deps
      .filter((name) => !product.includes(name))
      .map((name) => complaint('dep', name, `产物中未引用依赖「${name}」。`)),
  ]
  return missing.length === 0
    ? passed
    : { ok: false, output: ['[结构化需求验收未达成]', ...missing].join('\n') }
}

function complaint(kind: string, expected: string, detail: string): string {
  return `  ❌ ${kind} 要求「${expected}」：${detail}（实际：未找到）`
}

async function readAll(files: string[]): Promise<string> {
  // A file without an entry gets the limit as its size and so counts as empty.
  const read = (file: string) =>
    (entryAt(file)?.size ?? longestFile) < longestFile ? readFile(file, 'utf8') : ''
  // The async wrapper turns an error thrown by the size lookup into a rejection too, so one
  // unreadable file adds empty text instead of failing the whole check.
  const texts = await Promise.all(files.map(async (file) => read(file)).map((text) => text.catch(() => '')))
  return texts.join('\n')
}
