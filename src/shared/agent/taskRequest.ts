import { z } from 'zod'
import type { TaskCheckpoint } from './records'

// The page imports only types from here, so that zod stays out of its bundle.

const text = z.string()
const taskId = text.regex(/^[\w.:-]{1,200}$/)

/** A field that may be missing. A caller may also send `null` for it. */
const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema
    .nullable()
    .transform((value) => value ?? undefined)
    .optional()

/** Like `optional`; an empty text counts as missing, too. */
const optionalText = text
  .nullable()
  .transform((value) => value || undefined)
  .optional()

/** A field that is read from stored data: a value of the wrong type counts as missing and doesn't stop the task. */
const optionalIfValid = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

const allowedCall = z.object({ toolName: text, subject: text, folder: text.optional() })

/** A call that the user was asked about, and has allowed. */
export type AllowedCall = z.infer<typeof allowedCall>

const earlierMessage = z.object({
  id: text,
  role: z.enum(['user', 'assistant']),
  /** The task that wrote this answer. What its model saw is stored under this id. */
  taskId: taskId.optional(),
  /** The message's text, for a model that hasn't seen the message yet. */
  content: text,
  /** The user's words alone, where `content` also holds attached files. */
  said: text.optional(),
})

/** One message of the conversation that a task continues. */
export type EarlierMessage = z.infer<typeof earlierMessage>

const roleText = text.catch('')

const customRole = z.object({
  id: text.min(1),
  name: text.trim().min(1),
  systemPrompt: text.trim().min(1),
  emoji: roleText,
  title: roleText,
  description: roleText,
  color: roleText,
  /** Tells the model what the role has to deliver at the end of its work. */
  deliverablePrompt: roleText,
})

/** A team's role that the cloud service's administrators have added. */
export type CustomRole = z.infer<typeof customRole>

const context = z.object({
  workspacePath: optionalText,
  conversationId: optionalText,
  conversationContext: optionalText,
  visionAttachments: optional(z.array(z.object({ name: text, dataUrl: text }))),
  /** Files that are neither text nor image: the task finds them on disk. `base64` is a data URL. */
  attachedFiles: optional(z.array(z.object({ name: text, base64: text }))),
  _debugMode: optionalIfValid(z.literal('analysis-only')),
  goal: optionalText,
  /** The whole conversation before the task, the newest message last. */
  earlierMessages: optional(z.array(earlierMessage)),
  /** The conversation's plans are carried out without asking the user. */
  approvesPlans: optionalIfValid(z.boolean()),
  /** The hosts that the user has allowed in this conversation, or for this automation. */
  allowedHosts: optionalIfValid(z.array(text)),
  /** The tools of plugins and MCP servers that the user has allowed in this conversation. */
  allowedTools: optionalIfValid(z.array(text)),
  /** The files without a copy, and folders with such files, that the user has allowed commands to overwrite. */
  allowedOverwrites: optionalIfValid(z.array(text)),
  /** The task was started by a schedule, so no user can answer questions. */
  isUnattended: optionalIfValid(z.boolean()),
  /** What an unattended task may do although it can't be undone. */
  allowedCalls: optionalIfValid(z.array(allowedCall)),
  /** The stored state of the task to resume. Its other fields are checked when the task is restored. */
  checkpoint: optionalIfValid(
    z
      .looseObject({ workspacePath: optionalText.catch(undefined) })
      .transform((record) => record as Partial<TaskCheckpoint>),
  ),
  /**
   * The user's reply to the question with which the checkpoint's task ended. Missing when that task was interrupted.
   */
  reply: optionalText,
})

/** Everything a page can ask of a task. A new setting is one more field here. */
export const taskRequest = z.object({
  taskId,
  /** The account that owns the task. Lessons and open goals aren't shared with other accounts. */
  userId: optionalText,
  goal: text,
  provider: text,
  model: text,
  apiKey: optionalText,
  baseUrl: optionalText,
  /** Model properties that the user has entered. They override the program's own table. */
  facts: optionalIfValid(
    z.object({
      contextLength: z.number().positive().optional(),
      answerLimit: z.number().positive().optional(),
      vision: z.boolean().optional(),
      callsTools: z.boolean().optional(),
      reasons: z.boolean().optional(),
    }),
  ),
  /** "craft" when missing; also "plan", which shows a plan first, and "ask", which answers without tools. */
  mode: optionalText,
  /** The user confirms every tool call. */
  stepByStep: optional(z.boolean()),
  /** Names of the tools that may be used. An empty list means all. */
  enabledTools: optional(z.array(text)),
  /** The role prompt of the chosen agent. */
  agentSystemPrompt: optionalText,
  /** Settings of the chosen agent; the defaults apply without one. */
  agentSettings: optional(
    z.object({
      temperature: z.number().transform((value) => Math.min(Math.max(value, 0), 2)),
      maxIterations: z.number().transform((value) => Math.max(Math.floor(value), 0)),
      autoApproveTools: z.boolean(),
    }),
  ),
  memories: optional(z.array(z.object({ title: text.catch(''), content: text }))),
  /** The members of the team that carries out the task. */
  roleIds: optional(z.array(text).readonly()),
  /** Only those members work that have something to do. If none has, such as for a question, a single agent answers. */
  onlyNeeded: optionalIfValid(z.boolean()),
  /** Roles from the cloud service's settings. Invalid ones are left out. */
  customRoles: optionalIfValid(
    z
      .array(optionalIfValid(customRole))
      .transform((roles) => roles.filter((role) => role !== undefined))
      .readonly(),
  ),
  context: context.nullish().transform((value) => value ?? {}),
})

export type TaskRequest = z.infer<typeof taskRequest>

export type TaskRequestContext = TaskRequest['context']

export interface TeamTaskRequest extends TaskRequest {
  roleIds: readonly string[]
}
