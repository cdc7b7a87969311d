import { textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { redactMessage, redactTaskText } from '../turns/redaction/message.ts';

/** A result may tell what it did itself or in the record of its execution. */
export type LoggedResult = { [Name in Logged | 'ok' | 'status']?: unknown } & {
  execution?: Partial<TaskExecution> | null;
};

type Logged = 'action' | 'reason' | 'route' | 'source' | 'timings' | 'title' | 'url';

/** Which words in an action's id name which connected app; the first that fits counts. */
const INTEGRATIONS = [
  ['jira', 'jira'],
  ['gmail', 'gmail'],
  ['calendar', 'calendar'],
  ['stripe', 'stripe'],
  ['spotify', 'music'],
  ['youtube_music', 'music'],
  ['media', 'music'],
] as const;

/** What the action log keeps of a command and its result. Some of what is secret there only its own task knows. */
export function summarizeAction(command: string, result: LoggedResult, startedAt: string, threadId?: string) {
  const field = (name: Logged) => result.execution?.[name] || result[name] || null;
  const shown = (name: Logged) => redactTaskText(textOf(field(name)), threadId) || null;
  const now = Date.now();
  const started = Date.parse(startedAt);
  return {
    command: redactMessage(command, threadId),
    action: field('action'),
    integration: inferIntegration(String(field('action') ?? '')),
    route: inferRoute(field),
    ok: Boolean(result.ok),
    status: result.status || (result.ok ? 'completed' : 'blocked'),
    reason: field('reason'),
    url: shown('url'),
    title: shown('title'),
    timings: field('timings'),
    durationMs: Number.isNaN(started) ? null : now - started,
    startedAt,
    finishedAt: new Date(now).toISOString(),
  };
}

function inferIntegration(action: string): string | null {
  return INTEGRATIONS.find(([word]) => action.includes(word))?.[1] ?? null;
}

function inferRoute(field: (name: Logged) => unknown): unknown {
  const route = (field('route') as { route?: unknown } | null)?.route;
  if (route) return route;
  if (field('source') === 'jira_api') return 'api';
  if (field('reason') === 'jira_api_required') return 'api_setup';
  return String(field('action') ?? '').includes('browser') ? 'browser' : field('source');
}
