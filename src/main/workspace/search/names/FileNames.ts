import { basename, join } from 'node:path'
import type { FoundFiles } from '../../../../shared/hostApi/workspace'
import { RequestWorker } from '../../../base/processes/RequestWorker'
import type { NameQuery, NameQueryResult } from './fileNames.worker'

/** Finds files by name while the user types. A worker keeps the file lists until nobody has searched for some time. */
export class FileNames {
  private readonly worker = new RequestWorker('fileNames')

  async find(folder: string, query: string, withHidden = false): Promise<FoundFiles> {
    const request: NameQuery = { folder, query, withHidden }
    const { files, isReading } = await this.worker.ask<NameQueryResult>(request)
    const found = files.map(({ path, positions }) => ({
      name: basename(path),
      path: join(folder, path),
      place: path,
      positions,
    }))
    return { files: found, isReading }
  }

  close(): void {
    this.worker.close(new Error('文件搜索已停止'))
  }
}
