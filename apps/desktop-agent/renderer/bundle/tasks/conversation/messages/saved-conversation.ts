import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { mapTexts } from '#shared/secrets/hide-secrets.ts';
import { browserActionTrace } from '#shared/tasks/browser-action-trace.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { ConversationMessage } from '../../../../contracts/tasks/conversation/conversation.ts';
import { generatedImageReference } from '../../../../page/results/generated-image-reference.ts';
import { connectionCardOf, opensAutomations, retriedBy } from '../../../../page/results/recovery-actions.ts';
import { signInOf, waitsForSignIn } from '../../../../page/results/sign-in-message.ts';
import { fileOfActions } from '../../answers/actions/written-file-actions.ts';
import { askedStep, askedStepOfCard } from '../../answers/approvals/pending-approval.ts';
import { historySafeResult } from '../../history/saving/history-safe-result.ts';

const MOST_SOURCES = 8;
const LONGEST_TITLE = 500;
const LONGEST_URL = 2000;

type Redact = (text: string) => string;

/** The conversation as it is saved and sent with the next turn. */
export function savedConversation(
  messages: readonly ConversationMessage[],
  redact: Redact = (text) => text,
): SavedMessage[] {
  return messages.flatMap((message, index) => {
    const { role, transient } = message;
    const text = redact(textOf(message.text)).trim();
    if (transient || !text || (role !== 'user' && role !== 'assistant')) return [];
    return role === 'user'
      ? { role, text }
      : { role, text, ...extrasOf(message, messages.slice(index + 1), redact) };
  });
}

function extrasOf(message: ConversationMessage, later: readonly ConversationMessage[], redact: Redact) {
  const trace = browserActionTrace(message.browserActionTrace);
  const sources = listOf(message.sources)
    .slice(0, MOST_SOURCES)
    .flatMap((source) => savedSource(source, redact));
  const image = generatedImageReference(message.generatedImage);
  const writtenFile = fileOfActions(message.actions);
  // Saved, a sign-in can only begin anew.
  const signIn = waitsForSignIn(message, later) && signInOf(message.actions);
  const retried = signIn || retriedBy(message.actions);
  const connectionCard = connectionCardOf(message.actions);
  const asked = message.decision ? null : askedStepOfCard(message.actions);
  return {
    ...(trace.length > 0 && { browserActionTrace: trace }),
    ...(message.planSteps && {
      planSteps: message.planSteps.map((step) => ({
        ...step,
        title: redact(step.title),
        detail: redact(step.detail),
      })),
    }),
    ...(sources.length > 0 && { sources }),
    ...(message.pdfExportable === true && { pdfExportable: true }),
    ...(message.decision && {
      decision: { ...message.decision, what: redact(message.decision.what) },
    }),
    ...(asked && askedStep(redact(asked.command), historySafeResult({ execution: asked.execution }))),
    ...(message.waitingRunId && { waitingRunId: message.waitingRunId }),
    ...(image && { generatedImage: image }),
    ...(writtenFile && { writtenFile }),
    ...(retried && { retried: redact(retried) }),
    ...(signIn && { signInTurn: message.turnId }),
    ...(opensAutomations(message.actions) && { opensAutomations: true }),
    ...(connectionCard && { connectionCard: mapTexts(connectionCard, redact) }),
    ...(isRecord(message.calendarEvent) && { calendarEvent: mapTexts(message.calendarEvent, redact) }),
  };
}

function savedSource(source: unknown, redact: Redact) {
  const { url, title, label } = membersOf(source);
  const address = URL.parse(textOf(url));
  if (address?.protocol !== 'https:' || address.username || address.password) return [];
  const name = redact(textOf(title) || textOf(label) || address.hostname)
    .trim()
    .slice(0, LONGEST_TITLE);
  return name ? [{ title: name, url: address.href.slice(0, LONGEST_URL) }] : [];
}
