// Goes through the recorded steps on the live site: waits for what is late, and skips what is no longer needed.
import type { Locator, Page } from 'playwright-core';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { isFinalRecordedAction } from '#shared/catalog/recorded-control.ts';
import { isOneOf } from '#shared/checks.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { RecordedStep } from '#shared/workflows/recording.ts';
import { isSwitchedOn } from '#shared/workflows/switched-on.in-page.ts';
import {
  hasFailedToLoad,
  isAuthenticationPageUrl,
  isPlainlySignInUrl,
  keepingPlace,
  type PageTraffic,
  untilChosen,
} from '../../browser/contract.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import type { RuntimeContext } from '../../runtime/browser-runtimes.ts';
import { stepName } from '../recording/recording-format.ts';
import { isOfRecordedKind, recordedUrlStateMatches, returnsIn } from './addresses.ts';
import { hasOwnFormat, inPresentText, TEXT_CHANGED, type Texts } from './changed-text.ts';
import { OPTION_GONE } from './choose-option.ts';
import { isFreeAt, linkedFrom, postsForm, showsSignInField, wasFound } from './elements.in-page.ts';
import { type Entered, noteEntered } from './entered.ts';
import {
  belongsToRow,
  pointTowards,
  recordedElementLocator,
  semanticNavigationTarget,
  showsForOthers,
  TARGET_NOT_FOUND,
  type Wanted,
  wantsNewest,
} from './find-element.ts';
import { comeToRest, type Patience, poll } from './patience.ts';
import { executeRecordedBrowserAction, restoreFormats } from './perform-step.ts';
import { endOfField } from './typed-steps.ts';

const LOOKS_BEFORE_SKIPPING = 4;
/** What takes away a banner or a greeting, which a site shows only once. */
const CLEARS_WAY = new RegExp(
  `^(${[
    'got it|dismiss|no,? thanks|not now|close( dialog)?|(i )?agree|decline',
    '(accept|allow|reject)( all)?( cookies)?|(only )?(necessary|essential)( cookies)?( only)?',
    'verstanden|schließen|nein,? danke|zustimmen|(alle )?(cookies )?(akzeptieren|zulassen|ablehnen)|nur notwendige',
    "fermer|non,? merci|j'accepte|tout (accepter|refuser)|cerrar|entendido|aceptar todo|rechazar todo",
  ].join('|')})[.!]?$`,
  'i',
);
const NAVIGATION_MISSING = 'recorded navigation did not occur';
const PAGE_KEPT = 'WORKFLOW_PAGE_KEPT';
/** What only holds controls, or text to read. Anything else may be a control that a site has drawn itself. */
const HOLDERS =
  /^(form|fieldset|main|section|header|footer|nav|aside|ul|ol|dl|table|tbody|p|h[1-6]|blockquote|address)$/;

/** Where a replay works. `moveTo` takes it, with its lock, to another page. */
export interface Stage {
  readonly page: Page;
  moveTo(page: Page): Promise<void>;
  /** Brings the page beside the task that has no other. */
  show(): Promise<void>;
  readonly context: Pick<RuntimeContext, 'pages'>;
  readonly traffic: PageTraffic;
  readonly workflowHost: string;
  /** What the person wants, in their words. */
  readonly goal: string;
  /** Loads the first page afresh: it still shows what was done on it. */
  readonly startsAnew: boolean;
  readonly patience: Patience;
}

export interface Walk {
  executedStepCount: number;
  skippedStepCount: number;
  /** The step at which it stopped, else the number of steps. */
  stepIndex: number;
  /** Why a step failed, for the user. */
  failure?: string;
  /** The AI has done something in place of the step that failed, and of those behind it. */
  isReplaced?: boolean;
  needsLogin?: true;
  /** Where the link leads that was pressed last. */
  linkedUrl?: string;
  /** The page has the control only for other entries. Whoever looked for another way would use one of those. */
  isForOthers?: boolean;
  /** Selectors of the editors whose text has not the format that it was recorded with. */
  readonly unformatted: Set<string>;
  /** What still has to stand there at the end. */
  readonly entered: Entered;
  readonly texts: Texts;
  /** All that were recorded. */
  readonly steps: readonly RecordedStep[];
  /** The tabs by their place in the recording. */
  readonly tabs: Map<number, Page>;
}

