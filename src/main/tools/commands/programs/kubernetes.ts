import { containerService } from './docker'
import { noFiles } from './FileRule'
import type { Need, Program } from './Program'

const login: Need = { use: 'changes', what: 'Kubernetes 登录信息', places: '.kube' }

export const kubernetes: readonly Program[] = [
  {
    names: 'kubectl oc',
    hasSubcommands: true,
    runs: {
      command: {
        calls: 'exec',
        valued: '-n -c --namespace --container --context',
        operands: 1,
        isElsewhere: true,
      },
    },
    changes: { files: noFiles, lasting: { remote: 'delete|drain' } },
    needs: [login],
    prints: { isForShell: true, secrets: [[/^config view .*--raw/, '.kube']] },
  },
  { names: 'helm', changes: { lasting: { remote: 'uninstall|delete|rollback' } }, needs: [login] },
  { names: 'k9s skaffold', needs: [login] },
  // They run a cluster in containers on this machine.
  { names: 'kind minikube', needs: [containerService, login], prints: { isForShell: true } },
]
