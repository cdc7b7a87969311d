import { isOneOf } from '#shared/checks.ts';
import {
  type EditorCommandMessage,
  type EditorReply,
  type EditorReport,
  type FieldRect,
  SCOPE_CHOICES,
} from '#shared/writing/editor.ts';
import type { ComposerWritingAnswer, ComposerWritingFeature } from '../../../contracts/writing/contract.ts';
import { feature } from '../../core/registry.ts';
import { createComposerWritingLauncher } from './launcher.ts';
import { createWritingTarget, type WritingTarget } from './writing-target.ts';

const COMPOSERS = ['start-command', 'command', 'browser-assistant-command'];
const LOOK_EVERY_MS = 200;

const PRIVATE_TEXT = "AI Write isn't used in private tasks.";
const UNAVAILABLE_TEXT = "AI Write isn't available here right now.";
const SETUP_TEXT = 'Turn on AI Write in Preferences, under Agents, in Grammar & AI Writing.';
const REFUSAL_TEXTS: Readonly<Record<string, string>> = {
  setup_required: SETUP_TEXT,
  agent_disabled: SETUP_TEXT,
  private: PRIVATE_TEXT,
  unavailable: PRIVATE_TEXT,
  private_session: PRIVATE_TEXT,
};

/** The composer that the panel is open for. */
interface Session {
  readonly element: HTMLTextAreaElement;
  readonly editorId: string;
  readonly text: WritingTarget;
  readonly listening: AbortController;
  rect: FieldRect;
  state: string;
}

export type ComposerWritingBridge = Pick<
  NonNullable<typeof window.orvanBrowser>,
  | 'openWritingComposer'
  | 'reportWritingComposer'
  | 'replyWritingComposer'
  | 'onWritingComposerCommand'
  | 'onWritingComposerState'
>;

/**
 * Opens AI Write's panel for the page's own composers, and answers the panel's commands for them. What may be done is
 * the host's decision. Nothing here sends a prompt.
 */