export function walkRecordedSteps(stage: Stage, steps: readonly RecordedStep[]): Promise<Walk> {
  return goOnWalking(stage, {
    executedStepCount: 0,
    skippedStepCount: 0,
    stepIndex: 0,
    unformatted: new Set(),
    entered: new Map(),
    texts: new Map(),
    steps,
    tabs: new Map([[0, stage.page]]),
  });
}

/** Does the steps from where the walk stands. */
export async function goOnWalking(stage: Stage, walk: Walk): Promise<Walk> {
  const { steps, tabs } = walk;
  const returns = returnsIn(steps);
  let observedThrough = -1;
  let actedAt = '';
  const pagesBefore = stage.context.pages();

  async function perform(step: RecordedStep, index: number): Promise<boolean> {
    const { tab } = step;
    const cause = steps[index - 1]?.action;
    const isCaused = cause === 'click' || cause === 'press';
    if (tab !== undefined) {
      const known = [...tabs.values()];
      const page = tabs.get(tab) ?? (await openedTab(stage, known, pagesBefore, step.url, isCaused));
      tabs.set(tab, page);
      if (page !== stage.page && !page.isClosed()) await stage.moveTo(page);
    }
    if (step.action === 'goto' && index === 0 && stage.startsAnew) return navigate(stage, step, true);
    if (step.action !== 'goto') {
      const { typing, reaction } = stage.patience;
      await comeToRest(
        stage.traffic,
        stage.patience,
        cause === 'fill' && !goesOnWriting(step) ? typing : reaction,
      );
      actedAt = stage.page.url();
      return act(stage, step, steps.slice(index + 1), walk);
    }
    if (index <= observedThrough) return false;
    if (cause === 'goto' && returns.has(index)) {
      const left = actedAt;
      actedAt = '';
      return goBack(stage, step, left);
    }
    if (!isCaused) return navigate(stage, step);
    const rest = steps.slice(index);
    const end = rest.findIndex(
      (one, place) => one.action !== 'goto' || one.tab !== tab || (place > 0 && returns.has(index + place)),
    );
    const run = end < 0 ? rest : rest.slice(0, end);
    observedThrough = index + run.length - 1;
    const isReturn = returns.has(observedThrough);
    return observeNavigation(stage, { actedAt, isReturn, ...walk }, run.at(-1) ?? step, rest[run.length]);
  }

  for (const step of steps.slice(walk.stepIndex)) {
    throwIfRequestCancelled();
    void stage.show();
    const mayBeLetIn = walk.stepIndex === 0 && step.url;
    if ((await isSignInPage(stage.page)) && !(mayBeLetIn && (await isLetIn(stage, step))))
      return { ...walk, needsLogin: true };
    try {
      walk[(await perform(step, walk.stepIndex)) ? 'executedStepCount' : 'skippedStepCount']++;
    } catch (error) {
      throwIfRequestCancelled();
      // No other way to the goal may write over it either.
      if (isOneOf(errorCode(error), [TEXT_CHANGED, PAGE_KEPT])) throw error;
      const isDown = step.action === 'goto' && /net::ERR_(?!ABORTED)/.test(errorMessage(error));
      if (isDown || hasFailedToLoad(stage.page)) throw unreachableError(step);
      const isMissing = errorMessage(error) === TARGET_NOT_FOUND;
      if (isMissing && (await asksToSignIn(stage.page, true))) return { ...walk, needsLogin: true };
      walk.failure = recordedReplayFailureMessage(step, walk.stepIndex, error);
      walk.isForOthers = isMissing && (await showsForOthers(stage.page, step));
      break;
    }
    walk.stepIndex++;
  }
  await stage.show();
  return (await isSignInPage(stage.page)) ? { ...walk, needsLogin: true } : walk;
}

/**
 * Tells where the recorded steps can be taken up again, once something was done on a page on which they had stopped: at
 * the one that failed where that only was in the way, else at the next one, where only that led to it. Once the field has
 * what belongs there, they go on behind it.
 */
