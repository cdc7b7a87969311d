import { ArrowDown, Clock } from 'lucide-preact';
import { render } from 'preact';
import { useEffect, useMemo } from 'preact/hooks';
import { membersOf } from '#shared/checks.ts';
import { askedText } from '#shared/tasks/asked-text.ts';
import type { AskPanelFeature, AskPanelHandlers, AskPanelView } from '../../../contracts/ask/panel.ts';
import type { AskTask, QueuedMessage } from '../../../contracts/ask/session.ts';
import type { ApprovalEntry } from '../../../contracts/tasks/answers/chat-action-approval.ts';
import { redactSensitiveTaskText } from '../../../page/utilities/redact-task-text.ts';
import { BrandMark } from '../../core/controls/brand-mark.tsx';
import { flushSync } from '../../core/flush-sync.ts';
import { CopyResponseButton } from '../../dialog/copy-response-button.tsx';
import { copyRichResponseSelection } from '../../dialog/rich-copy.ts';
import { readAskLayout, showAskLayout } from '../../settings/contract.ts';
import {
  ActionReview,
  AnswerUtilities,
  DecidedProposal,
  DestinationPicker,
  GeneratedImage,
  MarkdownBody,
  MessageActions,
  proposals,
  ResponseIndicator,
  readOut,
  reviewToken,
  ServiceAccessGuide,
  TaskPdfButton,
  TaskProgressCard,
  UiActionPlan,
  UserMessageText,
  useProposal,
  useToldText,
} from '../../tasks/contract.ts';
import {
  type AskMessageViewModel,
  nextMessageId,
  providerInputChoices,
  settledMessages,
} from './transcript.ts';

/** How many pixels from the end somebody may be to count as reading along. */
const READS_ALONG = 8;
/** The space that stays free above the beginning of an answer. */
const MARGIN = 12;

/** The badge of an answer, by the route on which it came. */
const EXECUTION_ROUTE_LABELS = new Map<string | undefined, readonly [label: string, kind: string]>([
  ['mcp', ['MCP', 'mcp']],
  ['api', ['API', 'api']],
  ['codex_sdk', ['Codex SDK', 'api']],
  ['browser', ['UI', 'browser']],
  ['gmail_api', ['Gmail API', 'api']],
  ['google_calendar_api', ['Calendar API', 'api']],
  ['google_sheets_api', ['Sheets API', 'api']],
  ['google_calendar_mcp', ['MCP', 'mcp']],
  ['openai_dynamic_api', ['API', 'api']],
]);

