import { createEpoch } from '#shared/epoch.ts';
import type { IntegrationRow } from '#shared/integrations/contract.ts';
import type { ConnectionStatusLine } from '../../../contracts/integrations/contract.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { pageState } from './page-state.ts';

type Line = readonly [text: string, tone?: 'is-connected' | 'is-browser' | 'is-pending'];

const LINE_IDS: readonly ConnectionStatusLine[] = [
  'jira-mcp-status',
  'jira-connection-status',
  'atlassian-connection-status',
];

const CHECKING: readonly Line[] = [
  ['Checking MCP connection...'],
  ['Checking connection...'],
  ['Checking employee automation connection...'],
];

const UNKNOWN: readonly Line[] = [
  ['Could not check MCP connection'],
  ['Could not check connection'],
  ['Could not check connection'],
];

const refreshes = createEpoch();

/** Keeps the status lines of the Connections page true. Gives what ends that. */
export function watchIntegrationStatus(): () => void {
  void refreshIntegrationStatus();
  const endings = [
    onPageEvent('connections-changed', refreshIntegrationStatus),
    // A page that comes back with the window asks before the service has told which integrations there are.
    window.orvanBrowser?.onServiceConnected?.(refreshIntegrationStatus),
  ];
  return () => {
    for (const end of endings) end?.();
  };
}

/** Writes into the status lines of the Connections page by which way each service can be used now. */
export async function refreshIntegrationStatus(): Promise<void> {
  const isLatest = refreshes.begin();
  write(CHECKING);
  const reply = await window.OrvanApi.json('/api/integrations/status').catch(() => null);
  if (!isLatest()) return;
  if (!reply) return write(UNKNOWN);
  const lines = linesOf(reply.integrations);
  write(lines);
  pageState.patch({ isJiraConnected: lines[1]?.[1] === 'is-connected' });
}

function write(lines: readonly Line[]): void {
  for (const [index, id] of LINE_IDS.entries()) {
    const [children, className = ''] = lines[index] ?? [];
    surfaceState('integrations').patch(id, { children, className });
  }
}

function linesOf(rows: readonly IntegrationRow[]): Line[] {
  const [jira, admin] = ['jira', 'atlassian'].map((id) => rows.find(({ provider }) => provider === id));
  return [
    has(jira, 'mcp')
      ? ['Ready · MCP agent connected', 'is-connected']
      : [jira?.requiresSetup ? 'Needs setup · connect Jira MCP' : 'MCP not connected', 'is-pending'],
    jiraApiLine(jira),
    admin?.connected
      ? ['Sign in to use · Atlassian Admin', 'is-browser']
      : ['Needs setup · browser unavailable', 'is-pending'],
  ];
}

function jiraApiLine(jira: IntegrationRow | undefined): Line {
  const [text, tone]: Line = has(jira, 'api')
    ? ['Ready · Jira API', 'is-connected']
    : has(jira, 'browser')
      ? ['Sign in to use · browser session', 'is-browser']
      : ['Needs setup · connect Jira API', 'is-pending'];
  const isUnreadable = jira?.skills.some(({ credentialStatus }) => credentialStatus === 'reconnect_required');
  return [isUnreadable ? 'Needs setup · reconnect Jira API' : text, tone];
}

function has(row: IntegrationRow | undefined, route: string): boolean {
  return row?.skills.some((skill) => skill.route === route) === true;
}
