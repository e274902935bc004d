import { knownArguments } from '../PreparedCall'
import { shouldAutoApprove } from './shouldAutoApprove'
import { type Guard, run } from './Guard'

/** The tool itself knows what the user must be asked; beside that counts how much the task may do alone. */
export const consent: Guard = async ({ name, args, tool, context }, { task, toolRegistry }) => {
  if (!tool) return run // the registry refuses it
  const needed = await tool.consentFor(args, context)
  if (needed) return { kind: 'ask', ...needed, isDestructive: true }
  if (shouldAutoApprove(name, task.config.autoApproveLevel, toolRegistry)) return run
  const known = knownArguments(tool, args)
  // Whole: nobody can agree to what they don't see.
  const subject =
    typeof known.command === 'string' && known.command
      ? known.command
      : [tool.display?.label ?? name, ...Object.entries(known).map(lineOf)].join('\n')
  return { kind: 'ask', reason: '这个智能体在写入和运行之前先征得你的同意', subject, isDestructive: false }
}

const lineOf = ([name, value]: [string, unknown]): string =>
  `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`
