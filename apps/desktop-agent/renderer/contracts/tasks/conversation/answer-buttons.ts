/** The names of the buttons under a message that the page carries out itself, by who offers what they do. */
export interface AnswerButtons {
  answers: 'open_written_file' | 'show_written_file' | 'download_research_report' | 'attach_files';
  runs: 'go_on_with_run' | 'retry_run';
  workflows: 'start_workflow_recording' | 'open_automations' | 'save_task_as_workflow' | 'teach_steps';
  account:
    | 'recover_hosted_access'
    | 'reset_hosted_access'
    | 'verify_email'
    | 'open_billing'
    | 'recover_secure_storage';
  connections: 'open_integrations' | 'connect_service' | 'connect_mcp' | 'create_jira_token';
  google: 'connect_google';
  apps: 'open_jira_connection' | 'reconnect_app';
  codex: 'connect_codex' | 'continue_codex_in_vscode';
  music: 'toggle_music';
  websites: 'continue_in_browser' | 'open_browser_destination' | 'open_site';
  /** Only in Ask. */
  pageAuthorization: 'open_page_authorization' | 'continue_page_authorization';
  /** The conversation has controls of its own for them. */
  conversation: 'grant_permission' | 'report_task_feedback';
}

export type AnswerButton = AnswerButtons[keyof AnswerButtons];
