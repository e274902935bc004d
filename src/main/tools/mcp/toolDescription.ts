import { z } from 'zod'
import { toValidSchema } from '../registry/ForeignTool'

/** Limits the length, because every request to the model contains all descriptions. */
const MAX_DESCRIPTION_LENGTH = 10_000

const hint = z.boolean().optional().catch(undefined)

/** Parses a tool's description from its server. Missing fields get defaults, additional fields are kept. */
const toolDescription = z.looseObject({
  name: z.string(),
  description: z
    .string()
    .catch('')
    .transform((text) => text.slice(0, MAX_DESCRIPTION_LENGTH)),
  inputSchema: z.unknown().optional().transform(toValidSchema),
  annotations: z
    .looseObject({ readOnlyHint: hint, destructiveHint: hint })
    .catch({ readOnlyHint: undefined, destructiveHint: undefined }),
})
export type ToolDescription = z.output<typeof toolDescription>

export const toolPage = z.looseObject({
  tools: z.array(toolDescription).default([]),
  nextCursor: z.string().optional().catch(undefined),
})
