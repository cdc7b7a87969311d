import { render, type VNode } from 'preact';

import { isAskedAs } from '#shared/tasks/asked-text.ts';
import type {
  ConversationFeature,
  ConversationHandlers,
  ConversationMessage,
  MessageAction,
} from '../../../contracts/tasks/conversation/conversation.ts';
import { createMessageBuilder } from '../../../page/results/message-builder.ts';
import { connectionCardOf, takesUpConnection } from '../../../page/results/recovery-actions.ts';
import { waitsForSignIn } from '../../../page/results/sign-in-message.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { copyRichResponseSelection } from '../../dialog/rich-copy.ts';
import { IsAnswering } from '../answers/invitations/is-answering.ts';
import { exportTaskResponsePdf } from '../answers/pdf/export-response.ts';
import { latestExportable, pdfTitle } from '../answers/pdf/pdf-rules.ts';
import { ConversationMessageView } from './message/conversation-message.tsx';
import { readOut } from './message/read-out.ts';
import { savedConversation } from './messages/saved-conversation.ts';
import { revealMessage } from './reveal-message.ts';

type Handlers = { -readonly [Name in keyof ConversationHandlers]: ConversationHandlers[Name] };

interface Drawn {
  readonly actions: readonly MessageAction[];
  readonly view: VNode;
}

const isAnswer = ({ role, transient, isAside }: ConversationMessage): boolean =>
  role === 'assistant' && !transient && !isAside;