export async function watchForWay(
  { page }: Stage,
  { steps, stepIndex }: Walk,
  isEntered: () => boolean,
): Promise<() => Promise<number | null>> {
  const isUsable = async (step: RecordedStep) => {
    const found = await recordedElementLocator(page, step);
    return found?.hover({ trial: true, timeout: 1000 }).then(
      () => true,
      () => false,
    );
  };
  const next = steps.findIndex(({ action }, place) => place > stepIndex && action !== 'goto');
  const missing: number[] = [];
  for (const place of steps[stepIndex]?.action === 'goto' ? [] : [stepIndex, next]) {
    const step = steps[place];
    if (step && !(await isUsable(step))) missing.push(place);
  }
  const failed = steps[stepIndex];
  const opened = steps[stepIndex + 1]?.url;
  const isForEntry = failed?.role === 'link' && changesWhatOpens({ steps, stepIndex });
  return async (): Promise<number | null> => {
    const isOther = isForEntry && page.url() !== opened && isOfRecordedKind(page.url(), opened);
    for (const place of missing) {
      const step = steps[place];
      // What is written behind an entry is for no other.
      if (step && (place === stepIndex || !isOther) && (await isUsable(step))) return place;
    }
    const behind = endOfField(steps, stepIndex);
    const onward = steps.slice(behind).find(({ action }) => action !== 'goto');
    return onward && isEntered() && (await isUsable(onward)) ? behind : null;
  };
}

/**
 * Lists follow the typing a moment later. Chosen from before that, many open again, or drop the choice. Who only goes
 * on to the next field needn't wait for them.
 */
function goesOnWriting({ action, key = '', control }: RecordedStep): boolean {
  if (action === 'press') return !key.includes('Arrow');
  const { tag = '', inputType = '' } = control ?? {};
  const isBox = /^(checkbox|radio|button|submit|reset|image|file)$/.test(inputType);
  return action === 'fill' || (/^(input|textarea)$/.test(tag) && !isBox);
}

/**
 * Whether the person is signed in by now. Whoever has done so elsewhere meanwhile still sees the sign-in page
 * until it is loaded again.
 */
async function isLetIn(stage: Stage, start: RecordedStep): Promise<boolean> {
  await navigate(stage, start, true).catch(() => {});
  return !(await isSignInPage(stage.page));
}

const isSignInPage = async (page: Page) =>
  isAuthenticationPageUrl(page.url()) && (await asksToSignIn(page, false));

/** Whether any frame shows a field to sign in. A site whose session has ended may do that at any address. */
export async function asksToSignIn(page: Page, onlyPassword: boolean): Promise<boolean> {
  const asked = page.frames().map((frame) => {
    // A busy page answers late. One that a site embeds may never answer.
    const timeout = frame === page.mainFrame() ? 10_000 : 1000;
    return frame.locator(':root').evaluate(showsSignInField, onlyPassword, { timeout });
  });
  return (await Promise.all(asked.map((answer) => answer.catch(() => false)))).includes(true);
}

/** Whether what was recorded at this address belongs to a sign-in that the user has behind them. */
const isPastSignIn = (page: Page, recorded?: string) =>
  isPlainlySignInUrl(recorded) && !isPlainlySignInUrl(page.url());

/**
 * Goes to a recorded address. This and the two that follow tell whether the step was done, and not skipped.
 */
async function navigate(
  { page, workflowHost, patience, traffic }: Stage,
  { url = '' }: RecordedStep,
  anew = false,
): Promise<boolean> {
  const loadedAt = () => page.evaluate(() => performance.timeOrigin).catch(() => null);
  const before = anew ? await loadedAt() : null;
  const current = parseWebUrl(page.url());
  const isAtSite = current !== null && plainHostname(current) === workflowHost;
  const isThere = recordedUrlStateMatches(page.url(), url) || (isAtSite && isPastSignIn(page, url));
  if (isThere && !anew) return false;
  const signal = getRequestCancellationSignal() ?? undefined;
  const options = { waitUntil: 'domcontentloaded', timeout: 30_000, signal } as const;
  await page.goto(url, options).catch(async (error) => {
    // A tab that has just been opened may still be on its own way there.
    const isReplaced = /interrupted by another navigation|ERR_ABORTED/.test(errorMessage(error));
    const getsThere = () => poll(patience.slowSite, 100, () => recordedUrlStateMatches(page.url(), url));
    if (anew && isReplaced && !traffic.isLoading && before !== null && before === (await loadedAt()))
      throw pageKeptError();
    if (anew || !isReplaced || !(await getsThere())) throw error;
    await page.waitForLoadState('domcontentloaded', options);
  });
  // The way to another place in the same document loads nothing.
  if (anew && url.includes('#')) await page.reload(options);
  return true;
}

/** Goes back as the person did, who had opened another entry first. Some sites lead back by themselves. */
async function goBack(stage: Stage, step: RecordedStep, actedAt: string): Promise<boolean> {
  const { page, patience } = stage;
  const left = page.url();
  if (left === actedAt || left === step.url) return false;
  await page.evaluate(() => history.back()).catch(() => {});
  await poll(patience.navigation, 100, () => page.url() !== left);
  await navigate(stage, step);
  return true;
}

