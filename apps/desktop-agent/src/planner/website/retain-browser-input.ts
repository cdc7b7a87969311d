import { textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import { serviceAccessMessage } from './service-access-message.ts';

/** The task as the browser was given it. */
export type BrowserRouteInput = PlannedTask & {
  readonly pageUrl?: string | null;
  readonly command?: string | null;
  readonly sandbox_goal?: string | null;
};

/** Keeps a task that the browser could not finish, with its destination, so that the user can go on there. */
export function retainBrowserRouteInput(result: TaskExecution, parameters: BrowserRouteInput): TaskExecution {
  const { accessGuide, pageUrl, service = null, enforcedRisk } = parameters;
  if (!canGoOn(result, parameters)) return result;

  const command = textOf(parameters.sandbox_goal || parameters.command);
  const pending: PlannedTask = result.pendingTask ?? {};
  const guidance = accessGuide && {
    accessGuide,
    accessObservation: result.message,
    message: `${textOf(result.message)}\n\n${serviceAccessMessage(accessGuide)}`,
  };
  return {
    ...result,
    ...(guidance || null),
    route: 'browser',
    browserFallbackAvailable: true,
    browserDestination: { requestedUrl: pageUrl, observedUrl: result.url, service },
    executableCommand: command,
    pendingTask: {
      ...pending,
      action: parameters.action || 'sandboxed_browser_steps',
      originalCommand: pending.originalCommand || command,
      description: pending.description || command,
      providerRouteChoice: 'browser',
      source: parameters.source ?? null,
      url_or_query: pageUrl,
      ...(accessGuide ? { accessGuide, service } : null),
      enforcedRisk,
      approvedStateChange: false,
    },
  };
}

function canGoOn(result: TaskExecution, { providerRouteChoice, accessGuide }: BrowserRouteInput): boolean {
  const asks = result.reason === 'browser_input_required';
  const mayRetry = result.ok === false && result.retryable === true && Boolean(accessGuide);
  return (
    providerRouteChoice === 'browser' &&
    (asks || mayRetry) &&
    result.outcomeUnknown !== true &&
    result.retryable !== false
  );
}