/** Draws a conversation into the panel. It keeps the elements, which may move into another window. */
export function createAskMessages(page: Document): AskPanelFeature {
  const [area, list, queue, field] = ['messages', 'message-list', 'queue', 'command'].map((name) =>
    page.getElementById(`browser-assistant-${name}`),
  );
  const spokenLine = page.getElementById('browser-assistant-read-out');
  const handlers: AskPanelHandlers = {};
  const listening = new AbortController();
  const { signal } = listening;

  /**
   * Follows a link to sign in. The page's own click handling would take these for a task's, and doesn't hear a floating
   * panel.
   */
  function followSignIn(event: MouseEvent): void {
    const button = (event.target as Element).closest<HTMLElement>(
      '[data-authorization-url], [data-continuation]',
    );
    if (!button || button.dataset.action) return;
    event.stopPropagation();
    handlers.followSignIn?.(button);
  }

  // Cards and pictures also grow between two drawings, and the window gets lower: only the person's own scrolling tells.
  let readsAlong = true;
  let place = 0;
  /** Where the person was when the panel left its document, until it can be seen in another. */
  let placeLeft: number | undefined;
  function notePlace(): void {
    // Out of sight every place looks like the end.
    if (area?.clientHeight && placeLeft === undefined) {
      place = area.scrollTop;
      readsAlong = area.scrollHeight - place - area.clientHeight <= READS_ALONG;
    }
    if (!unseen.every(isFurtherDown)) drawQueue();
  }
  function returnToPlace(): void {
    if (!area?.clientHeight || placeLeft === undefined) return;
    area.scrollTop = placeLeft;
    placeLeft = undefined;
  }
  /** Scrolls down to the end, but no further than the beginning of an answer that is still being written. */
  function followEnd(): void {
    returnToPlace();
    // What is being selected or pressed must not move away from the pointer.
    if (!area || !readsAlong || area.matches(':active')) return;
    const written = list?.querySelector('.is-live-streaming');
    const [top = 0, start = 0] = [area, written].map((part) => part?.getBoundingClientRect().top);
    const room = start - top - MARGIN;
    // Whoever went on down from there reads along.
    area.scrollTop = written && room > -1 ? area.scrollTop + room : area.scrollHeight;
    notePlace();
  }
  const growth = new ResizeObserver(followEnd);
  area?.addEventListener('scroll', notePlace, { signal });
  for (const part of [area, list, queue]) if (part) growth.observe(part);

  let drawn: AskPanelView | undefined;
  /**
   * The questions that had waited and were asked below the place where the person reads, who would take them
   * for forgotten.
   */
  let unseen: readonly HTMLElement[] = [];
  const questions = () => [...(list?.querySelectorAll<HTMLElement>(':scope > .is-user') ?? [])];

  function isFurtherDown(question: Element): boolean {
    const end = area?.getBoundingClientRect().bottom ?? 0;
    return question.isConnected && question.getBoundingClientRect().top >= end;
  }
  function drawQueue(): void {
    unseen = unseen.filter(isFurtherDown);
    if (queue && drawn)
      render(<Queue view={drawn} handlers={handlers} unseen={unseen} onShow={onShow} />, queue);
  }
  function onShow(question: Element): void {
    if (!area) return;
    area.scrollTop += question.getBoundingClientRect().top - area.getBoundingClientRect().top - MARGIN;
    notePlace();
    field?.focus({ preventScroll: true });
  }

  let awaited: string | undefined;
  /**
   * Reads out the answer that the person has waited for here, not one that was there when the conversation
   * came up.
   */
  function readOutAnswer(view: AskPanelView): void {
    const { threadId, task } = view.thread;
    const isWorking = task?.status === 'working';
    const latest = !isWorking && awaited === threadId ? settledMessages(view).at(-1) : undefined;
    if (latest?.role === 'assistant') readOut(spokenLine, latest.text);
    awaited = isWorking ? threadId : undefined;
  }

  list?.addEventListener('copy', copyRichResponseSelection, { signal });
  list?.addEventListener('click', followSignIn, { signal });

  return Object.freeze<AskPanelFeature>({
    providerInputChoices,
    showDocked: () => showAskLayout({ askPanelLayout: 'docked' }),
    showAsChosen: readAskLayout,
    configureActions: (more) => void Object.assign(handlers, more),
    render(view, { revealLatest = false } = {}) {
      if (!area || !list || !queue || signal.aborted) return;
      const { scrollTop } = area;
      const asked = questions().length;
      if (revealLatest) {
        readsAlong = true;
        placeLeft = undefined;
      }
      drawn = view;
      flushSync(() => {
        render(<MessageList view={view} handlers={handlers} />, list);
        drawQueue();
      });
      area.scrollTop = scrollTop;
      followEnd();
      const added = revealLatest ? [] : questions().slice(asked).filter(isFurtherDown);
      if (added.length > 0) {
        unseen = [...unseen, ...added];
        drawQueue();
      }
      readOutAnswer(view);
    },
    leaveDocument() {
      placeLeft ??= place;
    },
    dispose() {
      listening.abort();
      growth.disconnect();
      for (const root of [list, queue]) if (root) render(null, root);
    },
  });
}

interface Drawn {
  readonly view: AskPanelView;
  readonly handlers: AskPanelHandlers;
}

function MessageList({ view, handlers }: Drawn) {
  const { task, messages } = view.thread;
  const isWorking = task?.status === 'working';
  // While an answer is written, only that is drawn again.
  const settled = useMemo(
    () =>
      settledMessages(view).map((message) =>
        message.role === 'user' ? (
          <Question key={message.id} text={message.text} />
        ) : (
          answerOf({ message, view, handlers })
        ),
      ),
    [messages, isWorking || task, view.viewId, view.pageTitle, view.agentName],
  );
  return isWorking ? [...settled, workingAnswer(task, view)] : settled;
}

function Question({ text }: { readonly text: string }) {
  return (
    <article
      className="browser-assistant-message is-user message user"
      aria-label="You"
      data-message-text={text}
    >
      <div className="bubble">
        <UserMessageText text={text} />
      </div>
      <CopyResponseButton text={text} copyLabel="Copy message" copiedLabel="Message copied" />
    </article>
  );
}

interface DrawnQueue extends Drawn {
  readonly unseen: readonly HTMLElement[];
  readonly onShow: (question: Element) => void;
}

function Queue({ view, handlers, unseen, onShow }: DrawnQueue) {
  const { queue } = view.thread;
  const further = unseen.map((question, index) => (
    <article key={index} className="browser-assistant-message is-user is-queued" aria-label="Further down">
      <small>
        <ArrowDown size={12} aria-hidden="true" />
        Further down
        <button
          type="button"
          className="browser-assistant-take-back"
          aria-label="Show the answer"
          onClick={() => onShow(question)}
        >
          Show
        </button>
      </small>
      <p dir="auto">{redactSensitiveTaskText(question.dataset.messageText)}</p>
    </article>
  ));
  const waiting = queue.map((message, index) => (
    <article
      key={index}
      className="browser-assistant-message is-user is-queued"
      aria-label="Queued follow-up"
    >
      <small>
        <Clock size={12} aria-hidden="true" />
        Queued{queue.length > 1 && ` ${index + 1} of ${queue.length}`}
        <button
          type="button"
          className="browser-assistant-take-back"
          aria-label="Edit queued follow-up"
          onClick={() => handlers.takeBackFollowUp?.(message)}
        >
          Edit
        </button>
      </small>
      <p dir="auto">{redactSensitiveTaskText(queuedText(message))}</p>
    </article>
  ));
  return [further, waiting];
}

