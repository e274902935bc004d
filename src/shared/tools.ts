/** A tool's risk class; a name that the registry does not know counts as "high". */
export type SecurityLevel = 'low' | 'medium' | 'high'

/** The part of JSON Schema that tools write; what MCP servers send beside it passes unchanged. */
export interface JsonSchema {
  type?: string | string[]
  description?: string
  properties?: Record<string, JsonSchema>
  required?: string[]
  items?: JsonSchema
  enum?: unknown[]
  /** With 0, a required text may be empty. */
  minLength?: number
  /** Call examples: one object of arguments each. */
  examples?: unknown[]
  [keyword: string]: unknown
}

/** Icons that a tool can be drawn with; the page has them all in `theme/icons.ts`. */
export type ToolIcon =
  | 'BookOpen'
  | 'FileSpreadsheet'
  | 'FileText'
  | 'Folder'
  | 'Globe'
  | 'Image'
  | 'Presentation'
  | 'Puzzle'
  | 'Search'
  | 'Settings2'
  | 'SquarePen'
  | 'Terminal'
  | 'Trash2'

/** How the page names and draws a tool's calls. */
export interface ToolDisplay {
  icon: ToolIcon
  /** What is being done; the file, command or address follows it: "写入" a.ts. */
  label: string
}

export interface ToolListEntry {
  name: string
  display?: ToolDisplay
  description: string
  securityLevel: SecurityLevel
  inputSchema: JsonSchema
  /** Agents that are limited to some tools have it all the same. */
  isAlwaysOffered?: boolean
}
