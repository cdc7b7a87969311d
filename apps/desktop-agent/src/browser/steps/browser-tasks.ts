// The action `sandboxed_browser_steps`: finds the task its page, runs the loop there, and resumes it after approval.
import type { Page } from 'playwright-core';

import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { isPlainYes } from '#shared/turns/plain-yes.ts';
import { namesLocalFile } from '#shared/web/web-url.ts';
import type { Documents } from '../../documents/contract.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import type { SiteAddresses } from '../../hosted/policy/site-urls.ts';
import { browserTaskContext } from '../../planner/website/browser-task-context.ts';
import type { BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import { mergedTaskAnswerSources } from '../../turns/answers/unverified-answer.ts';
import type { ActionRequest } from '../../turns/executors/action-executor.ts';
import { addressOf, LOCAL_FILE } from '../../turns/executors/open-url.ts';
import { explainAIFailure } from '../../turns/results/ai-failure.ts';
import { authorizeApplicationFillAction } from '../computer-use/action-checks.ts';
import { computerUseEligible, tryReadOnlyComputerUseBeforePlanner } from '../computer-use/read-only.ts';
import { browserCollectionActionLimit, browserExecutionActionLimit } from '../execution/budget.ts';
import { browserPreparationProgress } from '../execution/progress.ts';
import { type BrowserOperationCoordinator, createBrowserPageLease } from '../locks/coordinator.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { BROWSER_PROTECTION_INSPECTION_TIMEOUT_MS } from '../safety/page-safety.ts';
import {
  APPROVAL_STALE,
  awaitedOn,
  browserApprovalPage,
  revokeApprovals,
  standingRequest,
} from '../task/approvals.ts';
import { createBrokerDecision } from '../task/broker-decision.ts';
import { isWorkedOn } from '../task/own-words.ts';
import { runBrowserAutomationTask } from '../task/run-browser-task.ts';
import type { BrowserTaskOptions, TaskFacts } from '../task/types.ts';
import type { WithBrowserPageLock } from '../types.ts';
import type { RunPlanStep } from './plan-steps.ts';
import { notOpened, openAddress, showProgress, type TaskPages, withSignInRequest } from './task-pages.ts';

/**
 * What the caller supplies to both tasks and fixed plans. Each Pick lists the methods in use, so a
 * partial object with just those is enough.
 */
export interface BrowserTaskTools {
  readonly ai: Pick<HostedAI, 'requestAIOperation' | 'verifyTaskEvidenceWithAI' | 'answerFromEvidenceCache'>;
  readonly browser: Pick<BrowserRuntimes, 'getRuntime' | 'createPage'>;
  readonly operations: BrowserOperationCoordinator;
  readonly pages: TaskPages;
  readonly productPolicy: ProductPolicy;
  readonly siteAddresses: Pick<SiteAddresses, 'googleSearchUrl'>;
  readonly rootDir: string;
  readonly beginApplicationDraft?: Documents['beginApplicationDraft'];
  /** The steps that only one app's pages need, by their operation. */
  readonly appSteps?: () => Readonly<Record<string, RunPlanStep>>;
}

/**
 * startBrowserTask picks one of these by the answer of awaitedOn, or `soon` for a turn that is a
 * single step of a larger one. The other two carry `retryable`.
 */
const PAGE_AWAITS_APPROVAL = {
  /** A step that has to wait. The window asks it again. */
  soon: {
    message:
      'This has to wait: on the same page, an earlier step still needs your approval. I’ll begin once you have decided.',
  },
  same_task: {
    message:
      'I haven’t begun this: on the same page, an earlier step still needs your approval. Decide that first, then ask for this again.',
    retryable: true,
  },
  other_task: {
    message:
      'I haven’t begun this: on the same page, a step of another task still needs your approval. Decide there, then ask for this again.',
    retryable: true,
  },
} as const;

/**
 * Works out the address, chooses a page, and takes its lock before touching it. Under the lock it
 * settles what waits for approval, opens the address if needed, and tries sight where asked. The
 * loop does the rest.
 */
export async function startBrowserTask(
  tools: BrowserTaskTools,
  request: ActionRequest,
): Promise<TaskExecution> {
  const { action, parameters, turn } = request;
  // The request's own address or query comes first. The active tab's address counts only while the
  // turn also has that page's context; with neither, this is empty and the user is asked for a
  // website.
  const wanted =
    textOf(parameters.url_or_query).trim() || (turn.activePageContext && turn.activeBrowserUrl) || '';
  if (namesLocalFile(wanted)) return { ok: false, action, needsUserInput: true, message: LOCAL_FILE };
  const address = addressOf(wanted);
  // Words that are no address become a Google search, and `address` stays null. Both are kept,
  // because the page opens at `url` while runTask needs to know whether the user named a site.
  const url = address ?? (wanted ? URL.parse(tools.siteAddresses.googleSearchUrl(wanted)) : null);
  if (!url) return { ok: false, action, needsUserInput: true, message: 'On which website should I do this?' };

  const goal = textOf(parameters.description || turn.message);
  const goesOn = Boolean(parameters.originalCommand);
  const readOnly = parameters.enforcedRisk === 'read_only';
  // Three values matter here: true with a read-only risk gives false, true without it stays true,
  // and a missing or non-boolean value stays undefined, so the loop can tell "does not send" from
  // "not stated".
  const sends = typeof parameters.sends === 'boolean' ? parameters.sends && !readOnly : undefined;
  // A plain yes refers to what was said before, so it makes the task context a continuation, and
  // below it may bring back a request that still stands on the page.
  const agrees = isPlainYes(turn.message ?? '');
  const taskContext = taskFacts(tools, request, goesOn || agrees);
  /**
   * Whether something on the page waits for the person. Only who changes that may take its page. Anything
   * else would end it before the person has decided.
   */
  const awaited = (page: Page) => (turn.isContinued ? null : awaitedOn(page));
  // A runtime already given with the request wins, then the turn's own resolver, and only then the
  // shared one.
  const browserRuntime =
    request.browserRuntime ?? (await (turn.resolveRuntime ?? tools.browser.getRuntime)());
  const { page, isThere } = await tools.pages.choose(browserRuntime, url, {
    ...turn,
    goesOn,
    // Keeps the choice away from pages with an undecided approval. This is a first answer only: it
    // is asked again once the lock is held.
    mayTake: (page) => !awaited(page),
    // Without a pending task in this turn no page counts as begun, even if the same words were
    // worked on there earlier.
    isBegun: (page) => Boolean(turn.pendingTask) && isWorkedOn(page, taskContext.latestUserMessage),
    isPartlySent: parameters.isPartlySent === true,
  });

  const signal = getRequestCancellationSignal();
  // The lease can move, since the loop may go on in another page: `moveTo` is handed to it as
  // `onPage`, and the one release at the end covers wherever it went.
  const lock = createBrowserPageLease(
    turn.acquireBrowserPageLock ?? ((next) => tools.operations.acquire(next, { signal })),
  );
  try {
    if (isThere) showProgress(browserRuntime, page, browserPreparationProgress('waiting'));
    // Everything that reads or changes approvals comes after this line. While this task waited,
    // the previous holder of the lock may have left a request on the page.
    await lock.moveTo(page);
    // All three must hold: the page was already there, the user said a plain yes, and a request
    // still stands. That request is then returned as it is, and no new work begins.
    const standing = isThere && agrees && standingRequest(page);
    if (standing) return standing;
    const whose = awaited(page);
    if (whose) {
      // For example, `same_task` in a one-step turn gives `soon`, without `retryable`; in any
      // other turn it gives the `same_task` text. `other_task` is the same in both.
      const answer = PAGE_AWAITS_APPROVAL[whose === 'same_task' && turn.isOneStep ? 'soon' : whose];
      return { ok: false, action, reason: 'browser_page_awaits_approval', ...answer };
    }
    // Approvals are withdrawn before the navigation, since they were asked for what the page
    // showed until now. A page that is already there is not loaded again, which keeps what has
    // been entered in it.
    if (!isThere) await revokeApprovals(page).then(() => openAddress(browserRuntime, page, url));
    // A draft is begun only for filling in an application that may write. If no documents are
    // connected, the optional call gives undefined and the task runs as an ordinary one.
    const draft = turn.applicationFill && !readOnly ? await tools.beginApplicationDraft?.(page) : undefined;
    if (draft && 'refusal' in draft) return { ok: false, action, message: draft.refusal };
    // The résumé of the draft takes the place of any source in the parameters, for sight and for
    // the loop alike.
    const source = draft ? { resume: draft.resumeText } : parameters.source;
    // Both false, when sight was not asked for, and null, when it gave up, lead on to the loop.
    const seen =
      parameters.visual === true && (await workBySight(tools, browserRuntime, page, goal, request, source));
    const execution =
      seen ||
      (await runTask(tools, browserRuntime, page, goal, address, {
        action,
        readOnly,
        // An application is filled in; sending it is left to the person.
        requiresCommit: draft ? false : sends,
        taskContext: { ...taskContext, ...(Boolean(source) && { source }) },
        askedAt: turn.askedAt,
        onPage: lock.moveTo,
      }));
    return draft?.note
      ? { ...execution, message: `${textOf(execution.message)}\n\n${draft.note}` }
      : execution;
  } catch (error) {
    // A failure under the lock, or while waiting for it, becomes a result. Failures before this
    // block, such as in choosing the page, still reject.
    return notOpened(action, error);
  } finally {
    // Runs on the early returns too, so a page that was chosen but refused is also given back.
    tools.pages.leave(page);
    lock.release();
  }
}

/**
 * Reads a page, or fills in an application, by pictures of it. That keeps to one origin and stops at the page's first
 * write, which most sites make all the time, so it is only for tasks that the planner says need it. Null leaves the task
 * to the loop.
 */
async function workBySight(
  tools: BrowserTaskTools,
  browserRuntime: BrowserRuntime,
  page: Page,
  goal: string,
  { action, parameters, turn: { applicationFill } }: ActionRequest,
  sourceMaterial: unknown,
): Promise<TaskExecution | null> {
  const readOnly = parameters.enforcedRisk === 'read_only';
  // Whatever is not read-only is presented as filling in a form, so the check decides on one of
  // just two kinds of risk.
  if (!computerUseEligible({ action, applicationFill, enforcedRisk: readOnly ? 'read_only' : 'form_fill' }))
    return null;
  // Sight may change the page, so a request made for its earlier state must not outlive this.
  await revokeApprovals(page);
  // Despite its name this also serves applications: `authorizeAction` is passed only when the task
  // may fill in fields, and stays undefined for reading.
  const execution = await tryReadOnlyComputerUseBeforePlanner(page, goal, {
    tools,
    sourceMaterial,
    authorizeAction: readOnly ? undefined : authorizeApplicationFillAction,
    onProgress: (progress) => showProgress(browserRuntime, page, progress),
  });
  if (!execution) return null;
  // Sight may touch hardly any control, and only text can prove its answer. The loop's reviewer allows more, and sees canvases.
  const isStuck = execution.reason === 'computer_use_approval_required' || execution.verified === false;
  // A read-only try that is stuck can be dropped, and the loop starts afresh. A stuck application
  // is returned instead, since fields may be filled in already. A missing `verified` does not
  // count as stuck.
  if (readOnly && isStuck) return null;
  // The address is read after the work, so it is where sight ended and not where it began.
  const source = { url: page.url(), title: execution.evidenceCache?.title };
  return { ...execution, ...source, ...(execution.ok && readOnly && { sources: [source] }) };
}

function taskFacts(
  { productPolicy }: BrowserTaskTools,
  { parameters, turn }: ActionRequest,
  goesOn: boolean,
): TaskFacts {
  return {
    ...browserTaskContext(
      productPolicy,
      turn.message ?? '',
      turn.conversationMessages,
      goesOn ? 'continue_pending' : null,
    ),
    service: textOf(parameters.service) || null,
  };
}

/** Goes on with a task whose commitment the user has approved. */
export async function resumeBrowserTask(
  tools: BrowserTaskTools,
  browserRuntime: BrowserRuntime,
  approvedPlan: SandboxBrowserPlan,
  withBrowserPageLock: WithBrowserPageLock,
): Promise<TaskExecution> {
  const { action, goal } = approvedPlan;
  // The page is found through the approval and not through an address: what was approved belongs
  // to that one page, and another tab at the same place would not do.
  const page = browserApprovalPage(approvedPlan);
  if (!page)
    return {
      ok: false,
      action,
      reason: APPROVAL_STALE.reason,
      message: APPROVAL_STALE.expired,
      retryable: true,
    };
  // The page is left inside the lock, whether the task succeeds or fails.
  return withBrowserPageLock(page, () =>
    runTask(tools, browserRuntime, page, goal, URL.parse(page.url()), { action, approvedPlan }).finally(() =>
      tools.pages.leave(page),
    ),
  );
}

/** Runs a task in the browser. Without an `address` it begins at a search, which is no site of its own. */
async function runTask(
  { ai, rootDir }: BrowserTaskTools,
  browserRuntime: BrowserRuntime,
  firstPage: Page,
  goal: string,
  address: URL | null,
  options: Partial<BrowserTaskOptions>,
): Promise<TaskExecution> {
  // Changes when the loop moves to another page. The callbacks below read it at the time they are
  // called, so progress and the final title belong to the current page.
  let page = firstPage;
  let failure: unknown;
  const visited: string[] = [];
  // The caller's options are spread first, so the limits and callbacks below win over them. Its
  // `onPage` is not lost, as the one here calls it.
  const execution = await runBrowserAutomationTask(page, goal, {
    ...options,
    decide: createBrokerDecision(ai),
    completionEvidenceVersion: 2,
    maxSteps: browserExecutionActionLimit(),
    maxCollectionSteps: browserCollectionActionLimit(),
    protectionInspectionTimeoutMs: BROWSER_PROTECTION_INSPECTION_TIMEOUT_MS,
    rootDir,
    privateSession: browserRuntime.privateSession,
    onProgress: (progress) => showProgress(browserRuntime, page, progress),
    onVisit: (url) => visited.push(url),
    onError(error) {
      failure = error;
    },
    // The returned promise is that of the lock's move, so the loop can wait until the new page is
    // held.
    onPage(next) {
      page = next;
      return options.onPage?.(next);
    },
  });
  if (execution.ok) return withPageNamed(execution, page, options.readOnly);

  // That something may have been sent matters more than why the AI failed afterwards.
  const explained = !execution.outcomeUnknown && failure !== undefined && explainAIFailure(failure);
  // The pages passed on are those of the task itself. With an address it leads the list; without
  // one, the first visit is the search and is dropped: visits to a search and then a shop leave
  // only the shop.
  return explained
    ? { ...execution, ...explained, action: execution.action }
    : withSignInRequest(execution, page, address ? [address.href, ...visited] : visited.slice(1));
}

/** Adds the page's title and, for what was looked up, where it was found. */
async function withPageNamed(execution: TaskExecution, page: Page, isLookUp = false): Promise<TaskExecution> {
  const { action, url, evidenceCache, verification } = execution;
  // The task has already succeeded here, so a title that can't be read is left out and does not
  // turn the result into a failure.
  const title = (await readBrowserContext(() => page.title()).catch(() => null)) || undefined;
  // The title was read from the last page only, so it goes to observations with that same address.
  // Others keep just their address.
  const seenAt = (verification?.observations ?? []).map((seen) => ({
    url: seen.url,
    ...(seen.url === url && { title }),
  }));
  return {
    ...execution,
    title,
    evidenceCache: { ...evidenceCache, action, title },
    ...(isLookUp && { sources: mergedTaskAnswerSources(seenAt) }),
  };
}