/** A navigation that an action caused is never made again: its address may hold an id of the recording's own run. */
async function observeNavigation(
  stage: Stage,
  {
    actedAt,
    isReturn,
    linkedUrl,
  }: { readonly actedAt: string; readonly isReturn: boolean } & Pick<Walk, 'linkedUrl'>,
  { url, tab }: RecordedStep,
  next?: RecordedStep,
) {
  const { page, patience, traffic } = stage;
  const isAtNewOne = async () =>
    !traffic.isLoading &&
    page.url() !== actedAt &&
    isOfRecordedKind(page.url(), url, linkedUrl) &&
    (await page.evaluate(wasFound).catch(() => false));
  // The address of an entry may be that of its list, and more.
  const isThere = async () =>
    (!isReturn || page.url() !== actedAt) && (recordedUrlStateMatches(page.url(), url) || isAtNewOne());
  if (await poll(patience.navigation, 100, isThere)) return true;
  if (traffic.isLoading)
    await poll(patience.slowSite, 100, async () => (await isThere()) || !traffic.isLoading);
  if (await isThere()) return true;
  // The person did something there before they went back.
  if (isReturn) return goBack(stage, { action: 'goto', url }, '');
  if (next?.url && page.url() === actedAt) return false;
  if (next && (next.tab !== tab || (await recordedElementLocator(page, next)))) return false;
  throw new Error(NAVIGATION_MISSING);
}

async function act(
  stage: Stage,
  step: RecordedStep,
  remaining: readonly RecordedStep[],
  walk: Walk,
): Promise<boolean> {
  const { unformatted, entered, texts } = walk;
  const isBeside = isBesideControls(step, walk.steps);
  await untilChosen(stage.page, getRequestCancellationSignal());
  const wanted = { ...step, changesIt: changesWhatOpens(walk) };
  let target = await resolveRecordedReplayStep(stage, wanted, remaining, isBeside);
  if (stage.traffic.isAwaited) {
    // A form may stand there before its values do.
    await comeToRest(stage.traffic, stage.patience, 0);
    target = await resolveRecordedReplayStep(stage, wanted, remaining, isBeside);
  }
  if (target === 'skip') return false;
  if (!target || (await sendsUnlikeRecorded(step, target))) throw new Error(TARGET_NOT_FOUND);
  if (await isSwitchedAlready(stage, step, target)) return false;
  throwIfRequestCancelled();
  const before = stage.context.pages();
  stage.traffic.beginAction();
  const [next] = remaining;
  if (next?.url) walk.linkedUrl = await target.evaluate(linkedFrom, null, { timeout: 1000 }).catch(() => '');
  // A list closes when the field that it belongs to is left.
  const choosesNext = isOneOf(next?.action, ['click', 'press']) && !goesOnWriting(next);
  const perform = async (present: RecordedStep) => {
    await noteEntered(entered, stage.page, present, target, () =>
      executeRecordedBrowserAction(stage.page, present, target, choosesNext, stage.patience),
    );
    if (!step.formats) return;
    const editor = `${step.frame} ${step.selector}`;
    const isRestored = present.formats
      ? await restoreFormats(stage.page, target, present.formats).catch(() => false)
      : !hasOwnFormat(step);
    unformatted[isRestored ? 'delete' : 'add'](editor);
  };
  await keepingPlace(stage.page, () => inPresentText(texts, step, target, remaining, perform), {
    goesOn: step.action === 'fill' && choosesNext,
  });
  const staysInTab = (next?.tab ?? 0) === (step.tab ?? 0);
  if ((step.action === 'click' || step.action === 'press') && next?.url && staysInTab)
    await stage.moveTo(await recordedPageAfterClick(stage, before, next.url));
  return true;
}

/**
 * Whether a switch or menu is as the step wants it. A site may have kept what the last run switched on. A
 * menu that is still closing isn't open.
 */
async function isSwitchedAlready(
  { traffic, patience }: Stage,
  { action, checked }: RecordedStep,
  target: Locator,
): Promise<boolean> {
  if (action === 'check' || checked === undefined) return false;
  const isSo = async () =>
    (await target.evaluate(isSwitchedOn, null, { timeout: patience.answers }).catch(() => null)) === checked;
  if (!(await isSo())) return false;
  await comeToRest(traffic, patience, patience.typing);
  return isSo();
}

