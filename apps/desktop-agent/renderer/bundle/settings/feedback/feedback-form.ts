import { BRAND_NAME, brand } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { FeedbackDialogFeature, FeedbackOptions } from '../../../contracts/settings/feedback-dialog.ts';
import { policyUnavailable } from '../../../page/utilities/policy-unavailable.ts';
import { requestPolicy } from '../../../page/utilities/request-policy.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { filledFields, unsentForms } from '../../core/unsent-fields.ts';
import { failed, pending, type Status, succeeded } from '../cards/setting-card.tsx';
import {
  type FeedbackAttachment,
  type FeedbackPolicy,
  fitPolicy,
  readFeedbackAttachments,
} from './feedback-files.ts';
import {
  type FeedbackEntries,
  feedbackMessage,
  redactFeedbackSecrets,
  selectedTaskFeedbackContext,
  taskFeedbackContext,
} from './feedback-texts.ts';

export interface FeedbackForm extends FeedbackEntries {
  readonly open: boolean;
  /** What the form was opened with: no two answers share what is written about one. */
  readonly subject: string;
  readonly isPrivate: boolean;
  readonly files: readonly FeedbackAttachment[];
  readonly policy: FeedbackPolicy | null;
  readonly status: Status | null;
  /** `sent` is the end for an answer or a report; task feedback may go on with another message. */
  readonly activity: 'editing' | 'adding' | 'sending' | 'sent';
  /** Stays the same over retries, so that support gets the message once. */
  readonly submissionId: string;
}

const CLOSED: FeedbackForm = {
  open: false,
  subject: '',
  isPrivate: false,
  kind: 'task',
  description: '',
  quality: '',
  comment: '',
  files: [],
  policy: null,
  status: null,
  activity: 'editing',
  submissionId: '',
};

const THANKS = {
  task: `Thanks — your task feedback was sent to ${brand.supportEmail}.`,
  message: `Thanks — your message was sent to ${brand.supportEmail}.`,
  answer: `Your answer feedback was sent to ${brand.supportEmail}. Thank you.`,
  report: `Your AI content report was sent to ${brand.supportEmail} for review.`,
};

export const NO_SUPPORT = `This ${BRAND_NAME} isn’t connected to support.`;
const NOBODY_READS = `This ${BRAND_NAME} isn’t connected to support, so nobody has received your message. It is still here: copy it into an email to ${brand.supportEmail}.`;

export const feedbackForm = createObservableStore(CLOSED);

export const feedbackDialog: FeedbackDialogFeature = {
  open,
  close,
  isOpen: () => feedbackForm.snapshot().open,
  taskFeedbackContext,
  selectedTaskFeedbackContext,
};

/** What was written in the forms that gave way to others, until they are opened again. */
const leftForms = new Map<string, FeedbackForm>();
const keyOf = ({ kind, subject }: Pick<FeedbackForm, 'kind' | 'subject'>) => `${kind} ${subject}`;
const isWritten = ({ description, comment, files }: FeedbackForm) =>
  Boolean(description || comment || files.length);

/** What is written outlives the application: it may be about its end. */
function keepUnsent(form: FeedbackForm): void {
  const { description, subject, comment, quality } = form;
  const fields = { description: description === subject ? '' : description, comment, quality };
  if (!form.isPrivate) unsentForms.keep(unsentName(form), filledFields(fields));
}
const unsentName = (form: FeedbackForm) => (form.kind === 'message' ? 'feedback' : `feedback ${keyOf(form)}`);

const fileBatches = createEpoch();
const isSending = () => feedbackForm.snapshot().activity === 'sending';

async function open(options: FeedbackOptions): Promise<boolean> {
  const kind = options.answerFeedback
    ? 'answer'
    : options.contentReport
      ? 'report'
      : options.taskFeedback && (options.description ? 'task' : 'message');
  if (!kind || isSending()) return false;
  const subject = options.description ?? redactFeedbackSecrets(options.response ?? '');
  fileBatches.begin();
  const left = feedbackForm.snapshot();
  if (isWritten(left)) leftForms.set(keyOf(left), left);
  const key = keyOf({ kind, subject });
  const quality = kind === 'task' ? 'needs_work' : '';
  const isPrivate = options.isPrivate === true;
  const form = leftForms.get(key) ?? { ...CLOSED, kind, subject, isPrivate, description: subject, quality };
  leftForms.delete(key);
  void putBackUnsent(feedbackForm.replace({ ...form, open: true, status: null, activity: 'editing' }));
  await fetchPolicy().catch((error) => feedbackForm.patch({ status: failed(errorMessage(error)) }));
  return true;
}

