import { membersOf, textOf } from '#shared/checks.ts';
import { isGoogleDocsDocumentUrl } from '#shared/integrations/google-docs-url.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask, PlannedTurn } from '#shared/turns/plan.ts';
import type { ReadBrowserPageSource } from '../../browser/contract.ts';
import type { BrowserPage } from '../../runtime/browser-runtimes.ts';

export interface CrossAppSourceOptions {
  readonly activePageContext: boolean;
  readonly activeBrowserPage: BrowserPage | null;
  readonly activeBrowserUrl: string | null;
  /** Without it no guidance is looked up. */
  readonly rootDir: string | null;
  readonly accessGuidance: (rootDir: string, service: string) => Promise<unknown>;
  readonly readDocument: ReadBrowserPageSource;
  readonly readSource: ReadBrowserPageSource;
  /** The reviewed providers that the service may mean. */
  readonly providerConnections: (service: string) => readonly { readonly websiteUrl?: string | null }[];
}

export interface CapturedPlan {
  readonly planned: PlannedTurn;
  /** Why the page could not be read. */
  readonly error?: TaskExecution;
}

/**
 * Reads the open page into a task that puts it somewhere else, before anything looks for a way there: a connection
 * that is missing must not lead the user away from a source that nobody has read.
 */
export async function captureCrossAppSource(
  planned: PlannedTurn,
  options: CrossAppSourceOptions,
): Promise<CapturedPlan> {
  const { activePageContext, activeBrowserPage: page, activeBrowserUrl: url, rootDir } = options;
  const task = planned.task ?? {};
  const { effect, service } = planned.goal ?? {};
  const isTransfer = effect === 'state_change' && Boolean(service) && !task.source;
  if (!activePageContext || !page || !url || !isTransfer) return { planned };
  if (!(await leadsElsewhere(url, task, textOf(service), options)) || page.url() !== url) return { planned };

  const read = isGoogleDocsDocumentUrl(url) ? options.readDocument : options.readSource;
  const result = await read({ lockedPage: page, requestedUrl: url, ...(rootDir !== null && { rootDir }) });
  if (!result.ok) return { planned, error: result };
  return { planned: { ...planned, task: { ...task, source: result.output } } };
}

async function leadsElsewhere(
  url: string,
  task: PlannedTask,
  service: string,
  { providerConnections, accessGuidance, rootDir }: CrossAppSourceOptions,
): Promise<boolean> {
  const [provider, another] = providerConnections(service);
  const reviewed = another ? null : provider?.websiteUrl;
  // A plan may give the address of the source and mean another service all the same.
  if (isElsewhere(task.url_or_query || reviewed, url) || isElsewhere(reviewed, url)) return true;
  if (rootDir === null) return false;
  const guide = await accessGuidance(rootDir, service).catch(() => null);
  return membersOf(guide).requiresDocumentSource === true;
}

function isElsewhere(destination: unknown, url: string): boolean {
  const there = URL.parse(textOf(destination));
  const here = URL.parse(url);
  return there !== null && here !== null && there.origin !== here.origin;
}
