// The planner's word that a task is done counts for nothing: the runtime gathers the proof itself, and a review
// that has not heard the answer judges it.
import type { EvidenceRequestItem, SiteDiscoveryState } from '#shared/browser/task.ts';
import { isOneOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { collectBrowserCompletionEvidence } from '../evidence/completion-evidence.ts';
import {
  completionEvidenceRequest,
  type EvidenceCategory,
  type EvidenceFailure,
  type EvidenceRules,
  evidenceFailure,
  isEvidenceFailure,
} from '../evidence/completion-request.ts';
import { LONGEST_PAGE_TEXT } from '../evidence/control-inventory.ts';
import { snapshotNodes } from '../session/snapshot-text.ts';
import { holdsText } from '../targets/field-state.ts';
import { settleCache } from './action-cache.ts';
import { evidenceContract, fittingFields } from './decision-context.ts';
import { askUser, runRecord, stop } from './endings.ts';
import { isFilledForm, type Step } from './execute.ts';
import { assertUnprotected, observe } from './observe.ts';
import { MESSAGE } from './request-content.ts';
import { heedRefusal, isRefusal, reviewProposal } from './review.ts';
import {
  type BrowserRun,
  type HeldInput,
  hasSent,
  hasSucceeded,
  isSiteDiscovery,
  mayCollect,
  takeCorrection,
} from './run-state.ts';
import { MOST_TRIES, withReplacements } from './staleness.ts';
import type { BrowserReviewVerdict } from './types.ts';
import { leftPresses, unsentNote } from './unsent-presses.ts';
import { findReplacements } from './what-changed.ts';

/** Has a completion checked. Null when the planner is to try again. */
export async function verifyCompletion(run: BrowserRun, step: Step): Promise<TaskExecution | null> {
  try {
    await gatherProof(run, step);
  } catch (error) {
    if (!isEvidenceFailure(error)) throw error;
    return refuseProof(run, step, error);
  }
  // Seen anew: the person may have sent it themselves meanwhile.
  const left = leftUnsent(run, step.proposal.message);
  const mayGoOn = run.task.mayRequireCommit && !run.committed && !run.recoveriesUsed.has('unsent_form');
  if (left.length > 0 && mayGoOn) {
    run.recoveriesUsed.add('unsent_form');
    step.diagnostic.status = 'unverified';
    const reason = [left[0] === SAVED_TEXT ? ONLY_SAVED : UNSENT, ...left, IF_WANTED].join(' ');
    run.feedback = { kind: 'incomplete_completion', reason };
    return null;
  }
  run.stage = 'review';
  run.progress.report('verify');
  const verdict = await reviewProposal(run, step);
  if (isRefusal(verdict)) return heedRefusal(run, step, verdict);
  // What a task calls sending may need no approval, as a guess in a game: then the page alone tells whether it is done.
  const lacksCommitment = run.task.requiresCommit && !run.committed && run.task.lastChange !== 'press';
  const isDone = verdict.completed && step.proposal.evidence.trim() && !lacksCommitment;
  return isDone ? complete(run, step, verdict) : refuseCompletion(run, step, verdict, lacksCommitment);
}

/** Whether it ends with a form that is filled in and has a button, and nothing was pressed since. */
function leavesForm({ task: { lastChange }, observation }: BrowserRun): boolean {
  return snapshotNodes(observation.snapshot).some(
    ({ role, reference }) => role === 'button' && isFilledForm(lastChange, observation, reference ?? ''),
  );
}

/**
 * Tells of a text that it ends with in a field of its own, as chats and mailboxes have it, when nothing was pressed since.
 * Notes save it by themselves, and so do mailboxes as a draft.
 */
function leftText({ task: { lastChange }, observation, hold }: BrowserRun): string | false {
  const { document, fieldState } = observation;
  if (!lastChange || lastChange === 'press' || lastChange.document !== document) return false;
  const left = fieldState.filter(
    (field) =>
      lastChange.targets.includes(field.target) &&
      holdsText(field) &&
      !field.changedByPerson &&
      field.type !== 'search' &&
      field.value.trim() !== '',
  );
  return (
    left.length > 0 && (left.every(({ value }) => hold.barrier.hasSaved(value)) ? SAVED_TEXT : LEFT_TEXT)
  );
}

/** Says for the person what was filled in last and not sent, and then what was pressed. */
function leftUnsent(run: BrowserRun, said: string): readonly string[] {
  const filledIn = (leavesForm(run) && LEFT_FORM) || leftText(run);
  const presses = leftPresses(run).filter(
    (press) =>
      // Of a press that would have sent the form itself all is said.
      !(filledIn && press.filledIn === run.task.lastChange) &&
      (!run.readOnly || holdsForm(run, press) || SAYS_SENT.test(said)),
  );
  return [filledIn || '', unsentNote(presses)].filter(Boolean);
}

/**
 * Whether a whole form was held, and its page is still there. A task that was taken for mere reading may have been to
 * send it; what pages send in the background is mostly no part of an answer.
 */
const holdsForm = ({ observation }: BrowserRun, { seen, requests }: HeldInput) =>
  observation.document === seen.document &&
  requests.some(({ method, headers }) => !headers && method !== MESSAGE);

const UNSENT = 'What you have filled in or pressed last has not been sent.';
const ONLY_SAVED = 'The page has saved by itself what you have filled in last, but sent it to nobody.';
const IF_WANTED =
  'If goal asks for that, propose the press that sends it. If not, complete again, and do not say that it was sent.';
const LEFT_FORM = 'The form has not been sent yet.';
const LEFT_TEXT = 'The text stands on the page. I have not sent it.';
const SAVED_TEXT = 'The page has saved the text by itself. I have not sent it to anybody.';

const SAYS_SENT =
  /(?<!(?:n['’]t|(?<!\p{L})(?:not|never|nothing|nichts?))(?!\p{L})[^.!?\n]*)(?<!\p{L})(?:sent|submitted|registered|signed up|booked|ordered|reserved|(?:ab)?ge(?:schickt|sendet|bucht)|angemeldet|bestellt)(?!\p{L})/iu;

/**
 * The message with what is left unsent. The AI may well say that it was sent. What holds takes the place of
 * that.
 */
function withWhatIsLeft(run: BrowserRun, message: string): string {
  const left = leftUnsent(run, message);
  // Of an earlier form it may be true, and "It was ordered in May" may be what a page was read for.
  const isFalse = isOneOf(left[0], [LEFT_FORM, LEFT_TEXT, SAVED_TEXT]) && !hasSent(run);
  const told = isFalse
    ? message.replace(SENTENCE, (sentence) => (SAYS_SENT.test(sentence) ? '' : sentence)).trim()
    : message;
  return [told, ...left].filter(Boolean).join('\n\n');
}

const SENTENCE = /\S.*?(?:[.!?]+(?=\s|$)\s*|$)/gm;

async function gatherProof(run: BrowserRun, { proposal }: Step): Promise<void> {
  const domFirst = run.task.completionEvidenceVersion === 2;
  if (!domFirst) run.wantsViewport = true;
  const seen = run.observation;
  const { snapshot } = await observe(run);

  const cited = mayCollect(run) && run.results.completion(proposal.arguments);
  if (cited) {
    run.capture = { evidence: cited, images: [] };
    return;
  }
  const contract = evidenceContract(run);
  if (!contract?.required) return;
  const rules = { domFirst, pageEvidenceAllowed: contract.pageEvidenceAllowed };
  const asked = withReplacements(
    parseJson(proposal.arguments) ?? null,
    findReplacements(seen, run.observation),
  );
  // A page behind a dialog can show nothing.
  const items = !run.hold.session.dialogOpen && completionEvidenceRequest(asked, snapshot, rules);
  if (!items) throw evidenceFailure('invalid_evidence_request');
  run.capture = await readProof(run, items, rules);
  await observe(run);
}

/**
 * Reads what the proof names. A chat or a board that asks its site every few seconds draws its list anew: when that takes
 * an element away in the midst of it, the one that stands there now is read.
 */
async function readProof(run: BrowserRun, named: readonly EvidenceRequestItem[], rules: EvidenceRules) {
  for (let [tries, items] = [1, named]; ; tries++) {
    run.progress.report('verify');
    try {
      return await collectBrowserCompletionEvidence(run.page, items, {
        ...rules,
        observationId: run.observation.id,
        assertUnprotected: () => assertUnprotected(run),
        signal: run.signal,
      });
    } catch (error) {
      if (!isEvidenceFailure(error) || tries === MOST_TRIES) throw error;
      const seen = run.observation;
      const replacements = findReplacements(seen, await observe(run));
      if (!replacements.has(error.evidenceTarget ?? '')) throw error;
      items = withReplacements(items, replacements);
    }
  }
}

async function refuseProof(run: BrowserRun, { diagnostic }: Step, failure: EvidenceFailure) {
  const {
    evidenceCategory: category,
    evidenceTarget: rejectedTarget,
    evidenceStage,
    evidenceErrorType,
  } = failure;
  const titleMayDo = category === 'target_obscured' && evidenceContract(run)?.pageEvidenceAllowed;
  if (!titleMayDo) run.wantsViewport = true;
  run.capture = null;
  run.feedback = {
    kind: 'completion_evidence_required',
    category,
    ...(rejectedTarget && { rejectedTarget }),
    reason: titleMayDo ? OBSCURED_DESTINATION : (BETTER_PROOF[category] ?? ANY_PROOF),
  };
  const where = evidenceStage ? ` (${evidenceStage}, ${evidenceErrorType})` : '';
  diagnostic.status = 'unverified';
  diagnostic.error = `Completion evidence rejected: ${category}${where}.`;
  if (!takeCorrection(run)) {
    const message = 'The requested outcome could not be verified in the current browser view.';
    return stop(run, 'browser_outcome_unverified', message);
  }
  run.task.journal.push({ op: 'verify', ok: false, attempted: false, error: diagnostic.error });
  await observe(run);
  return null;
}

const BETTER_PROOF: Partial<Record<EvidenceCategory, string>> = {
  evidence_image_budget:
    'The proof images exceed the decision size limit. Select fewer precise current refs that still establish every requested condition; never omit a condition.',
  target_larger_than_viewport:
    'Select smaller current refs containing the requested attributes; the selected element is larger than the browser viewport.',
  target_obscured:
    'The selected evidence is obscured. Inspect the fresh viewport and reveal the actual attributes with a safe read before completing.',
};
const OBSCURED_DESTINATION =
  'The selected element is obscured. If the requested outcome is only to open this destination, use target page to prove its current title and URL; otherwise inspect the fresh view and reveal the required attributes with a safe read.';
const ANY_PROOF =
  'Provide an evidence array of criterion and exact current target refs covering the requested attributes. A query alone does not prove the results. Inspect the current observation and correct the rejected proof.';

function refuseCompletion(
  run: BrowserRun,
  { diagnostic }: Step,
  { reason }: BrowserReviewVerdict,
  lacksCommitment: boolean,
): TaskExecution | null {
  const { requiresCommit, journal } = run.task;
  diagnostic.status = 'unverified';
  run.feedback = {
    kind: 'incomplete_completion',
    reason: lacksCommitment ? `Nothing has been sent yet. ${reason}` : reason,
    commitmentAttempted: run.committed,
    requiresCommit,
  };
  if (takeCorrection(run)) {
    const missing =
      'The requested commitment has not been executed. Finish preparation and propose it for approval.';
    journal.push({ op: 'verify', ok: false, error: lacksCommitment ? missing : reason });
    return null;
  }
  if (!hasSent(run) && hasSucceeded(run, 'prepare')) {
    const message =
      "The page has been prepared, but the final action has not been submitted. I couldn't prepare its approval step. Review the page before continuing.";
    return askUser(run, message, { reason: 'browser_approval_not_prepared' });
  }
  const message =
    "I couldn't verify that the requested changes were completed. Check the page before retrying.";
  return stop(run, 'browser_outcome_unverified', message);
}

async function complete(run: BrowserRun, step: Step, verdict: BrowserReviewVerdict): Promise<TaskExecution> {
  const { cache, capture, observation, progress } = run;
  if (cache.approved) {
    cache.pending = cache.approved;
    await settleCache(run, 'succeeded', { verified: true });
  }
  step.diagnostic.status = 'verified';
  progress.report('completed');

  const message = withWhatIsLeft(run, step.proposal.message);
  const { fieldState: currentFields, fieldStateTruncated: currentFieldsTruncated } =
    fittingFields(observation);
  return {
    ...runRecord(run),
    ok: true,
    message,
    ...(isSiteDiscovery(run) && { nativeSiteDiscoveryState: discoveryState(run) }),
    browserStageTimings: progress.timings(),
    verification: {
      verified: true,
      kind: 'playwright_mcp_evidence',
      evidence: verdict.reason,
      ...(capture && { observations: capture.evidence }),
    },
    evidenceCache: {
      source: 'playwright_mcp',
      url: run.page.url(),
      visibleText: observation.text.slice(0, LONGEST_PAGE_TEXT),
      extractedData: {
        observationHistory: run.history.read(),
        collectedResults: run.results.read(),
        currentFields,
        currentFieldsTruncated,
      },
      summary: message,
      capturedAt: new Date().toISOString(),
    },
  };
}

function discoveryState({ discovery }: BrowserRun): SiteDiscoveryState {
  if (discovery.navigated) return 'opened';
  return discovery.searched ? 'results' : 'incomplete';
}