function queuedText({ command, options }: QueuedMessage): string {
  return askedText(options.displayMessage || command, options.attachments);
}

function Author({ name, route }: { readonly name: string; readonly route?: string }) {
  const [label, kind] = EXECUTION_ROUTE_LABELS.get(route) ?? [];
  const way = kind === 'mcp' ? 'Via' : 'Through';
  return (
    <div className="browser-assistant-author">
      <BrandMark size={16} />
      <strong>{name}</strong>
      {label && (
        <span
          className="pill"
          title={`Executed ${way.toLowerCase()} ${label}`}
          data-route={route}
          data-route-kind={kind}
        >
          {way} {label}
        </span>
      )}
    </div>
  );
}

/** The answer at work. The settled one takes over its elements, with whatever the person has selected in them. */
function workingAnswer(task: AskTask, view: AskPanelView) {
  const { streamingText, browserState, activePageContext } = task;
  const owner = { taskId: task.id, turnId: task.lastTurnId, viewId: view.viewId };
  const progress =
    browserState?.id === view.viewId ? membersOf(browserState.progress).browserProgress : undefined;
  const waiting = activePageContext ? (
    <TaskProgressCard owner={owner} initialProgress={progress} requestStartedAt={task.turnStartedAt} />
  ) : (
    <ResponseIndicator />
  );
  return (
    <article
      key={nextMessageId(view)}
      className={`browser-assistant-message is-assistant ${streamingText ? 'is-live-streaming' : 'is-pending'}`}
      aria-label={view.agentName}
    >
      <Author name={view.agentName} />
      <div>{streamingText ? <MarkdownBody text={streamingText} isGrowing /> : waiting}</div>
      {streamingText && <small role="status">Writing response…</small>}
      <UiActionPlan key="progress" owner={owner} showProgress={Boolean(streamingText)} />
    </article>
  );
}

const HELD = 'You can decide this once your last message is answered, for it may change this.';

/**
 * The button that approves a step. Of an earlier answer it is shown once it is known how its step stands.
 * While a turn works, nothing else begins.
 */
function Approval({ owner, isLatest }: { readonly owner: ApprovalEntry; readonly isLatest: boolean }) {
  const { id, status, result } = owner.task;
  const standing = useProposal(reviewToken(result?.execution));
  const isUnknown = !standing;
  // It may have been approved before this page took the place of one that died.
  useEffect(() => {
    if (isUnknown) void proposals.load(id).catch(() => undefined);
  }, [id, isUnknown]);
  if (isUnknown && !isLatest) return null;
  const isWorking = status === 'working';
  // Else it is this very step that works, as it was just approved.
  const isAnswering = isWorking && owner.messages.at(-1)?.role === 'user';
  return (
    <>
      <div inert={isWorking}>
        <ActionReview owner={owner} />
      </div>
      {isAnswering && standing?.state === 'waits' && <small role="status">{HELD}</small>}
    </>
  );
}

interface AnswerTextProps {
  readonly message: AskMessageViewModel;
  readonly approvalToken: string;
}

function AnswerText({ message, approvalToken }: AnswerTextProps) {
  return <MarkdownBody text={useToldText(message, approvalToken)} />;
}

function answerOf({ message, view, handlers }: Drawn & { readonly message: AskMessageViewModel }) {
  const { text, approvalOwner, inputChoices, generatedImage, actions = [] } = message;
  const { task } = view.thread;
  const waiting = approvalOwner?.task.result?.execution;
  const offered = actions.filter(({ action }) => !action || handlers.canRunAction?.(action) !== false);
  return (
    <article
      key={message.id}
      className="browser-assistant-message is-assistant"
      aria-label={view.agentName}
      data-agent-name={view.agentName}
      data-message-text={text}
      data-pdf-exportable={message.pdfExportable ? 'true' : undefined}
    >
      <Author name={view.agentName} route={message.route} />
      <div role={message.authorizationStatus ? 'status' : undefined}>
        <AnswerText message={message} approvalToken={reviewToken(waiting)} />
      </div>
      <UiActionPlan steps={message.browserActionTrace} />
      {generatedImage && <GeneratedImage {...generatedImage} handlers={handlers} />}
      <ServiceAccessGuide guide={message.accessGuide} />
      {inputChoices && task && (
        <DestinationPicker
          input={inputChoices}
          owner={{ taskId: task.id, turnId: task.lastTurnId }}
          onChoose={handlers.chooseProviderInput}
        />
      )}
      {message.decision && <DecidedProposal {...message.decision} />}
      {approvalOwner && (
        <Approval
          key={reviewToken(waiting)}
          owner={approvalOwner}
          isLatest={waiting === task?.result?.execution}
        />
      )}
      <MessageActions actions={offered} messageId={message.id} handlers={handlers} />
      {message.isPdfAsked && <TaskPdfButton title={message.pdfTitle} source={message.pdfSource} explicit />}
      <AnswerUtilities message={message} handlers={handlers} />
    </article>
  );
}
