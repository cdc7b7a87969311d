import type { PermissionRequest } from '#shared/turns/execution.ts';

/** What these do cannot be taken back, so the user is asked every time. */
export const FRESH_APPROVAL_ACTIONS: ReadonlySet<string> = new Set([
  'publish_wordpress_document',
  'atlassian_user_delete',
  'atlassian_user_invite',
  'create_jira_issue',
  'create_workspace_file',
  'google_workspace_user_create',
  'google_workspace_user_delete',
  'generate_google_doc_image',
  'jira_user_invite',
  'jira_user_remove',
  'send_calendar_invite',
  'send_email',
  'send_email_batch',
  'slack_user_invite',
  'slack_user_remove',
  'save_page_screenshot',
  'workspace_apply_patch',
  'run_codex_task',
  'workspace_run_command',
  'workspace_write_file',
  'transfer_mercury_money',
]);

export function permissionCanBeRemembered({
  action,
  risk,
}: Partial<Pick<PermissionRequest, 'action' | 'risk'>>): boolean {
  if (risk === 'financial' || risk === 'sensitive_state_change') return false;
  if (action === 'dynamic_api_code' || FRESH_APPROVAL_ACTIONS.has(action ?? '')) return false;
  return action !== 'sandboxed_browser_steps' || risk !== 'state_change';
}
