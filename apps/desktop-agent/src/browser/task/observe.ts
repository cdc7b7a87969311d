import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';

import { codedError, errorCode } from '#shared/coded-error.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import { raceRequestCancellation, throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { noteShownSecret } from '../../turns/redaction/noted-secrets.ts';
import { renderedMCPState } from '../canvas/rendered-state.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { assertBrowserPageUnprotected } from '../safety/page-safety.ts';
import { focusedReference, isFieldRole, snapshotNodes, withFocusOn } from '../session/snapshot-text.ts';
import { collectSurroundings } from '../session/surroundings.ts';
import {
  collectMCPFieldState,
  type FieldState,
  holdsText,
  lastingTarget,
  toldFieldState,
} from '../targets/field-state.ts';
import { releaseHandles } from '../targets/handles.ts';
import { isInPersonsField } from '../targets/own-place.in-page.ts';
import { findShownParts } from './next-page.ts';
import { markOwnWords } from './own-words.ts';
import type { BrowserRun, Observation, RunState } from './run-state.ts';
import { TAKEN_PAGE } from './taken-page.ts';

type View = Omit<Observation, 'id' | 'text' | 'url' | 'earlier'>;

/** Looks at the page anew. Every decision, every test for a change and every approval rests on this. */
export async function observe(run: BrowserRun): Promise<Observation> {
  const { lease, session } = run.hold;
  await raceRequestCancellation(run.signal, lease.refresh);
  run.stage = 'observe';
  run.progress.report('inspect');
  throwIfRequestCancelled(run.signal);
  run.hold.taken.start();

  const view = session.dialogOpen ? viewOfDialog(run) : await viewOfPage(run);
  run.hold.taken.check();
  await releaseSurfaces(run);
  const text = [
    view.snapshot,
    '### Current field state',
    JSON.stringify(toldFieldState(view.fieldState)),
    '### Canvas state',
    JSON.stringify(surfaceStates(view.surfaces)),
  ].join('\n');
  if (run.visited.at(-1) !== run.page.url()) {
    run.visited.push(run.page.url());
    run.options.onVisit?.(run.page.url());
  }
  const before = run.observation;
  const { id, snapshot, forms, at } = before;
  const earlier = { snapshot, forms, at };
  run.observation = { ...view, id: id + 1, url: run.page.url(), text, earlier };
  rememberLeft(run, before);
  findShownParts(run.task.sentBefore, before, run.observation);
  return run.observation;
}

/** What stood on a page that a change led away from. Whoever only reads or goes on has remembered it before. */
function rememberLeft({ history, task, page, lastInput }: BrowserRun, left: Observation): void {
  const { actionEffect } = task.journal.at(-1) ?? {};
  const isChanged = actionEffect === 'prepare' || actionEffect === 'commit';
  if (!isChanged || !left.url || left.url === page.url()) return;
  const { id: observationId, url, snapshot, fieldState } = left;
  history.record({ observationId, url, snapshot, target: lastInput?.step.args.target, fieldState });
}

async function viewOfPage(run: BrowserRun): Promise<View> {
  const { page, progress, signal } = run;
  await assertUnprotected(run);
  // Who has been asked is not asked again, and reads why nothing more came.
  if (run.hold.session.hasAskedToLeave && !run.committed && (await isRefused(page)))
    throw codedError(TAKEN_PAGE, STAYED);
  const startedAt = Date.now();
  let reading = await readPage(run);
  // A page that answers slowly would not do better the next time.
  for (let look = 1; reading && !reading.isWhole && look < MOST_LOOKS; look++) {
    if (Date.now() - startedAt > LOOK_AGAIN_WITHIN_MS) break;
    reading = await readPage(run);
  }
  // Further reads would be left unanswered.
  if (!reading) return viewOfDialog(run);

  const { snapshot: fullSnapshot, fields, around, at } = reading;
  // What the task has typed there may stand elsewhere, too, where nothing calls it a secret.
  for (const { secret, value } of fields) if (secret && value) noteShownSecret(value);
  progress.report('capture');
  const rendered = await runExternalOperation({ stage: 'browser_capture', signal }, (limit) =>
    renderedMCPState(page, fullSnapshot, { captureViewport: run.wantsViewport, signal: limit }),
  );
  run.wantsViewport = false;
  const { snapshot } = rendered;
  // Fields that nobody can see have left the snapshot meanwhile.
  const seen = fields.filter(({ target }) => snapshot.includes(`[ref=${target}]`));
  const fieldState = markOwnWords(seen, run.work);
  const focus = focusedReference(snapshot);
  const ownFocus = await findOwnFocus(run, focus, fieldState);
  return {
    ...rendered,
    ...around,
    at,
    fieldState,
    snapshot: ownFocus === focus ? snapshot : withFocusOn(snapshot, ownFocus),
  };
}

/**
 * Where the next key of the task belongs. Whoever writes elsewhere in the page has the caret there, also when the task has
 * just filled in its own field.
 */
