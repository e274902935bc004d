import { access, mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { parseVesk } from '../../shared/agentFiles/agentFile'
import type { AgentFileEntry, AgentLooks } from '../../shared/hostApi/agentFiles'
import type { AgentDefinition } from '../../shared/hostApi/agentManager'
import type { JsonRecord } from '../../shared/record'
import { KeyedQueue } from '../../shared/KeyedQueue'
import { ignoreMissing, isMissing } from '../base/files/fileEntry'
import { realPathOf } from '../base/files/paths'
import { writeWhole } from '../base/files/writeWhole'
import { replaceForbidden, toFileName } from '../../shared/text/fileName'
import { type AgentManager, completeAgent } from './AgentManager'
import { agentToVesk, serializeVesk, veskToAgent } from './writeAgentFile'

const ENDING = '.vesk'
const newAgent = {
  description: '新创建的智能体',
  icon: '🤖',
  color: '#8b5cf6',
  provider: 'deepseek',
  model: 'deepseek-chat',
  temperature: 0.7,
  maxIterations: 0,
  autoApproveTools: false,
  tools: ['file-read'],
  tags: [],
}

/** Manages agents as text files in a folder. A file belongs to the agent whose name it contains. */
export class AgentFileService {
  /**
   * Runs one write at a time, so that parallel writes can't create two agents with the same name or overwrite each
   * other's new files.
   */
  private readonly writeQueue = new KeyedQueue()
  /** The entries of the last listing by file name. Unchanged files aren't read again. */
  private knownEntries = new Map<string, AgentFileEntry>()

  constructor(
    readonly agentsDir: string,
    private readonly agents: AgentManager,
  ) {}

  async listFiles(): Promise<AgentFileEntry[]> {
    await mkdir(this.agentsDir, { recursive: true })
    const names = (await readdir(this.agentsDir)).filter((name) => name.endsWith(ENDING))
    const entries: AgentFileEntry[] = []
    // Read one at a time, so that a long list doesn't block other work.
    for (const name of names) {
      const entry = await this.readEntry(name).catch(() => undefined)
      if (entry) entries.push(entry)
    }
    this.knownEntries = new Map(entries.map((entry) => [entry.fileName, entry]))
    return entries.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
  }

  async readFile(fileName: string): Promise<{ content: string; current?: string }> {
    const content = await this.readText(fileName)
    const file = parseVesk(content)
    const agent = file.success && (await this.findAgentByName(file.fields.name))
    if (!agent) return { content }
    const current = agentToVesk(agent)
    const isSame = agentToVesk(describedAgent(file.fields, file.body)).trimEnd() === current.trimEnd()
    return isSame ? { content } : { content, current }
  }

  saveFile(fileName: string, content: string): Promise<{ agentId: string }> {
    return this.writeQueue.run('write', async () => {
      const file = parseVesk(content)
      if (!file.success) throw new Error(file.error)
      await this.write(fileName, content)
      const fields = veskToAgent(file.fields, file.body)
      const known = await this.findAgentByName(fields.name)
      const agent = known && (await this.agents.updateAgent(known.id, fields))
      return { agentId: (agent ?? (await this.agents.createAgent(fields))).id }
    })
  }

  async deleteFile(fileName: string): Promise<void> {
    await rm(this.resolveFileName(fileName)).catch(rethrowAsMissing)
  }

  async createFile(wanted: string, looks: AgentLooks = {}): Promise<{ fileName: string; content: string }> {
    const name = toFileName(basename(wanted).replace(/\.vesk$/i, ''))
    if (!name) throw new Error('文件名为空')
    const fileName = name + ENDING
    const given = Object.fromEntries(Object.entries(looks).filter(([, value]) => value))
    const content = serializeVesk({ ...newAgent, name, ...given }, '在这里编写你的系统提示词……')
    if (!(await this.writeNew(fileName, content))) throw new Error('文件已存在')
    return { fileName, content }
  }

  async ensureAgentFile(agentId: string) {
    const agent = await this.agents.getAgent(agentId)
    if (!agent) throw new Error('智能体未找到')
    const fileName = toFileName(agent.name.replace(/[^\w\-\u4E00-\u9FA5]/g, '_')) + ENDING
    const existed = !(await this.writeNew(fileName, agentToVesk(agent)))
    return { fileName, existed, warning: await this.warningForOtherAgent(agent, fileName) }
  }

  /** Returns a warning if saving the file would change another agent than this one. */
  private async warningForOtherAgent(
    { id, name }: AgentDefinition,
    fileName: string,
  ): Promise<string | undefined> {
    const file = parseVesk(await this.readText(fileName))
    const described = file.success ? String(file.fields.name) : name
    if (described !== name) return `${fileName} 已用于另一个智能体「${described}」，不是「${name}」`
    if ((await this.findAgentByName(name))?.id === id) return undefined
    return `有多个智能体叫「${name}」，保存文件只改动最近修改的那个。请先改名`
  }

  private async readText(fileName: string): Promise<string> {
    return readFile(this.resolveFileName(fileName), 'utf8').catch(rethrowAsMissing)
  }

  /** Returns the full path of a file. Folders in the name are ignored, so the path can't leave the folder. */
  private resolveFileName(name: string): string {
    const base = basename(name, ENDING)
    // On Windows, some names stand for a device or an alternate data stream, and writing to them would lose the
    // content without an error.
    if (replaceForbidden(base) !== base || toFileName(base) === `_${base}`)
      throw new Error(`文件名不可用: ${base}`)
    return join(this.agentsDir, base + ENDING)
  }

  /** Writes a file. If it is a link, writes to its target. */
  private async write(fileName: string, content: string): Promise<void> {
    await writeWhole(realPathOf(this.resolveFileName(fileName)), Buffer.from(content))
  }

  /** Writes a new file. Returns false without changing anything if the file already exists. */
  private writeNew(fileName: string, content: string): Promise<boolean> {
    return this.writeQueue.run('write', async () => {
      const isThere = await access(this.resolveFileName(fileName)).then(() => true, ignoreMissing)
      if (!isThere) await this.write(fileName, content)
      return !isThere
    })
  }

  private async readEntry(fileName: string): Promise<AgentFileEntry> {
    const path = join(this.agentsDir, fileName)
    const updatedAt = (await stat(path)).mtime.toISOString()
    const known = this.knownEntries.get(fileName)
    if (known?.updatedAt === updatedAt) return known
    const baseName = basename(fileName, ENDING)
    const file = parseVesk(await readFile(path, 'utf8'))
    const { name, description, icon, color } = describedAgent(file.success ? file.fields : { name: baseName })
    return { fileName, baseName, name, description, icon, color, updatedAt }
  }

  private async findAgentByName(name: unknown): Promise<AgentDefinition | undefined> {
    return (await this.agents.listAgents()).find((agent) => agent.name === name)
  }
}

const describedAgent = (fields: JsonRecord, body = '') =>
  completeAgent({ id: 'a file', ...veskToAgent(fields, body) })

function rethrowAsMissing(error: unknown): never {
  throw isMissing(error) ? new Error('文件不存在') : error
}
