/** A tool's risk class; a name that the registry does not know counts as "high". */
export type SecurityLevel = 'low' | 'medium' | 'high'

export interface ToolListEntry {
  name: string
  description: string
  securityLevel: SecurityLevel
  enabled: boolean
}

export interface BackupDiff {
  original: string
  modified: string
}

export interface BackupCounts {
  total: number
  task: number
  history: number
}
