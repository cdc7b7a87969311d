import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import type { JsonRecord } from '#shared/checks.ts';
import type { EditorCommandMessage, EditorReply, EditorState } from '#shared/writing/editor.ts';
import type { Frame, Off, PageView } from '#shell/types/index.ts';
import type { EditorTarget, WritingEditorAdapter } from '../contract.ts';

/** How long an editor has for one answer. */
export const COMMAND_TIMEOUT_MS = 10_000;
/** How long a change of a text may take. Some editors take in the many places of a long draft that slowly. */
export const CHANGE_TIMEOUT_MS = 30_000;

const GONE = Object.freeze({ ok: false, reason: 'gone' });

/** The road to an editor's page. It answers false, or fails, when the page can't be reached. */
export interface EditorChannel<Command = EditorCommandMessage> {
  command(target: EditorTarget, command: Command): unknown;
  state?(target: EditorTarget, state: EditorState): unknown;
  /** Lets the page believe that it has the keyboard, until released. */
  pretendFocus?(target: EditorTarget): Promise<Off>;
}

/**
 * The commands before which the editor gets the keyboard. Some take no notice of what is selected for them
 * while it is in our card.
 */
const WRITING_COMMANDS: readonly unknown[] = ['apply', 'undo', 'insert'];

interface Waiting {
  readonly viewId: number;
  /** Only this frame may answer; any of the view's when there is none. */
  readonly frame: Frame | undefined;
  /** It changes the text, and how that ended has to be known. */
  readonly isChange: boolean;
  readonly settle: (answer: JsonRecord) => void;
}

/**
 * Asks the page that owns an editor, by message. An answer is taken once, only for a command that waits, and only
 * from the view and frame that were asked.
 */
export function createPageAdapter<Command extends object = EditorCommandMessage>(
  options: Pick<WritingEditorAdapter, 'kind' | 'paragraph' | 'limits'> & {
    readonly channel: EditorChannel<Command>;
    readonly nextId: () => string;
  },
) {
  const { kind, paragraph, limits, channel, nextId } = options;
  const waiting = new Map<string, Waiting>();

  function command(target: EditorTarget, payload: Omit<Command, 'id' | 'editorId'>): Promise<JsonRecord> {
    const { view, frame, editorId } = target;
    if (view.state.closed || frame?.detached) return Promise.resolve(GONE);
    const { promise, resolve } = Promise.withResolvers<JsonRecord>();
    const id = nextId();
    const type = 'type' in payload && payload.type;
    const limit = type === 'apply' || type === 'undo' ? CHANGE_TIMEOUT_MS : COMMAND_TIMEOUT_MS;
    const timer = setTimeout(() => settle({ ok: false, reason: 'timeout' }), limit);
    function settle(answer: JsonRecord): void {
      clearTimeout(timer);
      waiting.delete(id);
      resolve(answer);
    }
    waiting.set(id, { viewId: view.id, frame, isChange: type === 'apply', settle });
    // The page hears of it before the command.
    const focus = WRITING_COMMANDS.includes(type) ? channel.pretendFocus?.(target) : undefined;
    if (focus) void Promise.all([focus, promise]).then(([release]) => release());
    if (!reached(() => channel.command(target, { id, editorId, ...payload } as unknown as Command)))
      settle(GONE);
    return promise;
  }

  function reply(sender: { readonly view: PageView; readonly frame: Frame }, input: unknown) {
    if (!isPlainRecord(input) || Object.keys(input).sort().join() !== 'id,result') return { ok: false };
    const { id, result } = input as Record<keyof EditorReply, unknown>;
    const asked = typeof id === 'string' ? waiting.get(id) : undefined;
    if (!asked || !isPlainRecord(result)) return { ok: false };
    if (asked.viewId !== sender.view.id || (asked.frame && asked.frame !== sender.frame))
      return { ok: false };
    asked.settle(result);
    return { ok: true };
  }

  return Object.freeze({
    kind,
    paragraph,
    limits,
    acceptsPageEvents: true,
    command,
    reply,
    release(viewId: number) {
      for (const asked of [...waiting.values()])
        if (asked.viewId === viewId && !asked.isChange) asked.settle(GONE);
    },
    announce(target: EditorTarget, open: boolean) {
      if (!target.view.state.closed)
        reached(() => channel.state?.(target, { open, editorId: target.editorId }));
    },
  });
}

/** Sends to the frame that the field lives in. */
export function frameChannel(names: { readonly command: string; readonly state?: string }) {
  function send({ view, frame = view.mainFrame }: EditorTarget, name: string, value: unknown): boolean {
    if (frame.detached) return false;
    frame.send(name, value);
    return true;
  }
  return {
    command: (target: EditorTarget, command: object) => send(target, names.command, command),
    state: (target: EditorTarget, state: EditorState) =>
      void (names.state && send(target, names.state, state)),
    pretendFocus: ({ view }: EditorTarget) => view.pretendFocus(),
  };
}

function reached(send: () => unknown): boolean {
  try {
    return send() !== false;
  } catch {
    return false;
  }
}
