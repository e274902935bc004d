type Risk = 'low' | 'medium' | 'high'

const riskOfTool: Record<string, Risk> = {
  read_file: 'low',
  search_file: 'low',
  search_content: 'low',
  list_dir: 'low',
  web_search: 'low',
  web_fetch: 'low',
  replace_in_file: 'medium',
  write_to_file: 'medium',
  'file-write': 'medium',
  'file-edit': 'medium',
  rename_file: 'medium',
  copy_file: 'medium',
  delete_file: 'high',
  execute_command: 'high',
  'shell-exec': 'high',
  git_commit: 'high',
  git_push: 'high',
  npm_install: 'high',
  run_shell: 'high',
  start_process: 'high',
  'terminal-exec': 'high',
}

/** The highest risk among the labels; one that the table does not know counts as medium. */
export function assessRisk(labels: string[]): Risk {
  const risks = labels.map((label) => riskOfTool[label] ?? 'medium')
  return (['high', 'medium'] as const).find((risk) => risks.includes(risk)) ?? 'low'
}
