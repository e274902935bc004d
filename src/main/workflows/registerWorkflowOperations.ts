/*
 * Answers the page's `workflow.*` requests: checks and schedules are worked out directly from the
 * definition, while everything about a run goes through one engine that is created at
 * registration. Requests name a run by its id, which is looked up in the engine each time.
 * Progress flows the other way, as `onEvent` messages to the windows.
 */
import { failure } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import type { DesktopShell } from '../desktop/DesktopShell'
import type { NodeServices } from './nodeExecutors'
import { getParallelGroups, schedule, validate } from './schedule'
import { WorkflowEngine } from './WorkflowEngine'

interface WorkflowServices extends NodeServices {
  shell: Pick<DesktopShell, 'messageBox' | 'windows'>
}

/**
 * Registers the handlers of `workflow.*`. Events are sent to all windows, because any of them can answer a request
 * for input.
 */
export function registerWorkflowOperations(bridge: Bridge, services: WorkflowServices): void {
  const engine = new WorkflowEngine(services, (event) => {
    for (const window of services.shell.windows()) bridge.send(window, 'workflow', 'onEvent', event)
  })
  bridge.handle('workflow', {
    validate(definition) {
      // Inside a shorthand method its name isn't bound, so this calls the imported function and
      // not the handler itself.
      const errors = validate(definition)
      return { valid: errors.length === 0, errors }
    },
    schedule(definition) {
      const plan = schedule(definition)
      if (plan.error !== undefined) return failure(plan.error)
      return { success: true, executionOrder: plan.executionOrder, parallelGroups: getParallelGroups(plan) }
    },
    execute(definition, input, surroundings) {
      // Only a refusal to start is caught here. Nodes that fail later show up in the events and in
      // `getRun`.
      try {
        const { id, status } = engine.execute(definition, input, surroundings)
        return { success: true, runId: id, status }
      } catch (error) {
        return failure(error)
      }
    },
    getRun(runId) {
      const run = engine.find(runId)?.run
      return run ? { success: true, run } : failure('Run not found')
    },
    listRuns: (workflowId) => engine.listRuns(workflowId),
    cancel(runId) {
      // Success means that the run was found, even if it had already ended.
      const execution = engine.find(runId)
      execution?.cancel()
      return { success: execution !== undefined }
    },
    pause: (runId) => ({ success: engine.find(runId)?.pause() ?? false }),
    resume: (runId) => ({ success: engine.find(runId)?.resume() ?? false }),
    provideInput: (runId, input) => ({ success: engine.find(runId)?.provideInput(input) ?? false }),
  })
}
