import type { HomeCard } from './contract.ts';

/** Home's quick actions, with or without a hosted configuration. */
export const defaultHomeCards: readonly HomeCard[] = [
  {
    id: 'ask-website',
    interaction: 'browser',
    icon: 'website',
    title: 'Ask any website',
    detail: 'Ask about any open page.',
  },
  {
    id: 'connect-tools',
    interaction: 'mcp',
    icon: 'mcp',
    title: 'Connect your tools',
    detail: 'Connect apps and MCP servers.',
  },
  {
    id: 'send-calendar-invite',
    interaction: 'workflow',
    icon: 'people',
    title: 'Send calendar invite',
    detail: 'Send with Google Calendar.',
    workflowId: 'default.send-meeting-invite',
  },
];