async function findOwnFocus(
  { page, work }: BrowserRun,
  focus: string | null,
  fields: FieldState,
): Promise<string | null> {
  const field = fields.find(({ target }) => target === focus);
  if (!field || !holdsText(field)) return focus;
  const last = work.ownInputs.findLast(({ from, targets }) => from >= work.asked && targets.length > 0);
  const own = last?.targets.at(-1);
  if (own === lastingTarget(fields, field.target)) return focus;
  const isTheirs = field.changedByPerson === true && !field.beforeRequest;
  const isAtTheirs = () =>
    readBrowserContext(() => page.evaluate(isInPersonsField, false).catch(() => false));
  if (!isTheirs && !(own && (await isAtTheirs()))) return focus;
  const filledIn = fields.find(({ target }) => lastingTarget(fields, target) === own)?.target;
  return filledIn ?? (isTheirs ? null : focus);
}

const MOST_LOOKS = 3;
const LOOK_AGAIN_WITHIN_MS = 10_000;

/**
 * Reads what the page shows. Not whole when a script has written a form anew in the midst of it. Null when a dialog has
 * opened.
 */
async function readPage({ page, hold, progress, signal }: BrowserRun) {
  progress.report('snapshot');
  // What is written from now on may be missing.
  const at = Date.now();
  const ownSnapshot = await runExternalOperation({ stage: 'browser_snapshot', signal }, (limit) =>
    hold.session.call('browser_snapshot', {}, limit),
  );
  if (hold.session.dialogOpen) return null;
  const { snapshot, files, ...around } = await collectSurroundings(page, ownSnapshot);
  progress.report('fields');
  const fields = await collectMCPFieldState(page, snapshot, files);
  const known = new Set(fields.map(({ target }) => target));
  const isWhole = snapshotNodes(snapshot).every(
    ({ role, reference }) => !reference || !isFieldRole(role) || known.has(reference),
  );
  return { snapshot, around, fields, isWhole, at };
}

/** A page that shows a dialog answers nothing, so its fields count as they were. */
function viewOfDialog({ page, hold, observation }: BrowserRun): View {
  const snapshot = [
    '### Page',
    page.url(),
    '### Native dialog',
    JSON.stringify(hold.session.dialogState),
  ].join('\n');
  const { fieldState, forms, menus, left, frames, document, place } = observation;
  return {
    snapshot,
    fieldState,
    forms,
    menus,
    left,
    frames,
    document,
    place,
    at: Date.now(),
    surfaces: [],
    viewport: null,
  };
}

/** A page that has sent an order says nothing until the site answers, which may take a bank a while. */
const LONGEST_ANSWER_MS = 60_000;

/** Fails while the page shows fields for a password, a code or a card, but for a sign-in box beside its content. */
export async function assertUnprotected(run: BrowserRun): Promise<void> {
  const { page, signal, options, progress, committed } = run;
  const onWaiting = () => progress.report('inspect_wait');
  const bound = options.protectionInspectionTimeoutMs;
  const timeoutMs = bound && committed ? Math.max(bound, LONGEST_ANSWER_MS) : bound;
  const check = () =>
    assertBrowserPageUnprotected(page, signal, { onWaiting, timeoutMs, mayShowSignIn: true });
  const until = Date.now() + LONGEST_ANSWER_MS;
  for (let isLeaving = await awaitsDocument(page); ; ) {
    try {
      return await check();
    } catch (error) {
      const wasLeaving = isLeaving;
      isLeaving = await awaitsDocument(page);
      // A document that has just come gets its own time.
      if (errorCode(error) !== 'browser_protection_check_pending' || !(wasLeaving || isLeaving)) throw error;
      // A person may think for as long as they like.
      if (Date.now() > until && !run.hold.session.hasAskedToLeave)
        throw codedError(errorCode(error), STILL_LEAVING, { cause: error });
    }
  }
}

const STILL_LEAVING =
  'The next page has not come yet. Wait for it, or check your connection, and then continue. Nothing more was done.';

const STAYED =
  'You stayed on the page that is open, so the task ended there. What you have written is still there.';

/** The page's last request for a document, with what has come of it. */
async function lastDocument(page: Page) {
  const requests = await readBrowserContext(() => page.requests().catch(() => []), { fallback: [] });
  const last = requests.findLast(
    (request) => request.isNavigationRequest() && !request.frame().parentFrame(),
  );
  return { isAnswered: !last || last.existingResponse() !== null, error: last?.failure()?.errorText };
}

/**
 * Whether the page is on its way to another document. Until the site has answered, and the person whether they leave what
 * they have written, it says nothing.
 */
async function awaitsDocument(page: Page): Promise<boolean> {
  const { isAnswered, error } = await lastDocument(page);
  return !isAnswered && error === undefined;
}

/** Whether the person has not let the page go. That is told a moment after the page says something again. */
async function isRefused(page: Page): Promise<boolean> {
  for (let look = 0; look < 20 && (await awaitsDocument(page)); look++) await sleep(50);
  const { isAnswered, error } = await lastDocument(page);
  return !isAnswered && error === 'net::ERR_ABORTED';
}

/** Where each canvas is and what it shows, without its picture. */
export function surfaceStates(surfaces: Observation['surfaces']) {
  return surfaces.map(({ id, hash, x, y, width, height }) => ({ id, hash, x, y, width, height }));
}

export function releaseSurfaces({ observation }: RunState): Promise<void> {
  return releaseHandles(observation.surfaces.map(({ element }) => element));
}
