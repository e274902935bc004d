import { takeRemoteConversations } from '../../stores/conversations/conversationStore'
import { checkpointStore } from '../../stores/tasks/checkpointStore'
import { useTaskStore } from '../../stores/tasks/useTaskStore'
import { openChat } from './state/chatStore'
import { loadSearchDefault } from './state/switches'
import { settleInterrupted } from './sending/tasks/settleInterrupted'
import { syncAgentPhaseData } from './sending/tasks/syncAgentPhaseData'

/** Shows the conversation that was open last; what it can do without comes afterwards. Answers how to end. */
export function startChat(): () => void {
  void openChat().then(() => {
    syncAgentPhaseData(useTaskStore.getState().tasks)
    void takeRemoteConversations().catch(() => {}) // the next start is another occasion
    void checkpointStore.init()
    void loadSearchDefault()
    return settleInterrupted()
  })
  return useTaskStore.subscribe(({ tasks }, before) => syncAgentPhaseData(tasks, before.tasks))
}
