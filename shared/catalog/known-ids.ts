// Agents, automations and skills that parts of the product know by their ids.

/** Agents of the service's catalog. */
export type KnownAgentId =
  | 'orvanta.jira_insights'
  | 'orvanta.job_search'
  | 'orvanta.mcp_connection'
  | 'orvanta.movie_night'
  | 'orvanta.social_content';

/** Automations of the service's catalog. */
export type KnownWorkflowId =
  | 'default.employee-offboarding'
  | 'default.employee-onboarding'
  | 'default.engineering-performance-report'
  | 'default.repurpose-blog-for-social';

/** Skills of the service. */
export type KnownSkillId =
  | 'chartmogul.revenue.current-month'
  | 'jira.sprint.yesterday'
  | 'orvan.job-search'
  | 'orvan.social-content.repurpose';
