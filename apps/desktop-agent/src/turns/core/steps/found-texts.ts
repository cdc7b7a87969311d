import { isOneOf, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { readStepOutput, type StepOutput } from '#shared/tasks/step-output.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';

/**
 * Actions that write plain text. What these write is shown to others as it stands, with every mark of an
 * answer's Markdown.
 */
const WRITES_PLAIN_TEXT: readonly ActionName[] = [
  'send_email',
  'send_email_batch',
  'send_calendar_invite',
  'create_jira_issue',
];

/** Emphasis, or a heading above its text. A comment in a list of settings stands right above its line. */
const MARKDOWN = /\*\*\S[^*\n]*\*\*|^#{1,6} .+\n\n/m;

/** What steps have found out, as the action can use it. A page or document that was read is no Markdown. */
export async function foundTextsFor(
  action: ActionName,
  { path, service, url_or_query: address }: TaskInputs,
  outputs: JsonRecord,
): Promise<JsonRecord> {
  const isTextFile = action === 'create_workspace_file' && /\.txt$/i.test(textOf(path));
  // A connected app is told by its name alone. Many of them show Markdown, and hardly any website does.
  const isOnPage = action === 'sandboxed_browser_steps' && Boolean(address || !service);
  if (!isTextFile && !isOnPage && !isOneOf(action, WRITES_PLAIN_TEXT)) return outputs;
  const { plainText } = await import('./plain-text.ts');
  const plain = Object.entries(outputs).map(([id, output]) => {
    const { message, text, content } = readStepOutput(output);
    const isAnswer =
      typeof message === 'string' &&
      ![text, content].includes(message) &&
      (!isTextFile || MARKDOWN.test(message));
    const inPlainText: StepOutput | false = isAnswer && { ...membersOf(output), message: plainText(message) };
    return [id, inPlainText || output];
  });
  return Object.fromEntries(plain);
}
