import type { ActionName } from '../turns/action-names.ts';

/** The agents that the desktop itself is. */
export const NATIVE_AGENTS = [
  'mcp_connection',
  'cookie_controls',
  'form_assistance',
  'writing_assistant',
] as const satisfies readonly (ActionName | 'mcp_connection')[];

/** How agents run, as far as this version knows. */
export const AGENT_INTERACTIONS = [
  'workflow',
  'job_search_chat',
  ...NATIVE_AGENTS,
] as const satisfies readonly (ActionName | 'workflow' | 'mcp_connection')[];
export type AgentInteraction = (typeof AGENT_INTERACTIONS)[number];
