import type { Dialog, Page } from 'playwright-core';
import type { BrowserToolName } from '#shared/browser/task.ts';
import { type FormFieldArgument, saysYes, type ToolArguments } from '#shared/browser/tool-arguments.ts';
import { codedError, errorMessage } from '#shared/coded-error.ts';
import { coverOf, isDisabled, refusalIn } from '../evidence/action-error.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { clickTarget, createOwnedContext, LONGEST_BLOCKED_MS, type ToolCall } from './owned-page.ts';
import { comeToRest, fieldType, meantOption, takesPointer } from './targets.in-page.ts';
import type { SessionKind, ToolGate } from './tool-gate.ts';

/** How long an action may take. It is one budget for a target to become ready and for the input on it. */
export const BROWSER_ACTION_TIMEOUT_MS = 15_000;

const LONGEST_ERROR = 1200;

export interface DialogState {
  readonly type: string;
  readonly message: string;
  readonly defaultValue: string;
}

interface CallOptions {
  readonly allowObscuredLinkNavigation?: boolean;
  /** When the caller last looked. A field in which anybody has been since isn't typed into. */
  readonly seenAt?: number;
}

/** The tools of one page, behind their gate. */
export interface ToolSession extends ToolGate {
  /** The page shows an alert, a confirmation or a prompt, and answers nothing else until it is handled. */
  readonly dialogOpen: boolean;
  readonly dialogState: DialogState | null;
  /** The page wanted the person to be asked whether to leave it when the last tool ran. */
  readonly hasAskedToLeave: boolean;
  /**
   * Runs one tool and gives its text. A click that never reached the page fails with the code
   * `BROWSER_CLICK_NOT_DISPATCHED` and a `browserAction`; after any other failure the input may have arrived.
   */
  call(
    name: string,
    args?: ToolArguments,
    signal?: AbortSignal | null,
    options?: CallOptions,
  ): Promise<string>;
  /** Leaves the page open. */
  close(): Promise<void>;
}

export interface PageAutomationSession extends ToolSession {
  /** Runs work with a session that only clicks at positions and presses letters and digits. */
  withCanvasInput<Result>(
    work: (session: ToolSession) => Promise<Result>,
    signal?: AbortSignal | null,
  ): Promise<Result>;
}

/** Opens the session through which a task sees one page and sends input to it. */
export async function createPageAutomationSession(page: Page): Promise<PageAutomationSession> {
  const withCanvasInput: PageAutomationSession['withCanvasInput'] = async (work, signal) => {
    signal?.throwIfAborted();
    const session = await openSession(page, 'canvas');
    try {
      signal?.throwIfAborted();
      return await work(session);
    } finally {
      await session.close();
    }
  };
  return Object.freeze(Object.assign(await openSession(page, 'task'), { withCanvasInput }));
}

async function openSession(page: Page, kind: SessionKind): Promise<ToolSession> {
  let active: ToolCall | null = null;
  let dialogState: DialogState | null = null;
  let hasAskedToLeave = false;
  const onDialog = (dialog: Dialog) => {
    hasAskedToLeave ||= dialog.type() === 'beforeunload';
    dialogState = { type: dialog.type(), message: dialog.message(), defaultValue: dialog.defaultValue() };
  };
  const onDialogClosed = () => {
    dialogState = null;
  };

  let wantsFile = false;
  const onFileChooser = () => {
    wantsFile = true;
  };

  // The library is large, and many users never have the agent touch a page.
  const { startToolServer } = await import('./tool-server.ts');
  const context = createOwnedContext(page, () => active);
  const server = await startToolServer(context, kind, BROWSER_ACTION_TIMEOUT_MS);
  page.on('dialog', onDialog).on('dialogclosed', onDialogClosed).on('filechooser', onFileChooser);

  const call: ToolSession['call'] = async (name, given = {}, signal, options = {}) => {
    server.gate.validate(name, given);
    signal?.throwIfAborted();
    const args = await asPageTakesIt(page, given);
    const ended = new AbortController();
    const record: ToolCall = {
      name,
      args,
      signal: signal ? AbortSignal.any([signal, ended.signal]) : ended.signal,
      deadline: Date.now() + BROWSER_ACTION_TIMEOUT_MS,
      allowObscuredLinkNavigation: options.allowObscuredLinkNavigation ?? false,
      seenAt: options.seenAt ?? Number.POSITIVE_INFINITY,
      stage: 'resolve',
      dispatched: false,
    };
    active = record;
    wantsFile = false;
    hasAskedToLeave = false;
    try {
      const { text, failed } = await server.run(name, libraryArguments(name, args), record.signal);
      // A dialog ends the call without an error, even one that came before the click.
      if (name === 'browser_click' && !record.dispatched)
        throw clickNotDispatched(record.stage, args, { cover: coverOf(text), disabled: isDisabled(text) });
      const refusal = failed && !record.dispatched && refusalIn(text);
      if (refusal) throw notDispatched(refusal, 'readiness');
      if (failed) throw new Error(text.slice(0, LONGEST_ERROR));
      if (UNSETTLED_TOOLS.includes(name)) await readBrowserContext(() => page.evaluate(comeToRest), REST);
      return wantsFile ? `${FILE_WANTED}\n${text}` : text;
    } catch (error) {
      signal?.throwIfAborted();
      throw error;
    } finally {
      // What still waits for its element must not reach the page later.
      ended.abort();
      if (active === record) active = null;
    }
  };

  return {
    ...server.gate,
    get dialogOpen() {
      return dialogState !== null;
    },
    get dialogState() {
      return dialogState;
    },
    get hasAskedToLeave() {
      return hasAskedToLeave;
    },
    call,
    close() {
      page.off('dialog', onDialog).off('dialogclosed', onDialogClosed).off('filechooser', onFileChooser);
      return server.close();
    },
  };
}

