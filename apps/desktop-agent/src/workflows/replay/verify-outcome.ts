import type { Frame, Page } from 'playwright-core';

import { type AIReply, parseReply } from '#shared/ai/replies/replies.ts';
import { isSecretField } from '#shared/browser/sensitive-fields.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { usesControl } from '#shared/catalog/recorded-control.ts';
import { isOneOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { RecordedWorkflowFacts } from '#shared/skills/browser-skill-facts.ts';
import { oneLine } from '#shared/text/one-line.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import type { RecordedStep, WorkflowRecording } from '#shared/workflows/recording.ts';
import { type PageTraffic, readBrowserContext } from '../../browser/contract.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { digest } from '../../hosted/digest.ts';
import { deedName, recordedWorkflowOutcomeGoal } from '../recording/recording-format.ts';
import {
  hasOtherNumbers,
  isOfRecordedKind,
  recordedFinalPageUrl,
  recordedUrlStateMatches,
} from './addresses.ts';
import { readFormState } from './elements.in-page.ts';
import { framesFilledByPage, recordedDocuments } from './find-element.ts';
import type { Patience } from './patience.ts';
import type { ValidationRecords } from './validation-records.ts';

export interface VerificationTools {
  readonly ai: Pick<HostedAI, 'verifyTaskEvidenceWithAI'>;
  readonly records: ValidationRecords;
  readonly patience: Patience;
}

/** What was done before the page is looked at. */
export interface ReplayedSteps {
  readonly workflow: Omit<WorkflowDefinition, 'id'>;
  /** As far as it was meant to run. */
  readonly recording: WorkflowRecording;
  readonly facts: RecordedWorkflowFacts;
  readonly executedStepCount: number;
  readonly adaptiveStepCount?: number;
  readonly traffic?: PageTraffic;
  readonly failure?: string;
  /** Where the link leads that was pressed last. */
  readonly linkedUrl?: string;
  /** The steps from the one that failed on, while nothing was done in their place. */
  readonly leftOut?: readonly RecordedStep[];
  /** The steps from the first that needs the user's approval on. */
  readonly notDone?: readonly RecordedStep[];
}

export type OutcomeVerification = Awaited<ReturnType<typeof verifyRecordedWorkflowOutcome>>;

const unsentNote = ({ leavesOutSecrets }: WorkflowRecording) =>
  `It is filled in${leavesOutSecrets ? ', but for what isn’t kept' : ''}. If it has to be sent, review the open page and do that yourself.`;

/** Whether it ends with a form that is filled in. People are told not to record the step that sends it. */
function endsUnsent({ risk, steps }: WorkflowRecording): boolean {
  const last = steps.findLast(({ action, key }) => action !== 'press' || usesControl(key));
  if (risk !== 'form_fill' || !last) return false;
  if (isOneOf(last.action, ['fill', 'select', 'check']) || last.role === 'option') return true;
  // A switch or a star is often no field of the browser's own. A calendar may stand outside the form that opened it.
  const isControl = isOneOf(last.control?.tag, ['a', 'button']);
  const used = isControl
    ? last
    : steps.findLast(({ action, control }) => action === 'goto' || control?.formMethod);
  return last.action === 'click' && Boolean(used?.control?.formMethod) && !used?.control?.submit;
}

/** Steps for the user, without the keys that only lead from one to the next. Where several have one name, as the "Add" of each product has, what they stand beside tells them. */
function namesOf(steps: readonly RecordedStep[]): string[] {
  const deeds = steps.filter(
    ({ action, key, nextLine }) => action !== 'press' || (usesControl(key) && !nextLine),
  );
  const named = deeds.map((step) => ({
    name: deedName(step),
    around: step.label && (step.beside?.words ?? step.scope?.label),
  }));
  const isShared = (name: string) => named.filter((one) => one.name === name).length > 1;
  // A list takes one entry after the other in the same field.
  const isAgain = (name: string, place: number) =>
    named.slice(0, place).some((one) => one.name.endsWith(` in ${name}`));
  const names = named.map(({ name, around }, place) => {
    if (isAgain(name, place)) return `filling in ${name} again`;
    return around && isShared(name) ? `${name} beside “${around}”` : name;
  });
  return [...new Set(names)];
}

/** Whether the page proves the workflow's outcome. One that is just as it was when it last did needs no AI. */
export async function verifyRecordedWorkflowOutcome(
  tools: VerificationTools,
  page: Page,
  replayed: ReplayedSteps,
) {
  const { workflow, failure, adaptiveStepCount, traffic, leftOut = [], notDone = [] } = replayed;
  const seen = await readPage(page, replayed);
  const { url, title, visibleText, fields } = seen;
  const files = traffic?.downloads.length ? { downloads: traffic.downloads } : {};
  const outcomeKey = fields && digest([url, oneLine(visibleText), { title, fields, ...files }]);
  const shown = { outcomeKey, url, title, visibleText, fields, evidence: `${title} · ${url}` };
  const recorded = replayed.recording.steps.filter(({ action }) => action !== 'goto');
  const isUntouched = recorded.length === leftOut.length && !adaptiveStepCount;
  // At most the page was opened: whatever stands there proves nothing.
  if (isUntouched && (failure || notDone.length > 0))
    return {
      ...shown,
      verified: false,
      confidence: 0,
      reason: failure ?? 'Nothing was done yet.',
      answer: '',
    };
  const name = (workflow.name || workflow.command || 'saved workflow').trim();
  const missing = namesOf([...leftOut, ...notDone]);
  const reached = missing.length > 0 ? `“${name}” up to ${missing[0]}` : `“${name}”`;
  const unsent = endsUnsent(replayed.recording) ? ` ${unsentNote(replayed.recording)}` : '';
  const notReached = missing.length > 0 ? ` Not done: ${missing.join(', ')}.` : unsent;
  const goal = recordedWorkflowOutcomeGoal(workflow);
  // What followed a mishap neither is a baseline nor may be compared with one.
  const isComparable = outcomeKey && !failure && !adaptiveStepCount && visibleText.trim() !== '';

  const record = await tools.records.read(goal, workflow.recording);
  if (isComparable && outcomeKey === record.outcomeKey) {
    const reason = 'Recorded steps completed and the previously verified page evidence is unchanged.';
    const confidence = Number(record.outcomeConfidence) || 0;
    const seenBefore = textOf(record.outcomeReason);
    const answer = `Replayed ${reached}. ${seenBefore}`.trim() + notReached;
    return { ...shown, verified: true, reason, confidence, answer };
  }

  const { ok, acceptance, data, error } = await askVerifier(tools.ai, seen, replayed);
  const verified = ok && acceptance.accepted;
  const { confidence } = data;
  const said = oneLine(data.reason || error, 1200).replace(/[^.!?…]$/, '$&.');
  const accepted = { outcomeKey, outcomeConfidence: confidence, outcomeReason: said };
  if (verified && isComparable) await tools.records.add(goal, workflow.recording, accepted);
  return {
    ...shown,
    verified,
    confidence,
    reason: said || 'AI verification could not confirm the saved outcome.',
    answer: verified ? `Verified ${reached} on the current page. ${said}`.trim() + notReached : '',
  };
}

async function readPage(page: Page, { recording }: Pick<ReplayedSteps, 'recording'>) {
  await page.waitForLoadState('domcontentloaded', { timeout: 5000 }).catch(() => {});
  const read = <Value>(what: () => Promise<Value>) =>
    readBrowserContext(() => what().catch(() => null), { timeoutMs: 10_000 });
  const textIn = (frame: Frame) => frame.locator('body').innerText({ timeout: 10_000 });
  const fieldsIn = (frame: Frame) => frame.evaluate(withHelper(isSecretField, readFormState));
  // What was typed into an editor often stands in a frame of its own, and so does a form of another address.
  const workedIn = await Promise.all(recording.steps.map((step) => recordedDocuments(page, step)));
  const inner = new Set([...framesFilledByPage(page), ...workedIn.flat()]);
  inner.delete(page.mainFrame());
  const [visibleText, title, fields, ...inFrames] = await Promise.all([
    read(() => textIn(page.mainFrame())),
    read(() => page.title()),
    read(() => fieldsIn(page.mainFrame())),
    ...Array.from(inner, (frame) =>
      read(async () => {
        const isShown = await frame.locator('body').isVisible();
        return isShown ? { text: await textIn(frame), fields: await fieldsIn(frame) } : null;
      }),
    ),
  ]);
  const shown = inFrames.filter((one) => one !== null);
  return {
    url: page.url(),
    title: textOf(title),
    visibleText: [textOf(visibleText), ...shown.map(({ text }) => text)].filter(Boolean).join('\n'),
    fields: fields && [...fields, ...shown.flatMap((one) => one.fields)],
  };
}

function askVerifier(
  ai: VerificationTools['ai'],
  { url, title, visibleText, fields }: Awaited<ReturnType<typeof readPage>>,
  {
    recording,
    facts,
    executedStepCount,
    adaptiveStepCount = 0,
    traffic,
    failure,
    linkedUrl,
    notDone = [],
  }: ReplayedSteps,
): Promise<AIReply<'verifyTaskEvidenceWithAI'>> {
  const recordedUrl = recordedFinalPageUrl(recording);
  const writes = recording.steps.some(({ action }) => isOneOf(action, ['fill', 'select', 'check', 'drag']));
  const isOfKind = writes ? hasOtherNumbers(url, recordedUrl) : isOfRecordedKind(url, recordedUrl, linkedUrl);
  const hasArrived = recordedUrlStateMatches(url, recordedUrl) || (!failure && isOfKind);
  const downloadedFiles = traffic?.downloads ?? [];
  const answer = [
    downloadedFiles.length > 0 && `Downloaded: ${downloadedFiles.join(', ')}`,
    title,
    fields && `Current form state: ${JSON.stringify(fields)}`,
    visibleText,
  ].filter(Boolean);
  return ai
    .verifyTaskEvidenceWithAI({
      request: facts.requestedOutcome,
      recordedWorkflow: facts,
      verificationContext: 'recorded_replay',
      answer: answer.join('\n').slice(0, 16_000),
      evidenceCache: {
        action: 'recorded_workflow_replay' satisfies ActionName,
        url,
        title,
        visibleText,
        summary: `Replayed ${executedStepCount} recorded steps and ${adaptiveStepCount} adaptive steps.`,
        extractedData: {
          // Ids differ from run to run: the verifier is to expect this run's own.
          expectedReviewUrl: hasArrived ? url : recordedUrl || null,
          reachedExpectedReviewUrl: recordedUrl ? hasArrived : null,
          deterministicFailure: failure ?? null,
          approvalRequired: notDone.length > 0 || endsUnsent(recording),
          formState: fields,
          ...(downloadedFiles.length > 0 && { downloadedFiles }),
        },
      },
      timeoutMs: 15_000,
    })
    .catch((error) => parseReply('verifyTaskEvidenceWithAI', { error: errorMessage(error) }));
}