async function putBackUnsent(opened: FeedbackForm): Promise<void> {
  const { description, comment, quality } = await unsentForms.read(unsentName(opened));
  const form = feedbackForm.snapshot();
  // Somebody may be writing already, or in another form.
  if (keyOf(form) !== keyOf(opened) || form.comment || form.description !== form.subject) return;
  feedbackForm.patch({
    description: description || form.description,
    comment: comment || form.comment,
    quality: quality || form.quality,
  });
}

/** Closes the form. What was typed is there again when the same one is opened next. */
function close(): void {
  if (isSending()) return;
  fileBatches.begin();
  flushSync(() => feedbackForm.patch({ open: false }));
}

/** Gets the limits for feedback, afresh for every step: they may change at any moment. */
async function fetchPolicy(): Promise<FeedbackPolicy> {
  await requestPolicy();
  const answer = await window.OrvanApi.json('/api/config/product-policy/taskFeedback').catch(() => null);
  if (!answer?.policy || answer.expiresAt <= Date.now())
    throw policyUnavailable('Refresh product settings and try again.');
  feedbackForm.patch({ policy: answer.policy });
  return answer.policy;
}

export function editFeedback(entries: Partial<FeedbackEntries>): void {
  const { status } = feedbackForm.snapshot();
  keepUnsent(feedbackForm.patch({ ...entries, status: status?.tone === 'error' ? null : status }));
}

export async function addFeedbackFiles(chosen: readonly File[]): Promise<void> {
  if (chosen.length === 0) return;
  const isWanted = fileBatches.begin();
  const { files } = feedbackForm.patch({ activity: 'adding', status: pending('Adding files…') });
  const outcome = await fetchPolicy()
    .then((policy) => readFeedbackAttachments(chosen, files, policy))
    .then(
      (added) => ({
        files: [...files, ...added],
        status: { text: `${added.length} ${added.length === 1 ? 'file' : 'files'} attached.` },
      }),
      (error) => ({ status: failed(errorMessage(error) || `${BRAND_NAME} could not add those files.`) }),
    );
  if (isWanted()) feedbackForm.patch({ ...outcome, activity: 'editing' });
}

export function removeFeedbackFile(file: FeedbackAttachment): void {
  const files = feedbackForm.snapshot().files.filter((other) => other !== file);
  feedbackForm.patch({ files, status: { text: `${file.filename} removed.` } });
}

export async function sendFeedback(): Promise<void> {
  const { activity, submissionId, kind } = feedbackForm.snapshot();
  if (activity !== 'editing') return;
  const form = feedbackForm.patch({
    activity: 'sending',
    status: pending(`Sending securely to ${brand.supportEmail}…`),
    submissionId: submissionId || crypto.randomUUID(),
  });
  try {
    await deliver(form, await fetchPolicy());
    unsentForms.keep(unsentName(form), {});
    feedbackForm.patch({
      activity: kind === 'task' || kind === 'message' ? 'editing' : 'sent',
      status: succeeded(THANKS[kind]),
      description: '',
      comment: '',
      files: [],
      submissionId: '',
    });
  } catch (error) {
    const status = failed(errorMessage(error) || `${BRAND_NAME} could not send your message.`);
    feedbackForm.patch({ activity: 'editing', status });
  }
}

async function deliver(form: FeedbackForm, policy: FeedbackPolicy): Promise<void> {
  const description = feedbackMessage(form);
  if (description.length > policy.maxDescriptionCharacters) {
    throw new Error(
      `Shorten your comment to fit the ${policy.maxDescriptionCharacters.toLocaleString()} character limit, including the report details or task outcome.`,
    );
  }
  if (!fitPolicy(form.files, policy)) {
    throw new Error('Attachments exceed the current feedback limits. Remove files and try again.');
  }
  const host = window.orvanBrowser;
  const info = await host?.getAppInfo?.().catch(() => null);
  const app = {
    version: info?.version ?? '',
    environment: info?.environment ?? '',
    platform: host?.platform ?? navigator.platform,
    systemVersion: navigator.userAgent,
  };
  const body = { submissionId: form.submissionId, type: 'bug', description, attachments: form.files, app };
  const receipt = await window.OrvanApi.json('/api/feedback', { method: 'POST', body });
  if (receipt.reachesSupport === false) throw new Error(NOBODY_READS);
}
