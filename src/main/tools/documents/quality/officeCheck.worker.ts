import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { unpacksTooLarge } from '../../../base/documents/unpacksTooLarge'
import { messageOf } from '../../../../shared/result'
import type { FileToCheck } from './checkOfficeFile'
import { checkIntegrity } from './checkIntegrity'
import { checkSlides } from './checkSlides'
import { checkWordFile } from './checkWordFile'
import { checkWorkbook } from './checkWorkbook'
import { Findings } from './findings'

const checks: Record<string, typeof checkWordFile> = {
  '.docx': checkWordFile,
  '.xlsx': checkWorkbook,
  '.pptx': checkSlides,
}

const { path, subType, existedBeforeTask } = workerData as FileToCheck
const extension = extname(path).toLowerCase()
const findings = new Findings()
const bytes = await readFile(path)
try {
  if (!(await unpacksTooLarge(bytes))) {
    await checkIntegrity(bytes, findings)
    if (!existedBeforeTask && findings.issues.length === 0)
      await checks[extension]?.(bytes, subType, findings)
  }
} catch (error) {
  findings.add('critical', `无法解析 ${extension.slice(1).toUpperCase()} 文件: ${messageOf(error)}`)
}
parentPort!.postMessage(findings.issues)