/** Owns the messages on screen and draws them into their place in the page. */
export function createConversation(
  host: HTMLElement | null,
  spokenLine: Element | null = null,
): ConversationFeature {
  const handlers: Handlers = {};
  const listeners = new Set<() => void>();
  let drawn = new WeakMap<ConversationMessage, Drawn>();
  let messages: readonly ConversationMessage[] = [];
  /** Answers stand in the elements in which they were written: a selection there, a scrolled table stay. */
  const places = new Map<string, string>();
  let freePlace: string | undefined;
  let isActionVisible: ((action: MessageAction) => boolean) | null = null;
  let pendingFrame = 0;
  let isDisposed = false;

  function notify(): void {
    for (const listener of listeners) listener();
  }

  /** Draws the conversation at once, so that the caller can measure what it added. */
  function draw(): void {
    cancelFrame();
    notify();
    drawList();
  }

  /** Draws the conversation with the next frame: streamed text comes faster than the screen shows it. */
  function drawWithNextFrame(): void {
    notify();
    pendingFrame ||= requestAnimationFrame(() => {
      pendingFrame = 0;
      drawList();
    });
  }

  /** Gives the place of a draft to its answer: the one goes just before the other comes. */
  function handOnPlace(before: readonly ConversationMessage[]): void {
    const isIn = (list: readonly ConversationMessage[], { id }: ConversationMessage) =>
      list.some((message) => message.id === id);
    const draft = before.find(({ isLiveStreaming }) => isLiveStreaming);
    if (draft && !isIn(messages, draft)) freePlace = draft.id;
    const latest = messages.at(-1);
    if (!freePlace || latest?.role !== 'assistant' || latest.transient || isIn(before, latest)) return;
    places.set(latest.id, freePlace);
    freePlace = undefined;
  }

  function cancelFrame(): void {
    cancelAnimationFrame(pendingFrame);
    pendingFrame = 0;
  }

  function drawList(): void {
    freePlace = undefined;
    if (!host || isDisposed) return;
    const latest = messages.findLastIndex(isAnswer);
    // Else it is a step that works, as it was just approved, or what goes on after a sign-in.
    const isAnswering = messages.at(-1)?.transient === true && messages.at(-2)?.role === 'user';
    flushSync(() =>
      render(
        <IsAnswering.Provider value={isAnswering}>
          {messages.map((message, index) => viewOf(message, index, index < latest))}
        </IsAnswering.Provider>,
        host,
      ),
    );
  }

  /** The very view of the last time for a message that is the same: the renderer passes it over. */
  function viewOf(message: ConversationMessage, index: number, isAnswered: boolean): VNode {
    const later = messages.slice(index + 1);
    // What was answered with a button is not answered with it once more.
    const isUsed = ({ action, command }: MessageAction) =>
      action === 'connect_service'
        ? later.some(({ text, actions }) => takesUpConnection(text, connectionCardOf(actions)))
        : !action && later.some(({ role, text }) => role === 'user' && isAskedAs(text, command));
    // It would go on from where the task stood then, such as with mails that were sent since.
    // An automation that is tried again and fails brings a button of its own.
    const isOver = ({ action, risk, suggestion }: MessageAction) =>
      isAnswered && (action === 'retry_run' || (risk === 'draft' && !suggestion));
    const shown = (message.actions ?? []).filter(
      (action) => isShown(action) && !isUsed(action) && !isOver(action),
    );
    const asksForAccess = message.actions?.some(({ continuation }) => continuation === 'login_complete');
    // What works right below it, without a word of the user's between, goes on after the sign-in.
    const hasGoneOn = later[0]?.transient || (isAnswered && !waitsForSignIn(message, later));
    const actions = hasGoneOn && asksForAccess ? [] : shown;
    const known = drawn.get(message);
    if (known && isSameList(known.actions, actions)) return known.view;
    const key = places.get(message.id) ?? message.id;
    const view = (
      <ConversationMessageView key={key} message={message} actions={actions} handlers={handlers} />
    );
    drawn.set(message, { actions, view });
    return view;
  }

  function isShown(action: MessageAction): boolean {
    const does = action.command || action.action || action.continuation || action.authorizationUrl;
    return Boolean(does) && (isActionVisible?.(action) ?? true);
  }

  function answers(): Iterable<Element> {
    return host?.querySelectorAll('article.message.assistant') ?? [];
  }

  /** Opens a job application. The page does that itself, so that it knows which task it came from. */
  function openJob(event: MouseEvent): void {
    // The conversation may stand in another window, whose classes are not those of this one.
    const link = (event.target as Element).closest<HTMLAnchorElement>('.message a[data-job-apply]');
    if (!link) return;
    event.preventDefault();
    handlers.openJobApply?.(link.href);
  }

  host?.addEventListener('copy', copyRichResponseSelection);
  host?.addEventListener('click', openJob);

  return {
    revealMessage,
    configure(more) {
      if (!isDisposed) Object.assign(handlers, more);
    },
    render({ messages: list = [] } = {}) {
      if (isDisposed) return;
      messages = list;
      draw();
    },
    setActionVisibility(isVisible) {
      if (isDisposed) return;
      isActionVisible = isVisible;
      draw();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    getMessages: () => messages,
    setMessages(list) {
      if (isDisposed) return;
      const before = messages;
      messages = Array.isArray(list) ? list : [];
      handOnPlace(before);
      if (freePlace || messages.some(({ isLiveStreaming }) => isLiveStreaming)) drawWithNextFrame();
      else draw();
    },
    setWorkingActivity(title) {
      const index = isDisposed ? -1 : messages.findLastIndex(isPlaceholder);
      const placeholder = messages[index];
      if (!placeholder) return false;
      if (placeholder.state === 'responding') {
        messages = messages.with(index, { ...placeholder, activityTitle: title || undefined });
        draw();
      }
      return true;
    },
    readOut: (message) => readOut(spokenLine, message.text),
    createMessageBuilder,
    contextSnapshot: (redact) => savedConversation(messages, redact),
    lastMessageElement: () => host?.lastElementChild,
    messageElement: (id) => [...(host?.children ?? [])].find((element) => idOf(element) === id),
    hasExportableMessage: () => Boolean(latestExportable(answers())),
    async exportLatestPdf({ title } = {}) {
      const answer = latestExportable(answers());
      if (!answer) return { ok: false, reason: 'no_response' };
      return exportTaskResponsePdf(answer, { title: pdfTitle(title) });
    },
    dispose() {
      host?.removeEventListener('copy', copyRichResponseSelection);
      host?.removeEventListener('click', openJob);
      if (isDisposed) return;
      isDisposed = true;
      cancelFrame();
      messages = [];
      places.clear();
      listeners.clear();
      drawn = new WeakMap();
      for (const name of Object.keys(handlers)) Reflect.deleteProperty(handlers, name);
      if (host) render(null, host);
    },
  };
}

function idOf(element: Element): string | null {
  return element.getAttribute('data-message-id');
}

function isPlaceholder({ role, transient, state, isLiveStreaming }: ConversationMessage): boolean {
  return role === 'assistant' && Boolean(transient) && (state === 'responding' || Boolean(isLiveStreaming));
}

function isSameList(one: readonly unknown[], other: readonly unknown[]): boolean {
  return one.length === other.length && one.every((item, index) => item === other[index]);
}