export function createComposerWriting(
  bridge: ComposerWritingBridge = window.orvanBrowser ?? {},
  showToast = (text: string) => feature('toast').show(text),
): ComposerWritingFeature {
  let session: Session | undefined;
  let isDisposed = false;
  let isPrivate = (_: Element) => true;
  let conversationOf = (_: Element) => '';
  /** The ids by which the panel knows what was typed there for the same text before. */
  const editorIds = new Map<string, string>();
  let onWritten = () => {};
  const lifetime = new AbortController();
  const { signal } = lifetime;

  const newId = () => `ask${Date.now().toString(36)}${crypto.randomUUID().slice(0, 8)}`;

  function editorIdOf(element: Element): string {
    const key = `${element.id} ${conversationOf(element)}`;
    const id = editorIds.get(key) ?? newId();
    editorIds.set(key, id);
    return id;
  }

  const countsAsPrivate = (element: Element) => isPrivate(element) !== false;

  function usable(element: Element | null): HTMLTextAreaElement | undefined {
    const isComposer = element?.localName === 'textarea' && COMPOSERS.includes(element.id);
    const field = element as HTMLTextAreaElement;
    const isUsable =
      isComposer &&
      field.isConnected &&
      !field.disabled &&
      !field.readOnly &&
      field.getClientRects().length > 0;
    return isUsable ? field : undefined;
  }

  function eligible(element: Element | null): HTMLTextAreaElement | undefined {
    const field = usable(element);
    return field && !countsAsPrivate(field) ? field : undefined;
  }

  async function open(composer: Element | null, { keyboard = false } = {}): Promise<ComposerWritingAnswer> {
    const element = usable(composer);
    if (isDisposed || !element) return { ok: false };
    if (countsAsPrivate(element)) {
      showToast(PRIVATE_TEXT);
      return { ok: false, reason: 'private' };
    }
    if (session && session.element !== element) endAndReport();
    const editorId = editorIdOf(element);
    const rect = rectOf(element);
    const request = { editorId, toggle: keyboard, private: false, rect };
    const opened = await bridge.openWritingComposer?.(request).catch(() => undefined);
    if (isDisposed) return { ok: false };
    if (opened?.ok !== true) {
      const reason = opened?.reason;
      // The host saw nobody press anything, so nobody waits for an explanation.
      if (reason !== 'no_user_action') showToast(REFUSAL_TEXTS[reason ?? ''] ?? UNAVAILABLE_TEXT);
      return { ok: false, reason };
    }
    end();
    if (opened.open) begin(element, editorId, rect);
    return { ok: true, open: opened.open };
  }

  function begin(element: HTMLTextAreaElement, editorId: string, rect: FieldRect): void {
    const listening = new AbortController();
    const page = element.ownerDocument.defaultView ?? window;
    const options = { signal: listening.signal, capture: true };
    session = {
      element,
      editorId,
      text: createWritingTarget(element, newId),
      listening,
      rect,
      state: stateOf(element),
    };
    for (const type of ['resize', 'scroll']) page.addEventListener(type, look, options);
    element.form?.addEventListener('submit', endAndReport, options);
    // Code can change a composer's text and place without any event.
    const timer = setInterval(look, LOOK_EVERY_MS);
    listening.signal.addEventListener('abort', () => clearInterval(timer));
    launcher.update();
  }

  function end(): void {
    session?.listening.abort();
    session = undefined;
    launcher.update();
  }

  function endAndReport(): void {
    if (session) report('closed');
    end();
  }

  function report(kind: EditorReport['kind']): void {
    if (!session) return;
    const { editorId, rect } = session;
    bridge.reportWritingComposer?.({ editorId, kind, rect }).catch(() => {});
  }

  function look(): void {
    if (!session) return;
    const { element, editorId } = session;
    if (!eligible(element) || editorIdOf(element) !== editorId) {
      endAndReport();
      return;
    }
    const [rect, state] = [rectOf(element), stateOf(element)];
    const hasMoved = Object.entries(rect).some(([side, at]) => session?.rect[side as keyof FieldRect] !== at);
    const hasChanged = state !== session.state;
    Object.assign(session, { rect, state });
    if (hasMoved) report('geometry');
    if (hasChanged) report('changed');
  }

  function answer(command: EditorCommandMessage): EditorReply['result'] {
    if (!session || session.editorId !== command.editorId || !usable(session.element))
      return { ok: false, reason: 'gone' };
    if (countsAsPrivate(session.element)) return { ok: false, reason: 'private' };
    const { text } = session;
    const choice = 'choice' in command && isOneOf(command.choice, SCOPE_CHOICES) ? command.choice : 'auto';
    switch (command.type) {
      case 'summary':
        return text.summary(choice);
      case 'capture':
        return text.capture(choice, command.kind);
      case 'apply':
        return text.apply(command.captureId, command.text);
      case 'undo':
        return text.undo();
      case 'focus':
        return text.focus();
      default:
        return { ok: false, reason: 'invalid' };
    }
  }

  function safeAnswer(command: EditorCommandMessage): EditorReply['result'] {
    try {
      const result = answer(command);
      if (command.type === 'apply' || command.type === 'undo') onWritten();
      return result;
    } catch {
      return { ok: false, reason: 'failed' };
    }
  }

  const launcher = createComposerWritingLauncher({
    eligible,
    isOpen: () => session !== undefined,
    open: (element) => void open(element),
  });
  const ends = [
    bridge.onWritingComposerCommand?.((command) => {
      if (typeof command?.id !== 'string') return;
      bridge.replyWritingComposer?.({ id: command.id, result: safeAnswer(command) }).catch(() => {});
    }),
    bridge.onWritingComposerState?.((state) => {
      if (!session || state?.editorId !== session.editorId || state.open) return;
      const field = usable(session.element);
      end();
      field?.focus({ preventScroll: true });
    }),
  ];
  addEventListener(
    'keydown',
    (event) => {
      const isInComposer = session !== undefined && document.activeElement === session.element;
      if (event.isTrusted && event.key === 'Escape' && isInComposer && !event.isComposing) {
        event.preventDefault();
        event.stopImmediatePropagation();
        endAndReport();
        return;
      }
      const isShortcut = event.altKey && event.shiftKey && !event.ctrlKey && !event.metaKey;
      const composer = usable(document.activeElement);
      if (!event.isTrusted || !isShortcut || event.code !== 'KeyA' || !composer) return;
      // Not prevented: from then on the host keeps what is typed for the panel.
      void open(composer, { keyboard: true });
    },
    { signal, capture: true },
  );

  return {
    open,
    configure(options) {
      isPrivate = options.isPrivate;
      conversationOf = options.conversationOf ?? conversationOf;
      onWritten = options.onWritten ?? onWritten;
      launcher.update();
    },
    isOpen: () => session !== undefined,
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      endAndReport();
      lifetime.abort();
      launcher.dispose();
      for (const stop of ends) stop?.();
    },
  };
}

/** Where the composer lies. The panel keeps clear of all of it, with its buttons. */
function rectOf(element: HTMLTextAreaElement): FieldRect {
  const { left, top, width, height } = (element.form ?? element).getBoundingClientRect();
  return { left, top, width, height };
}

function stateOf({ value, selectionStart, selectionEnd }: HTMLTextAreaElement): string {
  return [value.length, selectionStart, selectionEnd, value].join(':');
}
