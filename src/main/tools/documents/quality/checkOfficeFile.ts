import { messageOf } from '../../../../shared/result'
import type { OfficeJob } from '../packOfficeFile'
import { checkSlides } from './checkSlides'
import { checkWordFile } from './checkWordFile'
import { checkWorkbook } from './checkWorkbook'
import { Findings, type FormatIssue } from './findings'

const checks = { word: checkWordFile, slides: checkSlides, workbook: checkWorkbook }

/** What a finished file lacks of a document of its kind. */
export async function checkOfficeFile(
  bytes: Uint8Array,
  { kind, subType }: Pick<OfficeJob, 'kind' | 'subType'>,
): Promise<FormatIssue[]> {
  const findings = new Findings()
  try {
    await checks[kind](bytes, subType, findings)
  } catch (error) {
    findings.add('critical', 'structure', `文件无法解析: ${messageOf(error)}`)
  }
  return findings.issues
}