/**
 * Whether a step would send a form, and didn't when it was recorded. Then it is another control, or nobody
 * has approved it.
 */
async function sendsUnlikeRecorded(step: RecordedStep, target: Locator): Promise<boolean> {
  const byEnter = step.action === 'press' && /Enter$/.test(step.key || 'Enter');
  if ((step.action !== 'click' && !byEnter) || isFinalRecordedAction(step)) return false;
  return target.evaluate(postsForm, byEnter, { timeout: 1000 });
}

async function resolveRecordedReplayStep(
  { page, patience, goal }: Stage,
  recorded: RecordedStep & Pick<Wanted, 'changesIt'>,
  remaining: readonly RecordedStep[],
  isBeside: boolean,
): Promise<Locator | 'skip' | null> {
  const isClick = recorded.action === 'click';
  const leadsTo = isClick ? remaining[0]?.url : undefined;
  const enters = remaining
    .flatMap(({ action, label, value, values = [], options = [] }) =>
      action === 'click' ? label : [value, ...values, ...options],
    )
    .flatMap((text) => text?.replace(/\s+/g, ' ').trim() || []);
  const isNewest = Boolean(leadsTo) && !recorded.changesIt && wantsNewest(goal, recorded);
  const step = { ...recorded, ...({ leadsTo, enters, isNewest } satisfies Partial<Wanted>) };
  // A nameless click outside a form, as on a banner, may only have cleared the way. In a form it chose something.
  const name = step.label?.trim();
  const isSetup =
    isClick &&
    (!step.beside || step.beside.alone) &&
    !step.control?.formMethod &&
    (name ? CLEARS_WAY.test(name) : /nth-of-type|\s>\s/i.test(step.selector ?? ''));
  const isLast = remaining.every(({ action }) => action === 'goto');
  const isDispensable = async () =>
    (isBeside && isLast) || ((isSetup || isBeside) && (await showsAny(page, remaining.slice(0, 6))));
  let looks = 0;

  const resolved = await poll<Locator | 'skip'>(patience.element, 250, async () => {
    if (isSetup && isPastSignIn(page, step.pageUrl)) return 'skip';
    const found = await recordedElementLocator(page, step);
    // Where nothing was, another entry may have come.
    const isFree = !isBeside || (await found?.evaluate(isFreeAt, recorded.position, { timeout: 1000 }));
    if (found) return isFree ? found : 'skip';
    // The rest of the page may be there first.
    if (++looks > LOOKS_BEFORE_SKIPPING && (await isDispensable())) return 'skip';
    const inMenu = isClick && (await pointTowards(page, step));
    if (inMenu) return inMenu;
    const renamed = leadsTo && (await semanticNavigationTarget(page, step));
    if (renamed) return renamed;
    return recordedUrlStateMatches(page.url(), leadsTo) || isPastSignIn(page, step.pageUrl) ? 'skip' : null;
  });
  // Where neither the banner nor the next control is there, that control is what the person has to look at.
  const isOnTheWay = isSetup && Boolean(name) && remaining.some(({ role }) => role);
  return resolved || (isOnTheWay || (await isDispensable()) ? 'skip' : null);
}

/**
 * Whether a click went beside the controls, on what holds them: to leave a field, or to close a list. That is called by all
 * the words in it, which are others the next day.
 */
function isBesideControls({ action, role, label, control }: RecordedStep, steps: readonly RecordedStep[]) {
  if (action !== 'click' || role || !label || isOneOf(control?.tag, ['a', 'button', 'label'])) return false;
  const within = steps.flatMap((other) =>
    other.label && other.label !== label && ` ${label} `.includes(` ${other.label} `) ? other.label : [],
  );
  return HOLDERS.test(control?.tag ?? '') || new Set(within).size > 1;
}

/**
 * Whether something is filled in or chosen behind the present click, whatever pages lie between, before the person goes
 * back to where they had been.
 */
function changesWhatOpens({ steps, stepIndex }: Pick<Walk, 'steps' | 'stepIndex'>): boolean {
  const seen = new Set(steps.slice(0, stepIndex).flatMap(({ url }) => url ?? []));
  const [click, ...behind] = steps.slice(stepIndex);
  const end = behind.findIndex(({ url }, place) => place > 0 && url && seen.has(url));
  return (
    click?.action === 'click' &&
    behind
      .slice(0, end < 0 ? undefined : end)
      .some(({ action }) => isOneOf(action, ['fill', 'select', 'check', 'drag']))
  );
}