const FILE_WANTED =
  'The page has asked for a file. The person is choosing it now, in a window that you cannot see, so do not press again. If the page does not show its name by the next look, say blocked and ask them to tell you once they have chosen it.';

/**
 * Tools after which a page needs a moment. The library doesn't wait there, but lists of suggestions and menus
 * take a moment to open.
 */
const UNSETTLED_TOOLS: readonly string[] = [
  'browser_type',
  'browser_hover',
  'browser_press_key',
  'browser_fill_form',
] satisfies BrowserToolName[];
const REST = { timeoutMs: 1500, signal: null };

function libraryArguments(
  name: string,
  { select: _, times: __, text, ...args }: ToolArguments,
): ToolArguments {
  return name === 'browser_click' || text === undefined ? args : { ...args, text };
}

/**
 * The values as the page takes them. Planners leave out the type of a field, or name another, and say "yes"
 * to a box or half an option's label. A page that doesn't answer is the library's to report.
 */
async function asPageTakesIt(page: Page, args: ToolArguments): Promise<ToolArguments> {
  const { target = '', fields, values } = args;
  function ask<Answer>(reference: string, read: (element: Element, value: string) => Answer, value: string) {
    const answer = () => page.getByRef(reference).evaluate(read, value, { timeout: 1000 });
    return readBrowserContext(answer, { signal: null }).catch(() => null);
  }
  const meant = async (reference: string, value: string) =>
    (await ask(reference, meantOption, value)) ?? value;
  async function fill(field: FormFieldArgument): Promise<FormFieldArgument> {
    const type = (await ask(field.target, fieldType, '')) ?? field.type ?? 'textbox';
    const isTicked = type === 'checkbox' || type === 'radio';
    const value = isTicked ? String(saysYes(field.value)) : await meant(field.target, field.value);
    return { name: field.target, ...field, type, value };
  }
  return {
    ...args,
    ...(fields && { fields: await Promise.all(fields.map(fill)) }),
    ...(values && { values: await Promise.all(values.map((value) => meant(target, value))) }),
  };
}

/** The failure that a click would end with because something covers its target, or its words aren't there. Sends none. */
export async function findObstacle(
  page: Page,
  args: ToolArguments,
  signal: AbortSignal | null,
): Promise<Error | null> {
  const target = clickTarget(page, args.target ?? '', args);
  const patience = { timeout: LONGEST_BLOCKED_MS, ...(signal && { signal }) };
  try {
    const found = args.text && (await readBrowserContext(() => target.count(), { signal }));
    if (found === 0) return clickNotDispatched('resolve', args);
    // Hovering moves the pointer, to which pages respond, so it only confirms.
    const isOnTop = await readBrowserContext(() => target.evaluate(takesPointer, undefined, patience), {
      timeoutMs: LONGEST_BLOCKED_MS,
      fallback: true,
      signal,
    });
    if (!isOnTop) await target.hover({ ...patience, trial: true });
    return null;
  } catch (error) {
    signal?.throwIfAborted();
    const cover = coverOf(errorMessage(error));
    return cover ? clickNotDispatched('readiness', args, { cover }) : null;
  }
}

function clickNotDispatched(
  stage: ToolCall['stage'],
  { text }: ToolArguments,
  { cover, disabled }: { readonly cover?: string | null; readonly disabled?: boolean } = {},
): Error {
  const message = 'The browser target could not be clicked. No click was dispatched.';
  return notDispatched(message, stage, {
    ...(cover && { cover }),
    ...(disabled && { disabled }),
    ...(text && { onWords: true }),
  });
}

function notDispatched(message: string, stage: ToolCall['stage'], why = {}): Error {
  const browserAction = { dispatched: false, stage, ...why };
  return codedError('BROWSER_CLICK_NOT_DISPATCHED', message, { browserAction });
}
