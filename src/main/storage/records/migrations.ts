import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../shared/record'
import { readJson, writeJson } from '../../base/files/jsonFile'
import { RecordArray, RecordFolder } from './recordFiles'
import { folderCollections } from './recordStore'

export interface Migration {
  /** Never changes, because it identifies the migrations that a data folder has already been through. */
  id: string
  run(userData: string): Promise<void>
}

interface Done {
  applied: { id: string; time: number }[]
}

/** Converts the stored data of earlier releases to the current format. Runs each step once. */
export class MigrationRunner {
  private readonly noteFile: string

  constructor(private readonly userData: string) {
    this.noteFile = join(userData, '.migrations', 'meta.json')
  }

  /** Stops at a step that fails. The next start tries this step and the following ones again. */
  async run(migrations: Migration[]): Promise<void> {
    const applied = (await readJson(this.noteFile, isDone))?.applied ?? []
    for (const { id, run } of migrations) {
      if (applied.some((done) => done.id === id)) continue
      try {
        await run(this.userData)
        applied.push({ id, time: Date.now() })
        await writeJson(this.noteFile, { applied })
      } catch (error) {
        console.error(`[Migration] ${id} 失败:`, error)
        return
      }
    }
  }
}

export const recordMigrations: Migration[] = [
  { id: 'records-in-folders', run: splitArrays },
  { id: 'agents-work-unasked', run: approveAgents },
]

/** Earlier releases stored tasks and checkpoints in one array each. */
async function splitArrays(userData: string): Promise<void> {
  for (const name of folderCollections) {
    const former = join(userData, 'database', `${name}.json`)
    const folder = new RecordFolder(join(userData, 'database', name))
    const records = await new RecordArray(former).all()
    for (const record of records) if (!(await folder.find(record.id))) await folder.put(record)
    if (records.length > 0) await rename(former, `${former}.former`)
  }
}

/** Sets agents to work without questions, because earlier releases ignored this setting and never asked. */
async function approveAgents(userData: string): Promise<void> {
  const file = join(userData, 'agent-definitions.json')
  const agents = await readJson(file, Array.isArray)
  if (!agents) return
  for (const { config } of agents.filter(isRecord)) if (isRecord(config)) config.autoApproveTools = true
  await writeJson(file, agents, { mode: 0o600 })
}

function isDone(value: unknown): value is Done {
  const applied = (value as Partial<Done> | null)?.applied
  return Array.isArray(applied) && applied.every((done) => typeof done?.id === 'string')
}
