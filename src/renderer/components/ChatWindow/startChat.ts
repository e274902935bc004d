/*
 * Connects the chat's stores, agents and scheduler for one session. Work that needs the opened
 * conversation is chained to `openChat`, while the watchers of agents and tasks are set up
 * immediately, so that the returned function can end them even if opening is still under way.
 */
import type { Workspace } from '../../../shared/hostApi/workspace'
import { automationScheduler } from '../../stores/automations/automationScheduler'
import { importRemoteConversations, useConversationStore } from '../../stores/conversations/conversationStore'
import { checkpointStore } from '../../stores/tasks/checkpointStore'
import { useTaskStore } from '../../stores/tasks/useTaskStore'
import { openChat } from './state/chatStore'
import { loadSearchDefault } from './state/switches'
import { automationRunner } from './sending/tasks/automationRunner'
import { watchAgents, startCustomAgents } from '../../stores/agents/customAgents'
import { startAgentRuns } from '../../stores/agents/runAgent'
import { sendMessage } from './sending/sendMessage'
import { loadTeamRunSettings } from './team/teamRunSettings'
import { markInterruptedTasks } from './sending/tasks/markInterruptedTasks'
import { syncAgentPhaseData } from './sending/tasks/syncAgentPhaseData'

/**
 * Shows the last conversation, or the folder's, and loads everything else afterwards. Returns a function that stops the
 * chat.
 */
export function startChat(folder?: Workspace | null): () => void {
  // The chat may be stopped while `openChat` is pending. Without this flag, the scheduler would
  // start after its `stop` had been called.
  let hasEnded = false
  void openChat(folder).then(() => {
    if (!hasEnded) automationScheduler.start(automationRunner)
    // Covers the tasks that are already in the store. The subscription below is called only for
    // later changes.
    syncAgentPhaseData(useTaskStore.getState().tasks)
    void importRemoteConversations().catch(() => {}) // tried again at the next start
    void checkpointStore.init()
    void loadSearchDefault()
    void loadTeamRunSettings()
    startAgentRuns(sendMessage)
    void startCustomAgents()
    return markInterruptedTasks()
  })
  const stopFollowing = watchAgents()
  const stopKeeping = useTaskStore.subscribe(({ tasks }, before) => syncAgentPhaseData(tasks, before.tasks))
  return () => {
    hasEnded = true
    // `null` means "not loaded", unlike an empty list: `startNewConversation` does nothing until
    // the summaries have been loaded again.
    useConversationStore.setState({ summaries: null }) // the next user has other conversations
    automationScheduler.stop()
    stopFollowing()
    stopKeeping()
  }
}
