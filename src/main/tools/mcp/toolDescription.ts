import { z } from 'zod'
import { soundSchema } from '../registry/ForeignTool'

/** Each request to the model holds them all. */
const LONGEST_DESCRIPTION = 10_000

const hint = z.boolean().optional().catch(undefined)

/** A tool as its server describes it. What some leave out is made up for; what else they tell stays. */
const toolDescription = z.looseObject({
  name: z.string(),
  description: z
    .string()
    .catch('')
    .transform((text) => text.slice(0, LONGEST_DESCRIPTION)),
  inputSchema: z.unknown().optional().transform(soundSchema),
  annotations: z
    .looseObject({ readOnlyHint: hint, destructiveHint: hint })
    .catch({ readOnlyHint: undefined, destructiveHint: undefined }),
})
export type ToolDescription = z.output<typeof toolDescription>

export const toolPage = z.looseObject({
  tools: z.array(toolDescription).default([]),
  nextCursor: z.string().optional().catch(undefined),
})
