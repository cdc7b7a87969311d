import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { isCode } from '#shared/secrets/secret-words.ts';
import { MASK, maskMessage, maskText } from '#shared/secrets/typed-secrets.ts';
import type { FeedbackDialogFeature, FeedbackTask } from '../../../contracts/settings/feedback-dialog.ts';
import { ownFilesInWords } from '../../../page/utilities/own-files.ts';

export type FeedbackKind = 'task' | 'message' | 'answer' | 'report';

/** What the person has entered. `comment` is the comment on an answer, or the reason of a report. */
export interface FeedbackEntries {
  readonly kind: FeedbackKind;
  readonly description: string;
  readonly quality: string;
  readonly comment: string;
}

export type FeedbackQuality =
  'worked_well' | 'partly_worked' | 'needs_work' | 'helpful' | 'needs_improvement';

const QUALITIES: Readonly<Record<string, string>> = {
  worked_well: 'Worked well',
  partly_worked: 'Partly worked',
  needs_work: 'Needs work',
  helpful: 'Helpful',
  needs_improvement: 'Needs improvement',
} satisfies Record<FeedbackQuality, string>;

/** A name that sounds secret, in quotes or not, and its value with the scheme in front of it. */
const SECRET =
  /(?<![a-z])(password|passwd|secret|token|api[_ -]?key|authorization)["']?[ \t]*[:=][ \t]*("[^"\n]*"|(?:(?:bearer|basic|digest|token)[ \t]+)?[^\s,;]+)/gi;

/** What was said, as it was shown: a whole path would tell the person's name on their computer. */
export function redactFeedbackSecrets(text: string): string {
  return maskText(
    ownFilesInWords(text).replace(SECRET, (whole, name, value) =>
      isCode(value) ? whole : `${name}=${MASK}`,
    ),
  );
}

/**
 * The message as support reads it, without secrets also where the person typed one. Fails with what the person still
 * has to enter.
 */
export function feedbackMessage({ kind, quality, ...entries }: FeedbackEntries): string {
  const description = maskMessage(entries.description.trim());
  const comment = maskMessage(entries.comment.trim());
  if (kind === 'task') return `${description}\n\nTask outcome: ${QUALITIES[quality]}`.trim();
  if (kind === 'message') {
    if (!description) throw new Error('Write your message first.');
    return description;
  }
  if (kind === 'report') {
    if (!comment) throw new Error('Describe why this AI content is inappropriate.');
    if (!description) throw new Error('Include the AI response or an excerpt to review.');
    return `[AI content report]\nReason: ${comment}\n\nReported AI response:\n${description}`;
  }
  if (!description) throw new Error('Include the answer or an excerpt to review.');
  if (!quality) throw new Error('Choose whether this answer was helpful or needs improvement.');
  const blocks = [
    '[Answer feedback]',
    `Rating: ${QUALITIES[quality]}`,
    comment && `Comment: ${comment}`,
    `Selected AI answer:\n${description}`,
  ];
  return blocks.filter(Boolean).join('\n\n');
}

export function taskFeedbackContext({ command, browserUrl, execution, messages = [] }: FeedbackTask): string {
  const { provider, integration, loginService, action } = membersOf(
    membersOf(execution).execution ?? execution,
  );
  const tool = clean(provider || integration || loginService);
  const conversation = messages
    .slice(-6)
    .filter(({ text }) => text?.trim())
    .map(({ role, text }) => `${role === 'assistant' ? BRAND_NAME : 'You'}: ${clean(text)}`);
  const line = (label: string, text: string) => text && `${label}${text}`;
  return [
    'Task feedback (add an optional comment below):',
    line('Request: ', clean(command)),
    line('Website: ', website(browserUrl)),
    line('Tool or integration: ', tool) || line('Task path: ', clean(action)),
    line('Recent conversation:\n', conversation.join('\n')),
  ]
    .filter(Boolean)
    .join('\n')
    .slice(0, 3700);
}

export const selectedTaskFeedbackContext: FeedbackDialogFeature['selectedTaskFeedbackContext'] = async ({
  taskId,
  currentTaskId,
  currentContext,
}) => {
  if (!taskId) throw new Error('Select a task before giving task feedback.');
  if (taskId === currentTaskId) return currentContext();
  const answer = await window.OrvanApi.json(`/api/task-history/${encodeURIComponent(taskId)}`).catch(
    () => null,
  );
  if (answer?.task.id !== taskId) throw new Error('This task is no longer available for feedback.');
  const { command, title, result, messages } = answer.task;
  return taskFeedbackContext({ command: command || title, execution: result, messages });
};

function clean(text: unknown): string {
  return redactFeedbackSecrets(textOf(text)).trim().slice(0, 900);
}

/** A website's address without what may be private in it. */
function website(address = ''): string {
  const url = URL.parse(address);
  return url && /^https?:$/.test(url.protocol) ? `${url.origin}${url.pathname}`.slice(0, 1200) : '';
}
