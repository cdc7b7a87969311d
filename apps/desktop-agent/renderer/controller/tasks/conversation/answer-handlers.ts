import { typedText } from '#shared/tasks/asked-text.ts';
import { withFilesNamed, withTakenBack } from '#shared/tasks/unsent-text.ts';
import type { FeedbackOptions } from '../../../contracts/settings/feedback-dialog.ts';
import type {
  ConversationHandlers,
  ConversationMessage,
  MessageAction,
} from '../../../contracts/tasks/conversation/conversation.ts';
import { copyText } from '../../../page/utilities/copy-text.ts';
import { urlFromOpenCommand } from '../../../page/workspace/page-addresses.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { pressOnce } from '../../press-once.ts';
import { askNext, isQueued } from '../follow-ups.ts';
import { hasPendingTurn } from '../pending-turn.ts';
import { createApproval } from './approve-action.ts';
import { leaveUsedButton } from './leave-used-button.ts';

const HTTPS = /^https:\/\//i;

/** Says what the links and buttons of an answer do. */
export function configureAnswers(page: PageParts, outputCommandFromDetails: () => string): void {
  const host = window.orvanBrowser;

  /** Opens a link of an answer in a tab of the user's own, and leaves the task its page. */
  function openPage(url: string): void {
    if (HTTPS.test(url)) void page.browser.openShortcutUrl(url);
  }

  function openNewTab(url: string, title: string, originatingTaskId: string | null = null): void {
    if (HTTPS.test(url))
      page.browser
        .openNewBrowserTab({ url, title, originatingTaskId, taskContext: false })
        .catch(reportError);
  }

  const isRetryOf = (command: string) => (action: MessageAction) =>
    action.primary === true && action.command === command;

  /** Takes the button away by which a failure was tried again: what comes of it offers that anew. */
  function dropRetry(messageId: string | undefined, command: string): void {
    const isRetry = isRetryOf(command);
    const messages = page.conversation.conversationMessages();
    if (!messages.some(({ id, actions }) => id === messageId && actions?.some(isRetry))) return;
    page.conversation.setConversationMessages(
      messages.map((message) =>
        message.id === messageId
          ? { ...message, actions: message.actions?.filter((action) => !isRetry(action)) }
          : message,
      ),
    );
    ignoreSecondClick();
  }

  /** The question that an answer's button asks once more, when files came with it. */
  function questionWithFiles(messageId: string | undefined, command: string) {
    const messages = page.conversation.conversationMessages();
    const isQuestion = ({ role }: ConversationMessage) => role === 'user';
    const answer = messages.findIndex(({ id }) => id === messageId);
    const asked = messages.slice(0, Math.max(answer, 0)).findLast(isQuestion)?.text ?? '';
    const { text, names } = typedText(asked);
    if (names.length === 0 || text !== page.conversation.redactSensitiveMessage(command)) return null;
    // The runtime keeps those files of a conversation that came last.
    const withFiles = messages.findLast((one) => isQuestion(one) && typedText(one.text).names.length > 0);
    const waiting = page.followUps.waiting(page.stores.task.snapshot().currentTaskId ?? '');
    const isReplaced =
      withFiles?.text !== asked || waiting.some(({ options }) => options.attachments?.length);
    return { asked, names, isReplaced };
  }

  function attachAgain(command: string, names: readonly string[]): void {
    const text = withFilesNamed(command, names);
    page.unsentText.draftOfTask()?.((draft) => withTakenBack([text], draft));
    document.getElementById('command')?.focus();
  }

  /** Asks what is suggested under an answer as the next thing. */
  function launchCommand(button: HTMLElement, action: MessageAction): void {
    const { command, browserMode } = action;
    const url = urlFromOpenCommand(command);
    if (url) return void page.browser.openCommandUrl(url, browserMode).catch(reportError);
    // A second click, which asks nothing again, has given the button the keyboard once more.
    leaveUsedButton(document.getElementById('command'));
    if (!command || isQueued(page, command)) return;
    const taskId = page.stores.task.snapshot().currentTaskId;
    const ask = async (isTaken: boolean) => {
      // Another window has begun to ask just now, mostly the same. Where it was something else, the button stays.
      const isBegun = isTaken && isRetryOf(command)(action) && !hasPendingTurn(page, taskId);
      if (isBegun || page.stores.task.snapshot().currentTaskId !== taskId) return;
      const question = questionWithFiles(button.dataset.ownerMessageId, command);
      dropRetry(button.dataset.ownerMessageId, command);
      if (question?.isReplaced) return attachAgain(command, question.names);
      return askNext(page, command, question ? { displayMessage: question.asked } : {}, isTaken);
    };
    pressOnce(button, () => (taskId ? page.followUps.askAlone(taskId, ask) : ask(false)));
  }

  feature('answerContent').configure({
    openSource: openPage,
    openCalendarUrl: openPage,
    openIssue: (url) => openNewTab(url, 'Jira issue'),
    copyPost: copyText,
    saveSocialImage: async (dataUrl, filename) => host?.saveSocialImage?.(dataUrl, filename),
    revealDownload: (path) => void host?.revealDownload?.(path),
  });
  const approve = createApproval(page, outputCommandFromDetails);
  feature('conversation').configure({
    openSource: openPage,
    openJobApply: (url) => openNewTab(url, 'Job application', page.stores.task.snapshot().currentTaskId),
    launchCommand,
    approvePermission(button) {
      ignoreSecondClick();
      return approve(button);
    },
    ...sharedAnswerHandlers(() => page.stores.privacy.isCurrent()),
  });
}

/** What an answer's buttons do in whichever conversation it stands. */
export function sharedAnswerHandlers(isPrivate: () => boolean): ConversationHandlers {
  const host = window.orvanBrowser;
  const giveFeedback = (options: FeedbackOptions) =>
    void feature('feedbackDialog').open({ ...options, isPrivate: isPrivate() });
  return {
    loadGeneratedImage: (assetId) =>
      window.OrvanApi.json(`/api/generated-images/${encodeURIComponent(assetId)}`),
    answerFeedback: ({ text }) => giveFeedback({ answerFeedback: true, response: text }),
    reportContent: ({ text }) => giveFeedback({ contentReport: true, response: text }),
    saveGeneratedImage: async (bytes, filename) => host?.saveGeneratedImage?.(bytes, filename),
    revealDownload: (path) => void host?.revealDownload?.(path),
  };
}

/** Ignores the second half of a double click. It meets whatever stands there now that the button is gone. */
function ignoreSecondClick(): void {
  const ignore = (event: MouseEvent) => {
    if (event.detail < 2) return;
    event.preventDefault();
    event.stopPropagation();
  };
  for (const type of ['mousedown', 'click'] as const)
    document.addEventListener(type, ignore, { capture: true, once: true });
}