async function showsAny(page: Page, steps: readonly RecordedStep[]): Promise<boolean> {
  for (const step of steps)
    if (step.action !== 'goto' && (await recordedElementLocator(page, step))) return true;
  return false;
}

/**
 * The page to which a click has led. A tab that showed the address all along comes last: it may be left over
 * from an earlier run.
 */
async function recordedPageAfterClick(stage: Stage, before: readonly Page[], url: string) {
  const { page, patience } = stage;
  const found = await poll(patience.newPage, 100, () => pageAt(stage, url, [page], before));
  return found || (page.isClosed() && before.find((one) => isAt(one, url))) || page;
}

/** Where the recording went on in another tab. A new one is heard of only once its site answers. */
async function openedTab(
  stage: Stage,
  known: readonly Page[],
  before: readonly Page[],
  url: string | undefined,
  isCaused: boolean,
): Promise<Page> {
  const { page, patience } = stage;
  const waitMs = isCaused ? patience.slowSite : patience.newPage;
  const opened = await poll(waitMs, 100, () => pageAt(stage, url, known, [...before, ...known]));
  // A link may lead into a tab that an earlier run has opened by it.
  return opened ?? (await pageAt(stage, url, known, known)) ?? page;
}

const isAt = (page: Page, url = '') => !page.isClosed() && recordedUrlStateMatches(page.url(), url);

/** The page itself, where it has got there, else one that it has opened. */
async function pageAt(
  { page, context }: Stage,
  url: string | undefined,
  openers: readonly Page[],
  before: readonly Page[],
): Promise<Page | null> {
  if (isAt(page, url)) return page;
  const opened = await pagesOpenedBy(openers, context, before);
  return opened.find((one) => isAt(one, url)) ?? opened[0] ?? null;
}

/** The pages that others have opened. Tabs that the user opens meanwhile are theirs. */
export async function pagesOpenedBy(
  openers: readonly Page[],
  context: Stage['context'],
  before: readonly Page[],
): Promise<Page[]> {
  const others = context.pages().filter((one) => !one.isClosed() && !before.includes(one));
  const openerOf = await Promise.all(others.map((one) => one.opener().catch(() => null)));
  return others.filter((_, place) => openers.some((one) => one === openerOf[place]));
}

/** The error when a site doesn't answer. No AI can go on in a page that isn't there. */
function unreachableError({ url = '' }: RecordedStep): Error {
  const site = URL.parse(url)?.host || 'The next page';
  return new Error(
    `${site} can’t be reached, so the automation stopped there. Check your connection, or whether the site works, and run it again.`,
  );
}

/** The error when the person stays on a page that asks before it is left. */
const pageKeptError = () =>
  codedError(
    PAGE_KEPT,
    'You stayed on the page that was open, so the automation did not begin. Run it again once nothing on that page is needed any more.',
    { retryable: true },
  );

function recordedReplayFailureMessage(step: RecordedStep, index: number, error: unknown): string {
  const text = errorMessage(error).toLowerCase();
  const name = step.action === 'goto' ? '' : stepName(step);
  const control = name.startsWith('“') ? `control ${name}` : 'control';
  const stopped = `Replay stopped at step ${index + 1}:`;
  const couldNot = `${BRAND_NAME} could not ${step.action === 'goto' ? 'open the next page' : `${step.action} the ${control}`}`;
  if (/not found|strict mode|resolved to 0 elements/.test(text)) {
    const around = step.label && step.beside ? ` beside “${step.beside.words}”` : '';
    const what = belongsToRow(step)
      ? `the row in which you used the ${control} is no longer on this page, or says something else now, or another row says the same`
      : `the recorded ${control}${around} is no longer on this page`;
    return `${stopped} ${what}. Review this step or record it again.`;
  }
  if (text === OPTION_GONE) {
    return `${stopped} the ${control} no longer offers what you chose. Choose on the open page yourself, or record it again.`;
  }
  if (/outside of the viewport|not visible|intercepts pointer events|timeout/.test(text)) {
    return `${stopped} ${couldNot} because it is hidden or blocked. Open the page, close any overlay, and retry.`;
  }
  return text.includes(NAVIGATION_MISSING)
    ? `${stopped} the previous action did not open the recorded page. Review the open page or update this workflow if the site changed.`
    : `${stopped} ${couldNot}. The page may have changed; review the recorded step and retry.`;
}
