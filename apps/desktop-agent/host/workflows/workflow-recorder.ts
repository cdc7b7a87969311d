import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';

import { erasesMarked, isFinalRecordedAction, usesControl } from '#shared/catalog/recorded-control.ts';
import { isOneOf, isRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import { reportsClick } from '#shared/web/click-reports.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import { isReportAddress } from '#shared/web/report-addresses.ts';
import { isProtectedAuthenticationUrl } from '#shared/web/sign-in-hosts.ts';
import { lettersOf } from '#shared/workflows/letters.in-page.ts';
import { LONGEST_RECORDED_TEXT, RECORDED_ACTIONS, type RecordedStep } from '#shared/workflows/recording.ts';
import { textChange } from '#shared/workflows/text-change.ts';
import type { Frame, Off, Partitions, RequestFilter, SentRequest } from '#shell/types/index.ts';
import type { Tab, Tabs } from '../tabs/contract.ts';
import { recorderProgram } from './page/page-program.ts';
import { stopWorkflowRecorder } from './page/recorder.in-page.ts';

/**
 * The longest report of a step: the longest text, the one that stood there before, and what tells where it
 * was typed.
 */
const LONGEST_REPORT = 12 * LONGEST_RECORDED_TEXT + 64_000;
const MOST_STEPS = 1000;
const REPEATED_CLICK_MS = 500;
const CAUSED_WITHIN_MS = 1000;
const AT_ONCE_MS = 250;
const MAY_SEND: RequestFilter = {
  types: ['main-frame', 'fetch', 'websocket'],
  schemes: ['http', 'https', 'ws', 'wss'],
};
const READS = /(^|[/._-])(graphql|gql|search|suggest\w*|autocomplete|query)([/._-]|$)/i;
const SIGN_IN_PATH = /(log|sign)[-_]?in|\b(sso|o?auth2?)\b/i;
const ENTRIES = ['fill', 'select', 'check', 'drag'] as const;
/** How long a frame may take to answer. One that shows a dialog, or hangs, never does. */
const IN_FRAME = { timeoutMs: 3000 };

interface Recording {
  /** Known only to the isolated worlds of the recorded pages, so that no page can report steps itself. */
  readonly prefix: string;
  readonly startUrl: string;
  readonly steps: RecordedStep[];
  /** The times of the steps right after which the page told a server something, if only what it reads. */
  readonly told: Set<number>;
  /** By the time of a click or Enter: how the page then sent something to its own site. */
  readonly sent: Map<number, Sending>;
  /** Where the page sent something that nobody had asked for, as those do that save a draft from time to time. */
  readonly unasked: Set<string>;
  /** Where it sent something as soon as somebody only clicked into a field: it reports each click there. */
  readonly reports: Set<string>;
  /** The one in which it began, and those that the recorded pages opened. */
  readonly tabs: Map<Tab, Off>;
  /** Where the last step was made. */
  tab: Tab;
}

interface Sending {
  readonly formMethod: string;
  readonly mayBeDraft: boolean;
  /** Where each request went, and whether that was so late that the page may have sent it by itself. */
  readonly places: readonly { readonly place: string; readonly isLate: boolean }[];
}

/** Records what the person does in one tab, and in those that it opens. There is one recording for all windows, and it never reaches the disk. */
export function createWorkflowRecorder(tabs: Pick<Tabs, 'listen' | 'isLive'>, partitions: Partitions) {
  let active: Recording | null = null;

  tabs.listen({
    needsPage: (tab) => active?.tabs.has(tab) === true,
    visited(tab, { url, httpStatus }) {
      const withinPage = httpStatus === undefined && ({ withinPage: true } as const);
      if (active?.tabs.has(tab)) add(active, tab, { action: 'goto', url, ...withinPage });
    },
    linked(tab, opener) {
      if (active?.tabs.has(opener)) active.tabs.set(tab, listen(active, tab));
    },
  });

  function add(recording: Recording, tab: Tab, step: RecordedStep): void {
    const { tabs: recorded, steps, told } = recording;
    const place = [...recorded.keys()].indexOf(tab);
    recording.tab = tab;
    appendWorkflowStep(steps, recorded.size > 1 ? { ...step, tab: place } : step, told);
  }

  function listen(recording: Recording, tab: Tab): Off {
    const { prefix } = recording;
    const offs = [
      tab.view.on('console', ({ message }) => {
        if (!message.startsWith(prefix) || message.length > LONGEST_REPORT) return;
        const step = parseJson(message.slice(prefix.length));
        if (isStep(step)) add(recording, tab, step);
      }),
      partitions.get(tab.view.partition).requests.sent((request) => {
        if (request.view === tab.view && recording.tab === tab) noteSending(recording, request);
      }, MAY_SEND),
      // A page that comes back from the engine's cache of pages is only committed.
      ...(['committed', 'dom-ready'] as const).map((event) =>
        tab.view.on(event, ({ frame }) => void install(recording, tab, frame)),
      ),
    ];
    return () => {
      for (const off of offs) off();
    };
  }

  async function install({ prefix }: Recording, tab: Tab, frame: Frame): Promise<void> {
    if ([tab.view.mainFrame.url, frame.url].some(isProtectedAuthenticationUrl)) return;
    await frame.evaluate(recorderProgram(prefix), IN_FRAME).catch(() => {});
  }

  async function leave({ tabs: recorded, prefix }: Recording, flush: boolean): Promise<void> {
    const stopListening = () => {
      for (const off of recorded.values()) off();
    };
    if (!flush) stopListening();
    const frames = [...recorded.keys()].filter(tabs.isLive).flatMap(({ view }) => view.frames);
    await Promise.allSettled(
      frames.map((frame) => frame.call(stopWorkflowRecorder, [prefix, flush], IN_FRAME)),
    );
    await nextTurn();
    stopListening();
  }

  function cancel(): void {
    if (active) void leave(active, false);
    active = null;
  }

  return Object.freeze({
    cancel,

    /** Gives the address at which it starts. A refusal leaves a recording that is under way as it is. */
    async start(tab: Tab | undefined): Promise<string> {
      if (!tab || !tabs.isLive(tab) || tab.internalDocument) {
        throw new Error('Open the browser page where the workflow starts, then record it.');
      }
      if (tab.incognito) throw new Error('Workflow recording is unavailable in incognito tabs.');
      const startUrl = tab.currentUrl;
      if (isProtectedAuthenticationUrl(startUrl)) {
        throw new Error('Workflow recording is unavailable on protected sign-in pages.');
      }
      cancel();
      const prefix = `__ORVAN_WORKFLOW_EVENT__${randomUUID()}`;
      const recording: Recording = {
        prefix,
        startUrl,
        tab,
        steps: visitOf(startUrl),
        told: new Set(),
        sent: new Map(),
        unasked: new Set(),
        reports: new Set(),
        tabs: new Map(),
      };
      recording.tabs.set(tab, listen(recording, tab));
      active = recording;
      await Promise.all(tab.view.frames.map((frame) => install(recording, tab, frame)));
      return startUrl;
    },

    async stop() {
      const recording = active;
      if (!recording) throw new Error('No workflow recording is active.');
      await leave(recording, true);
      if (active === recording) cancel();
      const { tab } = recording;
      const shown = withoutSignIn(recording.steps);
      const steps = withDoubleClicks(withSending(shown, recording)).map(withTextChange);
      const endUrl = tabs.isLive(tab) ? tab.currentUrl : '';
      // One that began on a blank page starts where the person first went.
      const begun = shown === recording.steps ? recording.startUrl : '';
      const startUrl = [begun, steps[0]?.url ?? '', endUrl].find(isWebUrl) ?? begun;
      return { version: 2, startUrl, endUrl, steps: steps.length > 0 ? steps : visitOf(endUrl) };
    },
  });
}

const isField = ({ control: { tag = '', inputType = '' } = {} }: RecordedStep) =>
  /^(input|textarea|select)$/.test(tag) && !/^(submit|image|button)$/.test(inputType);

/**
 * Notes the step that made the page send something to its own site. Pages also ask with POST for what they show, and
 * report what people do: addresses that say so don't count.
 */
function noteSending(recording: Recording, { method, url, type, body }: SentRequest): void {
  const { steps, told, sent, unasked, reports } = recording;
  // Many pages show the next address at once, and send what led to it afterwards.
  const last = steps.findLast(({ withinPage }) => !withinPage);
  const { action, control, key, role, label, pageUrl = '', recordedAt = 0 } = last ?? {};
  const { tag = '' } = control ?? {};
  const isMessage = type === 'websocket';
  const mayChange = isMessage || /^(POST|PUT|PATCH|DELETE)$/.test(method);
  if (!last || !mayChange) return;
  const entered = steps.flatMap(({ value = [], options = [] }) => [value, options].flat());
  if (action === 'click' && reportsClick(body, { pageUrl, label, at: Date.now() }, entered)) return;
  const place = `${method} ${url.replace(/[?#].*/s, '')}`;
  // While somebody writes, many pages save drafts. Others save each field when it is left, by Tab or by the pointer.
  const erases = action === 'press' && erasesMarked(key);
  // What a switch says holds from then on, so most save it at once.
  const switches = action === 'check' && role === 'switch';
  const mayCause =
    switches || (action === 'click' || erases ? !isField(last) : action === 'press' && usesControl(key));
  if (!mayCause) unasked.add(place);
  const passedMs = Date.now() - recordedAt;
  if (passedMs > CAUSED_WITHIN_MS) return;
  if (action === 'click' && !mayCause && passedMs <= AT_ONCE_MS) reports.add(place);
  told.add(recordedAt);
  if (isMessage || !mayCause || (action === 'press' && !erases && !/^(input|button)$/.test(tag))) return;
  const [page, asked] = [URL.parse(pageUrl), URL.parse(url)];
  const isOwn = page && asked && isSameSite(page.hostname, asked.hostname);
  const onlyReads = method === 'POST' && (READS.test(asked?.pathname ?? '') || isReportAddress(url));
  if (type !== 'main-frame' && (!isOwn || onlyReads || role === 'link')) return;
  const { mayBeDraft = true, places = [] } = sent.get(recordedAt) ?? {};
  const mayBeToo = action === 'click' && type !== 'main-frame' && method !== 'DELETE';
  sent.set(recordedAt, {
    formMethod: method.toLowerCase(),
    mayBeDraft: mayBeDraft && mayBeToo,
    places: [...places, { place: mayBeToo ? place : '', isLate: passedMs > AT_ONCE_MS }],
  });
}

/**
 * Marks the steps that sent something. Many sites keep a draft as soon as it is begun, and note that a welcome was
 * closed: before the person wrote anything there was nothing to send. Others keep which part of the page is open. The AI
 * still judges such a click by its name.
 */
function withSending(steps: readonly RecordedStep[], recording: Recording): RecordedStep[] {
  const { sent, unasked, reports } = recording;
  const firstEntry = steps.findIndex(({ action }) => isOneOf(action, ENTRIES));
  return steps.map(({ unfolds, ...step }, index) => {
    const { formMethod, mayBeDraft, places = [] } = sent.get(step.recordedAt ?? 0) ?? {};
    const opensDraft = mayBeDraft && step.label && index < firstEntry && steps[firstEntry]?.action === 'fill';
    const isOwn = places.every(({ place, isLate }) => reports.has(place) || (isLate && unasked.has(place)));
    if (!formMethod || opensDraft || (step.label && (isOwn || unfolds))) return step;
    return { ...step, control: { ...step.control, submit: true, formMethod } };
  });
}

/**
 * Puts two quick clicks into one step that makes both, as quickly: they may have opened something, or counted up by two.
 * Some people click twice on links and buttons that lead elsewhere, too, or to mark a word: there one is enough.
 */
function withDoubleClicks(steps: readonly RecordedStep[]): RecordedStep[] {
  const made: RecordedStep[] = [];
  for (const [place, step] of steps.entries()) {
    const last = made.at(-1);
    if (!last || last.twice || !isQuickRepeat(last, step)) {
      made.push(step);
      continue;
    }
    const leadsOn = steps[place + 1]?.action === 'goto' && /^(a|button|input)$/.test(step.control?.tag ?? '');
    const both = isFinalRecordedAction(last) ? last : step;
    made[made.length - 1] = isField(step) || leadsOn ? both : { ...both, checked: undefined, twice: true };
  }
  return made;
}

const isQuickRepeat = (one: RecordedStep, other: RecordedStep) =>
  one.action === 'click' &&
  (other.recordedAt ?? 0) - (one.recordedAt ?? 0) < REPEATED_CLICK_MS &&
  wherePressed(one) === wherePressed(other);

const wherePressed = ({ action, selector, frame, tab, label, pageUrl, scope, beside, held }: RecordedStep) =>
  JSON.stringify([action, selector, frame, tab, label, pageUrl, scope?.label, beside?.words, held]);

/**
 * The steps without those of a sign-in. Nobody has to sign in at each run, and no replay can send a password. So the
 * recording begins on the page that the person was let in to. Where a run is asked to sign in, it leaves that to them.
 */
function withoutSignIn(steps: readonly RecordedStep[]): readonly RecordedStep[] {
  const isSignIn = ({ control, pageUrl = '' }: RecordedStep) =>
    /^(current-password|one-time-code)$/.test(control?.autocomplete ?? '') ||
    SIGN_IN_PATH.test(URL.parse(pageUrl)?.pathname ?? '');
  const secret = steps.findLastIndex((step) => step.sensitive && isSignIn(step));
  const letIn = steps.findIndex(({ action }, place) => place > secret && action === 'goto');
  const next = steps.findIndex(({ action }, place) => place > letIn && action !== 'goto');
  if (secret < 0 || letIn < 0 || next < 0) return steps;
  const { pageUrl } = steps[secret] ?? {};
  const isOther = (step: RecordedStep) =>
    isOneOf(step.action, ENTRIES) &&
    (step.control?.autocomplete === 'new-password' || (step.pageUrl !== pageUrl && !isSignIn(step)));
  return steps.slice(0, letIn).some(isOther) ? steps : steps.slice(next - 1);
}

/**
 * The step with what was changed in a text. One that others write in, too, isn't what it was when the step is
 * repeated: then only the change counts.
 */
function withTextChange({ was, ...step }: RecordedStep): RecordedStep {
  const change = was === undefined ? undefined : textChange(was, step.value ?? '');
  return change ? { ...step, change } : step;
}

const visitOf = (url: string): RecordedStep[] => (isWebUrl(url) ? [{ action: 'goto', url }] : []);

/** Whether a page's report is a step. The runtime sanitises the rest. */
function isStep(value: unknown): value is RecordedStep {
  return isRecord(value) && isOneOf(value.action, RECORDED_ACTIONS);
}

const isSameField = (one: RecordedStep, other: RecordedStep) =>
  one.selector === other.selector &&
  one.frame === other.frame &&
  one.tab === other.tab &&
  one.pageUrl === other.pageUrl;

/** Adds a step to a recording. Typing in several bursts leaves one. */
function appendWorkflowStep(steps: RecordedStep[], step: RecordedStep, told: ReadonlySet<number>): void {
  if ([step.url, step.pageUrl].some(isProtectedAuthenticationUrl)) return;
  const reported = steps.findLastIndex(
    ({ action, recordedAt }) => action === step.action && recordedAt === step.recordedAt,
  );
  if (step.refused) {
    if (reported >= 0) steps.splice(reported, 1);
    return;
  }
  if ((step.action === 'click' || (step.action === 'press' && step.checked !== undefined)) && reported >= 0) {
    // What a click or a key did may show only afterwards.
    steps[reported] = step;
    return;
  }
  const { emptied, ...entered } = step;
  if (emptied || step.nextLine || step.leaves) {
    const place = steps.findLastIndex(({ recordedAt }) => recordedAt === step.recordedAt);
    const control = { ...step.control, submit: true, formMethod: 'post' } as const;
    const hasSent = emptied && told.has(step.recordedAt ?? 0);
    if (place >= 0) steps[place] = hasSent ? { ...entered, control } : entered;
    return;
  }
  if (step.suggested) {
    // Typing opens the list. The arrow keys would come before it is there.
    const before = steps.findLastIndex(({ key = '' }) => !/^Arrow(Up|Down)$/.test(key));
    if (steps[before]?.action === 'fill') steps.length = before + 1;
  }
  const last = steps.at(-1);
  const written =
    step.was !== undefined && steps.findLast((one) => one.action === 'fill' && isSameField(one, step));
  // Who goes on with a text has still changed the one from before.
  if (written && lettersOf(written.value) === lettersOf(step.was)) step = { ...step, was: written.was };
  const lastInTab = steps.findLast(({ tab }) => tab === step.tab);
  if (step.action === 'goto' && lastInTab?.action === 'goto' && lastInTab.url === step.url) return;
  if (step.action === 'fill' && last?.action === 'fill' && isSameField(last, step)) {
    // A replay finds the field as it was before all of it was typed.
    steps[steps.length - 1] = { ...step, label: last.label, beside: last.beside };
    return;
  }
  if (isOneOf(step.action, ['select', 'check']) && step.was !== undefined) {
    // The keys lead from entry to entry. Those on the way weren't meant, and may be gone tomorrow.
    const { was, ...choice } = step;
    const isOnWay =
      step.action === 'check' ? last?.selector === was : last?.value === was && isSameField(last, step);
    if (last?.action === step.action && isOnWay) steps.pop();
    step = choice;
  }
  if (steps.length < MOST_STEPS) steps.push(step);
}
