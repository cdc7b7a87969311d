import { isOneOf, listOf, textOf } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import { siteName } from '#shared/web/site-name.ts';
import { plainHostname } from '#shared/web/web-url.ts';
import type { BrowserDestination } from '../../turns/core/types.ts';
import { plannedAction } from '../planned-action.ts';
import { safeWebAddress } from './destination-candidates.ts';

const BROWSER_ACTION = 'sandboxed_browser_steps';

/** Gives a browser task that names one of the user's sites, but no address, the address of that site. */
export function applySavedAppDestination(
  planned: PlannedTurn,
  savedApps: readonly BrowserDestination[],
): PlannedTurn {
  const { task } = planned;
  if (!task || safeWebAddress(task.url_or_query)) return planned;
  if (!isOneOf(plannedAction(planned), [BROWSER_ACTION, 'unsupported'])) return planned;

  const service = textOf(task.service || planned.goal?.service);
  const wantedId = textOf(task.destination_id).trim();
  const app = savedApps.find(({ id }) => wantedId && id === wantedId) ?? namedDestination(savedApps, service);
  const address = safeWebAddress(app?.url);
  if (!app || !address) return planned;

  const isWorkflow = app.source === 'built_in_workflow';
  const name = app.title || service;
  return {
    ...planned,
    status: 'ready',
    action: BROWSER_ACTION,
    execution_route: 'browser',
    missing_fields: (planned.missing_fields ?? []).filter((field) => field !== 'url_or_query'),
    assistant_message: `I’ll use the ${isWorkflow ? `${name} workflow` : `saved ${name} app`} for this request.`,
    task: {
      ...task,
      action: BROWSER_ACTION,
      service: task.service || service || app.title || siteName(address),
      destination_id: app.id || wantedId || null,
      url_or_query: address.href,
      awaitingWebsite: false,
    },
    plan_steps: [
      {
        title: `Open ${name}`,
        detail: `Use ${isWorkflow ? 'the trusted workflow' : 'the saved app'} at ${plainHostname(address)}.`,
        status: 'in_progress',
      },
    ],
  };
}

/** The app that a name means. Who names several sites means to begin with the first. */
function namedDestination(apps: readonly BrowserDestination[], service: string) {
  const names = [service, ...service.split(/\s+and\s+|\s+then\s+|[,&+]/i)].map(providerIdentity);
  for (const name of names.filter(Boolean)) {
    const app = apps.find((candidate) => isCalled(candidate, name));
    if (app) return app;
  }
  return undefined;
}

function isCalled({ title, url, aliases }: BrowserDestination, name: string): boolean {
  const address = safeWebAddress(url);
  const names = [title, address && siteName(address), ...listOf(aliases)];
  return names.some((own) => providerIdentity(textOf(own)) === name);
}
