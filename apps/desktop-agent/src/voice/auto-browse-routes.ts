/*
 * Serves three Auto Browse calls: one logs a step reported by the client, one waits until a tab
 * has settled on a web address, and one turns a spoken command into a plan. The plan route trims
 * the message, reduces the client's context to bounded facts, makes sure of hosted access and then
 * asks the AI. Steps are logged under the trace id of the request, and what goes into the log is
 * narrowed first to counts, flags and short labels. The routes keep no state between requests.
 */
import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import {
  isFilledText,
  isOneOf,
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  onlyText,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { type AutoBrowseContext, TRACED_EVENTS } from '#shared/voice/auto-browse.ts';
import type { Runtime } from '../area.ts';
import { pauseUnlessCancelled, resolveNativeBrowserPage } from '../browser/contract.ts';
import { ensureHostedAccess } from '../hosted/access/ensure-hosted-access.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import { type BrowserPage, getRuntimeWithTimeout } from '../runtime/browser-runtimes.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import { traceOf } from './trace.ts';
import { statusOf } from './voice-routes.ts';

/**
 * These limits go to readJsonRequest. A plan gets 16 times the room because its context carries
 * tabs, messages, spaces and apps.
 */
const SMALL_BODY = 4 * 1024;
const PLAN_BODY = 64 * 1024;
const MAX_SPACES = 100;
const MAX_APPS = 20;

const TAB_GONE = 'The destination tab is unavailable.';
const TAB_NOT_READY = 'The destination tab did not become ready.';

/** Plans what a spoken command means, and follows how the page carries it out. */
export function createAutoBrowseRoutes({
  ai,
  browser,
  hostedServices,
}: Pick<Runtime, 'ai' | 'browser' | 'hostedServices'>): RouteHandler {
  return createRouteTable({
    async 'POST /api/auto-browse/trace'(request, reply) {
      const { event, details } = readJsonRequest(request, SMALL_BODY);
      // An event that is not listed is dropped without an error: the caller still gets 200, so
      // tracing can't disturb the flow it reports on.
      if (isOneOf(event, TRACED_EVENTS)) traceOf(request)(event, reportedDetails(membersOf(details)));
      return sendJson(reply, 200, { ok: true });
    },

    async 'POST /api/auto-browse/page-ready'(request, reply) {
      const { viewId } = readJsonRequest(request, SMALL_BODY);
      const trace = traceOf(request);
      // Whatever fails in here, be it a missing tab, a runtime that does not start in time or an
      // address that never settles, is answered with 409. The body is read before the try, so an
      // unreadable one is not reported as a tab problem.
      try {
        const tabId = onlyText(viewId);
        const url = await stableAddress(await pageOf(tabId), request.signal);
        // Only the length of the id is logged, not the id itself.
        trace('native_page_ready', { viewIdLength: tabId.length });
        return sendJson(reply, 200, { ok: true, viewId: tabId, url });
      } catch (error) {
        trace('native_page_not_ready', { status: 409 });
        return sendJson(reply, 409, { ok: false, error: errorMessage(error) || TAB_NOT_READY });
      }
    },

    async 'POST /api/auto-browse/plan'(request, reply) {
      const trace = traceOf(request);
      try {
        const body = readJsonRequest(request, PLAN_BODY);
        const message = textOf(body.message).trim();
        if (!message) {
          return sendJson(reply, 400, { ok: false, error: 'I didn’t hear an Auto Browse command.' });
        }
        // The cast gives only the names of the expected members. The values still come unchecked
        // from the client, and plannerFacts tests them one by one.
        const facts = plannerFacts(membersOf(body.context as Unread<AutoBrowseContext>));
        trace('planner_requested', { transcriptLength: message.length, ...countsOf(facts) });
        // Access comes after the trace, so a session whose access fails still shows
        // planner_requested, followed by planner_failed from the catch below.
        await ensureHostedAccess(hostedServices, { interactive: true });
        const plan = await ai.planConversationTurn({ message, ...facts });
        // A planner that answers with ok false has refused, which gives 422 and its own reason
        // where it has one. A planner that throws ends in the catch, where the error's own status
        // is used.
        if (plan.ok === false) {
          const { error, internalRouteResolution } = plan;
          trace('planner_failed', { status: 422, internalRouteResolution });
          const reason = textOf(error) || 'Auto Browse could not build a complete navigation plan.';
          return sendJson(reply, 422, { ok: false, error: reason });
        }
        trace('planner_completed', planFlags(plan));
        return sendJson(reply, 200, { ok: true, plan });
      } catch (error) {
        const status = statusOf(error);
        // membersOf lets the member be read from a thrown value whose type is unknown.
        const { internalRouteResolution } = membersOf(error);
        trace('planner_failed', { status, internalRouteResolution });
        const reason = errorMessage(error) || 'Auto Browse planning failed.';
        return sendJson(reply, status, { ok: false, error: reason });
      }
    },
  });

  async function pageOf(tabId: string): Promise<BrowserPage> {
    // Without a tab id there is no point in starting or waiting for the browser, so the lookup
    // goes on with null and ends in TAB_GONE.
    const browserRuntime = tabId ? await getRuntimeWithTimeout(browser.getRuntime) : null;
    const page = await resolveNativeBrowserPage(browserRuntime, tabId);
    if (!page || page.isClosed()) throw new Error(TAB_GONE);
    return page;
  }
}

/** The address at which a page stays. A site may lead elsewhere after its first document has loaded. */
async function stableAddress(page: BrowserPage, signal: AbortSignal): Promise<string> {
  // At most six rounds, each waiting up to 4 seconds for the document and then 350 ms, so a page
  // that never settles fails after roughly 26 seconds. A load that times out is ignored, because
  // the address comparison decides.
  for (let attempt = 0; attempt < 6; attempt += 1) {
    await page.waitForLoadState('domcontentloaded', { timeout: 4000 }).catch(() => {});
    const address = page.url();
    await pauseUnlessCancelled(350, signal);
    // The address must be the same before and after the pause. If a page moves from /login to
    // /home within the 350 ms, this round fails and the next one compares /home with itself. A
    // blank or internal page may be stable but is no web address, so it does not count.
    if (address === page.url() && isWebAddress(address)) return address;
  }
  throw new Error(TAB_NOT_READY);
}

/**
 * The longest text kept for each detail, in characters; the rest is cut off.
 */
const TEXT_DETAILS = { stage: 32, action: 80, errorCode: 40 };
const FLAG_DETAILS = ['hasPageRequest', 'hasDestination', 'hasTabId', 'hasMusicQuery', 'hasMusicService'];

/** The details that may be logged. What is not listed may hold words or addresses. */
function reportedDetails(details: JsonRecord): JsonRecord {
  const reported: JsonRecord = {};
  const { transcriptLength } = details;
  // Whole numbers are forced into 0 to 100,000: -5 becomes 0 and 250,000 becomes 100,000. A
  // fraction such as 12.5, or a number sent as text, is left out altogether.
  if (Number.isInteger(transcriptLength)) {
    reported.transcriptLength = Math.min(Math.max(Number(transcriptLength), 0), 100_000);
  }
  for (const [name, longest] of Object.entries(TEXT_DETAILS)) {
    const value = details[name];
    if (typeof value === 'string') reported[name] = value.slice(0, longest);
  }
  for (const name of FLAG_DETAILS) {
    if (typeof details[name] === 'boolean') reported[name] = details[name];
  }
  return reported;
}

/**
 * Builds the complete set of facts from a context that may be partly missing or malformed. Spaces
 * and apps are filtered before they are cut to their limits, so unusable entries take no places. A
 * flag counts only when it is exactly true. The empty lists and nulls fill facts that this route
 * has no source for, and satisfies makes the compiler report a fact that is missing or mistyped.
 */
function plannerFacts(context: UnreadMembers<AutoBrowseContext>) {
  const { currentTabId, currentUrl, workspaceId } = context;
  return {
    pendingTask: null,
    entrySurface: 'auto_browse',
    openTabs: listOf(context.openTabs),
    conversationMessages: listOf(context.conversationMessages),
    currentTabId: onlyText(currentTabId),
    currentUrl: onlyText(currentUrl),
    workspaceId: onlyText(workspaceId),
    spaces: listOf(context.spaces)
      .map(membersOf)
      .filter(({ id, name }) => isFilledText(id) && isFilledText(name))
      .slice(0, MAX_SPACES)
      .map(({ id, name, isGeneral, isCurrent }) => ({
        id,
        name,
        isGeneral: isGeneral === true,
        isCurrent: isCurrent === true,
      })),
    savedApps: listOf(context.savedApps)
      .map(membersOf)
      .filter(({ id, title, url }) => isFilledText(id) && isFilledText(title) && isWebAddress(url))
      .slice(0, MAX_APPS)
      .map(({ id, title, url }) => ({ id, title, url })),
    activePageContext: typeof currentTabId === 'string' && isWebAddress(currentUrl),
    savedWorkflows: [],
    apiConnections: [],
    mcpConnections: [],
    currentPlayer: null,
  } satisfies AIOperationFacts<'planConversationTurn'>;
}

/**
 * Gives the log the size of the context without its content. With four open tabs, three of them on
 * web addresses and one of those active, it counts 4 open, 1 active and 2 inactive; the fourth
 * appears only in the total.
 */
function countsOf({ openTabs, spaces, currentTabId, workspaceId }: ReturnType<typeof plannerFacts>) {
  const webTabs = openTabs.map(membersOf).filter(({ url }) => isWebAddress(url));
  const activeWebTabCount = webTabs.filter(({ active }) => active === true).length;
  return {
    openTabCount: openTabs.length,
    hasCurrentTab: currentTabId !== '',
    activeWebTabCount,
    inactiveWebTabCount: webTabs.length - activeWebTabCount,
    hasWorkspace: workspaceId !== '',
    spaceCount: spaces.length,
    hasGeneralSpace: spaces.some(({ isGeneral }) => isGeneral),
  };
}

function planFlags(plan: AIReply<'planConversationTurn'>) {
  // The plan may sit in data, in task or at the top level of the reply. The first of these that is
  // a record wins, in that order.
  const planned: JsonRecord = [plan.data, membersOf<unknown>(plan).task].find(isRecord) ?? plan;
  const task = isRecord(planned.task) ? planned.task : planned;
  // Looks in the task first and then in the plan around it. Only null or undefined falls through,
  // so an empty text in the task counts as absent even if the outer plan has a value.
  const has = (name: keyof TaskInputs) => Boolean(task[name] ?? planned[name]);
  return {
    source: plan.source,
    action: planned.action ?? task.action,
    hasDestination: has('url_or_query'),
    hasPageRequest: has('page_request'),
    hasRoute: has('route'),
    hasTabId: has('tab_id'),
    hasMusicQuery: has('music_query') || has('query'),
    hasMusicService: has('music_service') || has('service'),
    internalRouteResolution: plan.internalRouteResolution,
  };
}

const isWebAddress = (value: unknown) => /^https?:\/\//i.test(onlyText(value));
