import { beforeEach } from 'vitest'

/**
 * Tests that are skipped on Windows, by the reason: a whole file, or after a colon the beginning of a test's name. What
 * they hold is held on Linux.
 */
const skipped: Record<string, string[]> = {
  'needs sh, git or other programs of POSIX systems': [
    'main/agent/agent: a model that breaks the build',
    'main/agent/agent: needs no consent for files',
    'main/agent/calls/executeToolCalls: a skip ends',
    'main/agent/calls/executeToolCalls: has the same result',
    'main/agent/calls/executeToolCalls: reports a timeout',
    'main/agent/calls/executeToolCalls: resolves equal relative paths',
    'main/agent/calls/executeToolCalls: starts no more calls',
    'main/agent/finish/nodeFinalize',
    'main/agent/entry/agentOperations: an undo returns the commit',
    'main/base/processes/childProcess: does not wait for background processes',
    'main/base/processes/childProcess: leaves no child process',
    'main/base/processes/childProcess: never sends a signal',
    'main/base/processes/childProcess: reads the search path from the login shell',
    'main/base/processes/runningNotes',
    'main/editor/git/git',
    'main/editor/terminals/registerTerminalOperations: a shell starts',
    'main/editor/terminals/registerTerminalOperations: a terminal is ready',
    'main/editor/terminals/registerTerminalOperations: ends the shell',
    'main/editor/terminals/registerTerminalOperations: pauses endless output',
    'main/agent/verify/checks/verifyProjectTests: node --test with a yarn.lock',
    'main/tools/commands/CodeExecutionTool',
    'main/tools/commands/ShellExecutionTool',
    'main/tools/commands/deploy/DeployTool',
    'main/tools/commands/devServers/ServerWatch',
    'main/tools/commands/devServers/DevServers',
    'main/tools/commands/effects/callEffects: node -v; npm ls',
    'main/tools/commands/effects/callEffects: sed -i',
    'main/tools/commands/guards/findLoss: asks before ending a process',
    'main/tools/commands/guards/unknownText',
    'main/tools/commands/reading/words/fileNames: for b in',
    'main/tools/commands/registerRunOperations',
    'main/tools/commands/runCommand',
    'main/tools/consent: shell-exec',
    'main/tools/mcp/MCPServerManager',
  ],
  'ordinary users of Windows may not create links, and Wine does not follow them': [
    'main/agent/verify/checks/verifyTypeScriptNoEmit',
    'main/agentFiles/AgentFileService: saving a linked file',
    'main/editor/files/registerFsBridge: copies a folder repeatedly',
    'main/editor/files/registerFsBridge: deletes a folder',
    'main/editor/files/registerFsBridge: returns the state of a path',
    'main/tools/consent: a link from a temporary folder',
    'main/tools/documents/documentTools: gives each document a unique name',
    'main/tools/files/fileTools: parallel writes',
    'main/tools/files/fileTools: rejects links',
    'main/tools/skills/skillOperations: ignores linked skills',
    'main/tools/skills/skillOperations: imports the skills of a repository',
    'main/workspace/files/readFileTree: lists folders first',
    'main/workspace/folders/ownNotes',
    'main/workspace/folders/pathRules',
    'main/workspace/registerWorkspaceOperations: gives a moved file a free name',
    'main/workspace/registerWorkspaceOperations: lists a folder sorted',
  ],
  'expects paths, names or rights of POSIX systems': [
    'main/agent/entry/agentOperations: an attached binary file',
    'main/agent/entry/agentOperations: the events of a task',
    'main/agent/calls/executeToolCalls: never reads another file',
    'main/agent/calls/executeToolCalls: records the path outside',
    'main/agent/entry/chooseWorkspace: an answer may be left',
    'main/agent/entry/chooseWorkspace: an unattended task',
    'main/agent/project/projectContext',
    'main/agentFiles/AgentFileService: rejects file names',
    'main/agentFiles/AgentFileService: saves a:b?.',
    'main/base/processes/childProcess: adds the usual folders',
    'main/base/processes/childProcess: passes input, folder and environment',
    'main/plugins/plugins: doesn’t automatically activate',
    'main/plugins/plugins: replaces an older version',
    'main/tools/commands/devServers/findDevServer: returns the folder',
    'main/tools/commands/reading/reading: returns the absolute paths',
    'main/tools/consent/questionAboutReach: asks in one sentence',
    'main/tools/consent: file-append',
    'main/tools/consent: file-write',
    'main/tools/files/fileTools: three edits',
    'main/workspace/history/FileBackupService: imports backups',
    'main/workspace/registerWorkspaceOperations: copies files with their relative paths',
    'main/workspace/snapshots/SnapshotStore: serves several tasks',
    // Only the case of a restored name differs, because two names of a file that differ in it are the same on Windows.
    'main/workspace/history/undoChanges: undoes random commands, and makes their changes again, seed 8',
    'main/workspace/history/undoChanges: undoes random commands, and makes their changes again, seed 39',
    'main/workspace/history/undoChanges: undoes random tasks in any order, or reports what stays, seed 107',
    'main/workspace/history/undoChanges: undoes random tasks in any order, or reports what stays, seed 116',
    // A file whose name has changed only in its case, and that was then moved, isn't moved again; this is reported.
    'main/workspace/history/undoChanges: undoes random commands, and makes their changes again, seed 14',
  ],
  'Wine goes on after && if a command has failed, ends no process trees, and can’t send many pieces at once':
    [
      'main/agent/verify/nodeVerify',
      'main/chat/ChatStreams: combines parts',
      'main/editor/debugger/debugger',
    ],
  'Wine has no browser, no named pipes as locks and no notices about subfolders, and runs some batch files without their exit code':
    [
      'main/agent/verify/checks/verifyProjectTests: vitest with a package-lock',
      'main/base/processes/childProcess: ends the whole process tree',
      'main/base/program/singleInstance',
      'main/desktop/browser/hiddenPages',
      'main/editor/files/registerFsBridge: reports changes to each window',
      'main/editor/language/language',
      'main/plugins/plugins: explains why',
      'main/plugins/plugins: installs a plugin',
      'main/tools/documents/diagrams/drawInPage',
      'main/tools/documents/pictures/readPicture',
      'main/tools/media/mediaTools',
      'main/workspace/registerWorkspaceOperations: watches a folder',
      'main/workspace/watch/watchFolder',
    ],
}

beforeEach(({ task, skip }) => {
  const file = task.file.name.replace(/^src\/|\.test\.tsx?$/g, '')
  const isMeant = (entry: string) => entry === file || `${file}: ${task.name}`.startsWith(entry)
  const reason = Object.keys(skipped).find((reason) => skipped[reason]!.some(isMeant))
  if (reason) skip(reason)
})
