/*
 * Validates and normalises a page's task request before it is used. Fields differ in strictness: a
 * wrong required value rejects the request, an omitted or null optional one gets a default, and
 * fields with `catch` silently fall back when their value is wrong. `CheckedRequest` is derived
 * from the schema's output, so it describes the values after these conversions.
 */
import { z } from 'zod'
import type { TaskRequest } from '../../../shared/agent/requests'

const text = z.string()
/** What a page leaves out may also arrive as null. */
const optionalText = text.nullish().transform((value) => value || undefined)
/**
 * Accepts 1 to 200 letters, digits and `_ . : -`. `team:1` passes, while `a/b` and an empty ID
 * don't.
 */
const taskId = text.regex(/^[\w.:-]{1,200}$/)

/**
 * Zero fails here. As `facts` has its `catch` on the whole object, a `contextLength` of 0 also
 * discards a valid `vision` beside it.
 */
const size = z.number().positive().optional()

/**
 * A malformed attachment or earlier message rejects the request. A malformed flag or
 * `allowedCalls` entry instead counts as not given, and one bad entry drops the whole list of
 * allowed calls.
 */
const context = z.object({
  workspacePath: optionalText,
  conversationId: optionalText,
  conversationContext: optionalText,
  visionAttachments: z
    .array(z.object({ name: text, dataUrl: text }))
    .nullish()
    .transform((value) => value ?? []),
  attachedFiles: z
    .array(z.object({ name: text, base64: text }))
    .nullish()
    .transform((value) => value ?? []),
  _debugMode: z.literal('analysis-only').optional().catch(undefined),
  goal: optionalText,
  earlierMessages: z
    .array(
      z.object({
        id: text,
        role: z.enum(['user', 'assistant']),
        taskId: taskId.optional(),
        content: text,
        said: text.optional(),
      }),
    )
    .nullish()
    .transform((value) => value ?? []),
  approvesPlans: z.boolean().optional().catch(undefined),
  isUnattended: z.boolean().optional().catch(undefined),
  allowedCalls: z
    .array(z.object({ toolName: text, subject: text, folder: text.optional() }))
    .optional()
    .catch(undefined),
  /** What else it holds is judged when the task is restored. */
  checkpoint: z
    .looseObject({ workspacePath: optionalText.catch(undefined) })
    .nullish()
    .catch(undefined),
  reply: optionalText,
})

/**
 * Descriptive fields of a role must not cost the role itself: a missing or wrong one becomes an
 * empty text.
 */
const roleText = text.catch('')

/**
 * `trim` comes before `min(1)`, so a name of mere spaces fails. A role that fails is dropped by
 * `customRoles`, and the others remain.
 */
const customRole = z.object({
  id: text.min(1),
  name: text.trim().min(1),
  systemPrompt: text.trim().min(1),
  emoji: roleText,
  title: roleText,
  description: roleText,
  color: roleText,
  deliverablePrompt: roleText,
})

/**
 * Keys not listed here are stripped. Numbers in `agentSettings` are brought into range, not
 * rejected: a temperature of 3 becomes 2, and `maxIterations` 2.7 becomes 2 and -1 becomes 0. A
 * missing `context` is parsed from an empty object, so its lists exist in either case.
 */
const request = z.object({
  taskId,
  userId: optionalText,
  goal: text,
  provider: text,
  model: text,
  apiKey: optionalText,
  baseUrl: optionalText,
  facts: z
    .object({
      contextLength: size,
      answerLimit: size,
      vision: z.boolean().optional(),
      callsTools: z.boolean().optional(),
      reasons: z.boolean().optional(),
    })
    .optional()
    .catch(undefined),
  mode: optionalText,
  stepByStep: z
    .boolean()
    .nullish()
    .transform((value) => value ?? false),
  enabledTools: z
    .array(text)
    .nullish()
    .transform((value) => value ?? []),
  agentSystemPrompt: optionalText,
  agentSettings: z
    .object({
      temperature: z.number().transform((value) => Math.min(Math.max(value, 0), 2)),
      maxIterations: z.number().transform((value) => Math.max(Math.floor(value), 0)),
      autoApproveTools: z.boolean(),
    })
    .nullish()
    .transform((value) => value ?? undefined),
  memories: z
    .array(z.object({ title: text.catch(''), content: text }))
    .nullish()
    .transform((value) => value ?? []),
  roleIds: z
    .array(text)
    .nullish()
    .transform((value) => value ?? []),
  mayBeAlone: z.boolean().optional().catch(undefined),
  /** What is no role is left out: they come from the settings of a service. */
  customRoles: z
    .array(customRole.optional().catch(undefined))
    .nullish()
    .catch([])
    .transform((roles) => roles?.filter((role) => role !== undefined) ?? []),
  context: context.nullish().transform((value) => value ?? context.parse({})),
})

export type CheckedRequest = z.output<typeof request>

/** Throws a text for the user when the page's request has another form. */
export function checkRequest(value: TaskRequest): CheckedRequest {
  const { data, error } = request.safeParse(value)
  if (data) return data
  // Names only the paths of the failing fields, such as `context.attachedFiles.0.name`, so no
  // values from the request get into the message.
  throw new Error(`任务请求不完整：${error.issues.map(({ path }) => path.join('.')).join('、')}`)
}
