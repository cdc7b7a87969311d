import { textOf } from '../checks.ts';
import type { MediaAction } from '../integrations/music.ts';
import type { ApprovableId } from './action-definitions.ts';

/** What plans, results and waiting tasks call the work that they are about: an action, or what no plan chooses by itself. */
export type ActionName =
  | ApprovableId
  /** None was named. */
  | ''
  | 'agent_document'
  | 'answer_current_page'
  | 'attachment_read'
  | 'chat'
  | 'composed_workflow'
  | 'cookie_controls'
  | 'extract_stripe_balance'
  | 'form_assistance'
  | 'hosted_access'
  | 'incomplete_task'
  | 'job_search_chat'
  | 'mcp_connection_input'
  | `media_${MediaAction}`
  | 'personal_agent'
  | 'personal_agent_builder'
  | 'play_spotify_music'
  | 'play_youtube_music'
  | 'present_agent_result'
  | 'recorded_workflow_replay'
  | 'stop_auto_browse'
  | 'stripe_recent_transactions'
  | 'task_plan'
  | 'user_steps'
  | 'workflow_input'
  | 'workspace_list_directory'
  | 'workspace_read_file'
  | 'workspace_search_files'
  | 'writing_assistant';

/**
 * What the planner or a stored task says. A name that isn't ours, such as one of an earlier version, is kept as it
 * stands: the history shows it, and no code waits for it.
 */
export const actionFrom = (said: unknown) => textOf(said).trim() as ActionName;
