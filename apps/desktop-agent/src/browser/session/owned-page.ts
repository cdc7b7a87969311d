import type { BrowserContext, ElementHandle, Locator, Page, Request } from 'playwright-core';
import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { coverOf, DRAWN_LIST, FIELD_IN_USE } from '../evidence/action-error.ts';
import { changeText, restoreLines } from '../targets/change-text.ts';
import { chooseInList } from '../targets/choose-in-list.ts';
import { wasEnteredSince } from '../targets/field-state.in-page.ts';
import { releaseHandles } from '../targets/handles.ts';
import { TAKE_TEXT } from '../targets/own-caret.ts';
import { fillBeside, returnKeys, takeKeys } from '../targets/own-place.in-page.ts';
import { promptAnswer } from './held-back.ts';
import { withoutSensitiveValues } from './sensitive-values.ts';
import { withoutIcons } from './snapshot-text.ts';
import {
  editorKind,
  labelToClick,
  linkDestinationWithVisibleModal,
  partAroundHidden,
  selectText,
} from './targets.in-page.ts';
import { setTicked } from './tick.ts';

/** One call of a tool, and how far its input got. */
export interface ToolCall {
  readonly name: string;
  readonly args: ToolArguments;
  /** Aborts when the caller cancels and when the call has ended. */
  readonly signal: AbortSignal;
  readonly deadline: number;
  readonly allowObscuredLinkNavigation: boolean;
  readonly seenAt: number;
  stage: 'resolve' | 'readiness' | 'navigation';
  /** Set just before any input is sent, or a link is followed. */
  dispatched: boolean;
}

type Listener = (...args: unknown[]) => void;
type ClickOptions = Parameters<Locator['click']>[0];

interface Emitter {
  on(event: string, listener: Listener): unknown;
  off(event: string, listener: Listener): unknown;
}

const COVERED_LINK_TIMEOUT_MS = 3000;
/** How long a control may be covered or disabled. What lasts longer waits for something else to happen. */
export const LONGEST_BLOCKED_MS = 4000;
/** How long most controls take to stand still and uncovered. */
const PROMPT_CONTROL_MS = 500;
/** Matches controls that can be used. A label may stand for one that is disabled. */
const ENABLED = ':not(label, :disabled, :disabled *, [aria-disabled="true"], [aria-disabled="true"] *)';

export const SELECT_ALL = 'ControlOrMeta+a';

/**
 * Events of a page that the server doesn't hear. It must keep nothing that the page prints or downloads. It
 * has no tool for files, so the user picks them.
 */
const UNHEARD_EVENTS = new Set(['console', 'pageerror', 'download', 'filechooser']);

/** The browser as the tool server sees it: one page, on which every input belongs to a call that passed the gate. */
export function createOwnedContext(page: Page, activeCall: () => ToolCall | null): BrowserContext {
  const context = page.context();
  const quietPage = createQuietPage(page, activeCall);
  return overlay(context, {
    pages: () => (page.isClosed() ? [] : [quietPage]),
    newPage: violateOwnership,
    close: violateOwnership,
    ...filteredEvents(context, (event, listener) => {
      if (event !== 'page') return UNHEARD_EVENTS.has(event) ? null : listener;
      return (opened) => opened === page && listener(quietPage);
    }),
  });
}

/** What anybody gets to read of a snapshot, be it a model or the person on a card. */
const toldOf = async (page: Page, snapshot: string) =>
  withoutIcons(await withoutSensitiveValues(page, snapshot));

function createQuietPage(page: Page, activeCall: () => ToolCall | null): Page {
  /** The server asks for it after every snapshot, so it is read beside what else a snapshot needs. */
  let titleOfSnapshot: Promise<string> | null = null;

  async function ariaSnapshot(options: Parameters<Page['ariaSnapshot']>[0]): Promise<string> {
    const snapshot = await page.ariaSnapshot(options);
    titleOfSnapshot = page.title();
    titleOfSnapshot.catch(() => {});
    return toldOf(page, snapshot);
  }

  function title(): Promise<string> {
    const known = titleOfSnapshot ?? page.title();
    titleOfSnapshot = null;
    return known;
  }

  return overlay(page, {
    title,
    ariaSnapshot,
    consoleMessages: async () => [],
    pageErrors: async () => [],
    // The server would close a page that has crashed.
    close: violateOwnership,
    getByRef(reference) {
      const call = activeCall();
      const target =
        call?.name === 'browser_click' ? clickTarget(page, reference, call.args) : page.getByRef(reference);
      return gatedLocator(target, call);
    },
    keyboard: overlay(page.keyboard, {
      async press(key, options) {
        const call = activeCall();
        for (let count = call?.args.times ?? 1; count > 0; count--) {
          call?.signal.throwIfAborted();
          try {
            await page.keyboard.press(key, options);
          } catch (error) {
            // The library would take a shortcut's Control for held, whatever is pressed next.
            for (const held of key.split('+')) page.keyboard.up(held).catch(() => {});
            throw error;
          }
          if (call) call.dispatched = true;
        }
        // Not waited for: the key may have led to another page.
        page.evaluate(returnKeys).catch(() => {});
      },
    }),
    locator: (selector, options) => gatedLocator(page.locator(selector, options), activeCall()),
    ...filteredEvents(page, (event, listener) => {
      // After an action the server waits for the answers to what the page has sent.
      if (event === 'request') return (request) => listener(withPromptAnswer(request as Request));
      return UNHEARD_EVENTS.has(event) ? null : listener;
    }),
  });
}

const withPromptAnswer = (request: Request) => overlay(request, { response: () => promptAnswer(request) });

/**
 * What a click is meant for. Words that are a control of their own have no number in a snapshot, only the
 * text around them.
 */
export function clickTarget(page: Page, reference: string, { text, select = false }: ToolArguments): Locator {
  const target = page.getByRef(reference);
  if (!text || select) return target;
  const words = text.trim().split(/\s+/).map(RegExp.escape).join('\\s+');
  // A snapshot leaves out the icons among the words.
  const besideIcon = new RegExp(String.raw`^\s*(?:\p{Co}+\s*${words}|${words}\s*\p{Co}+)\s*$`, 'u');
  return target.getByText(text, { exact: true }).or(target.getByText(besideIcon));
}

/** A locator that belongs to the call during which it was made, however long the server keeps it. */
function gatedLocator(locator: Locator, call: ToolCall | null): Locator {
  const page = locator.page();
  function owningCall(): ToolCall {
    if (!call) throw new Error('Browser action has no owning call.');
    call.signal.throwIfAborted();
    return call;
  }
  const stoppable = <Options>(options: Options) => ({ ...options, signal: owningCall().signal });
  const brief = <Options>(options: Options) => ({ ...stoppable(options), timeout: LONGEST_BLOCKED_MS });
  const kindOfEditor = (options: object = {}) => locator.evaluate(editorKind, undefined, brief(options));
  /** The last look before a text is replaced: what the person has begun there meanwhile would be lost. */
  async function leaveToPerson(options: object = {}): Promise<void> {
    const owner = owningCall();
    if (await locator.evaluate(wasEnteredSince, owner.seenAt, brief(options))) throw new Error(FIELD_IN_USE);
    owner.dispatched = true;
  }
  async function withEditor<Result>(work: (editor: ElementHandle) => Promise<Result>, options: object) {
    const editor = await locator.elementHandle(brief(options));
    try {
      return editor && (await work(editor));
    } finally {
      await releaseHandles([editor]);
    }
  }
  /**
   * What the person types meanwhile waits for the task's text alone. After it the server also waits for the answers to what
   * the page has sent, which take seconds where each letter is saved. What they have typed before is seen only once their
   * keys wait.
   */
  async function holdingKeys(
    kind: ReturnType<typeof editorKind>,
    options: object | undefined,
    write: () => Promise<void>,
  ): Promise<void> {
    // The caret of a text that is drawn stands elsewhere.
    await locator.evaluate(kind === 'drawn' ? takeKeys : TAKE_TEXT, undefined, brief(options));
    try {
      await write();
    } finally {
      await locator.evaluate(returnKeys, undefined, { timeout: PROMPT_CONTROL_MS }).catch(() => {});
    }
  }
  const changeIn = (text: string, write?: (words: string) => Promise<void>, options: object = {}) =>
    withEditor((editor) => changeText(page, editor, text, write), options);

  return overlay(locator, {
    describe: (description) => gatedLocator(locator.describe(description), call),
    // The server asks for a selector in order to write code, which nobody reads, and to learn whether the element is there.
    async normalize() {
      if ((await locator.count()) === 0) throw new Error('The element is gone.');
      return locator;
    },
    ariaSnapshot: async (options) => toldOf(page, await locator.ariaSnapshot(options)),
    async fill(value, options) {
      const kind = await kindOfEditor(options);
      await holdingKeys(kind, options, async () => {
        await leaveToPerson(options);
        if (kind === 'drawn') await locator.press(SELECT_ALL, brief(options));
        if (await locator.evaluate(fillBeside, { text: value }, brief(options))) return;
        const write = (text: string) => locator.fill(text, brief(options));
        if (!(kind === 'rich' && (await changeIn(value, undefined, options)))) await write(value);
        if (kind === 'rich')
          await withEditor((editor) => restoreLines(page, editor, value, write), options ?? {});
      });
    },
    // Typed key by key a text replaces what stood there, too. What only listens to keys has nothing to empty.
    async pressSequentially(text, options) {
      const isEditable = await locator.isEditable(brief(options)).catch(() => false);
      const kind = isEditable ? await kindOfEditor(options) : null;
      await holdingKeys(kind, options, async () => {
        if (isEditable) await leaveToPerson(options);
        if (kind === 'rich' && text) {
          // A part of an editor can't have the focus itself.
          async function press(words: string): Promise<void> {
            if (!words) await page.keyboard.press('Delete');
            for (const letter of words) {
              owningCall().signal.throwIfAborted();
              await page.keyboard.type(letter, options);
            }
          }
          if (await changeIn(text, press, options)) return;
          // The first letter takes the place of the rest. Emptied before, some editors hear no letter any more.
          await locator.selectText(brief(options));
          return press(text);
        }
        if (kind === 'drawn') await locator.press(SELECT_ALL, brief(options));
        if (isEditable && !(kind === 'drawn' && text)) await locator.fill('', brief(options));
        await locator.pressSequentially(text, stoppable(options));
      });
    },
    async selectOption(values, options) {
      const owner = owningCall();
      const { dispatched } = owner;
      owner.dispatched = true;
      try {
        return await chooseInList(locator, values, brief(options));
      } catch (error) {
        // Other fields of the same call may be set already.
        if (errorMessage(error) === DRAWN_LIST) owner.dispatched = dispatched;
        throw error;
      }
    },
    async setChecked(checked, options) {
      owningCall().dispatched = true;
      await setTicked(locator, checked, brief(options));
    },
    hover: async (options) => locator.hover(brief(options)),
    async click(options) {
      const owner = owningCall();
      if (owner.args.select) {
        await locator.evaluate(takeKeys, undefined, brief(options));
        await locator.evaluate(selectText, owner.args.text ?? null, stoppable({ timeout: options?.timeout }));
        owner.dispatched = true;
      } else if (owner.name === 'browser_click') await clickWhenReady(locator, owner, stoppable(options));
      else await locator.click(stoppable(options));
    },
    async dragTo(destination, options) {
      if (call?.name !== 'browser_drag') throw new Error('Browser drag has no owning call.');
      const dragging = stoppable(options);
      try {
        await locator.dragTo(destination, {
          ...dragging,
          ...(await placeBeyondCentre(locator, destination)),
          steps: DRAG_STEPS,
        });
      } finally {
        // A drag that failed halfway would leave the button down.
        await page.mouse.up({ button: 'left' }).catch(() => {});
      }
    },
  });
}

/**
 * In how many steps the pointer is dragged. Some lists look only every 50 ms where it is, so it must not fly
 * over the place at which it lets go.
 */
const DRAG_STEPS = 30;

/** Lists that are sorted by dragging make room only once the pointer has passed the middle of an item. */
async function placeBeyondCentre(from: Locator, to: Locator) {
  const [start, end] = await Promise.all([from.boundingBox(), to.boundingBox()]);
  if (!start || !end) return {};
  const [x, y] = [
    end.x + end.width / 2 - (start.x + start.width / 2),
    end.y + end.height / 2 - (start.y + start.height / 2),
  ];
  const distance = Math.hypot(x, y) || 1;
  const targetPosition = {
    x: end.width * (0.5 + x / distance / 4),
    y: end.height * (0.5 + y / distance / 4),
  };
  return { targetPosition };
}

/** Clicks only once the control would take the click, so that a failure tells whether the page got one. */
async function clickWhenReady(locator: Locator, call: ToolCall, options: ClickOptions): Promise<void> {
  const remaining = () => Math.max(1, call.deadline - Date.now());
  call.stage = 'readiness';

  if (call.allowObscuredLinkNavigation) {
    const timeout = Math.min(COVERED_LINK_TIMEOUT_MS, remaining());
    const link = await locator
      .evaluate(linkDestinationWithVisibleModal, undefined, { timeout })
      .catch(() => null);
    if (link) {
      call.signal.throwIfAborted();
      call.stage = 'navigation';
      call.dispatched = true;
      await locator.page().goto(link, { waitUntil: 'domcontentloaded', timeout: remaining() });
      return;
    }
  }

  function dispatch(): void {
    call.signal.throwIfAborted();
    if (Date.now() >= call.deadline) throw new Error('Browser target readiness deadline reached.');
    call.dispatched = true;
  }

  if (await isReadyAsItIs(locator, call)) {
    dispatch();
    return locator.click({ ...options, timeout: remaining() }).catch(forgiveSlowSite);
  }

  const [target] = await locator.elementHandles();
  if (!target) throw new Error('The element is gone.');
  const found = await target.evaluateHandle(labelToClick);
  try {
    const label: ElementHandle | null = found.asElement();
    const control = label && (await label.isVisible()) ? label : target;
    // The library's trial click presses the button for real, and a page that listens early gets it. A trial hover
    // makes the same checks, but for the control being enabled, and only moves the pointer.
    const blocked = Math.min(LONGEST_BLOCKED_MS, remaining());
    await pointAround(control, { signal: call.signal, timeout: blocked });
    await target.waitForElementState('enabled', { signal: call.signal, timeout: blocked }).catch((error) => {
      call.signal.throwIfAborted();
      throw new Error('The element is not enabled.', { cause: error });
    });
    const hover = (timeout: number) => control.hover({ signal: call.signal, trial: true, timeout });
    await hover(blocked).catch((error) => {
      if (call.signal.aborted || coverOf(errorMessage(error))) throw error;
      // One that moves comes to rest some time.
      return hover(remaining());
    });
    dispatch();
    await control.click({ ...options, timeout: remaining() }).catch(forgiveSlowSite);
  } finally {
    await releaseHandles([target, found]);
  }
}

/**
 * Passes on every error but that of a slow site. A click is done once the page has it, however long the site then takes
 * to answer: the next look waits for that.
 */
function forgiveSlowSite(error: unknown): void {
  if (!errorMessage(error).includes('waiting for scheduled navigations to finish')) throw error;
}

/** The actions of a row often lie beside the page until one points at the row. */
async function pointAround(control: ElementHandle, options: Parameters<ElementHandle['hover']>[0]) {
  const found = await control.evaluateHandle(partAroundHidden);
  try {
    // What then keeps the control from being clicked is told for itself.
    await found
      .asElement()
      ?.hover(options)
      .catch(() => {});
  } finally {
    await releaseHandles([found]);
  }
}

/**
 * Whether the control would take a click of its own now. A locator answers in a few round trips; the handles that a
 * label or a longer wait needs take some twenty more.
 */
async function isReadyAsItIs(locator: Locator, { signal }: ToolCall): Promise<boolean> {
  const ready = locator.and(locator.page().locator(`${ENABLED}:not([type="checkbox" i], [type="radio" i])`));
  if ((await ready.count()) === 0) return false;
  try {
    await locator.hover({ signal, trial: true, timeout: PROMPT_CONTROL_MS });
  } catch {
    signal.throwIfAborted();
    return false;
  }
  // The page may answer the pointer by putting another control in its place.
  return (await ready.count()) > 0;
}

async function violateOwnership(): Promise<never> {
  throw new Error('Task browser ownership violation.');
}

/** The event methods of an emitter, with each listener replaced or, for null, left unattached. */
function filteredEvents(
  real: object,
  replace: (event: string, listener: Listener) => Listener | null,
): object {
  const emitter = real as Emitter;
  const attached = new WeakMap<Listener, Listener>();
  function on(event: string, listener: Listener): void {
    const replacement = replace(event, listener);
    if (!replacement) return;
    attached.set(listener, replacement);
    emitter.on(event, replacement);
  }
  const off = (event: string, listener: Listener) =>
    void emitter.off(event, attached.get(listener) ?? listener);
  return { on, addListener: on, off, removeListener: off };
}

/** The real object with some members replaced. What is written to it stays off the real one. */
function overlay<Real extends object>(real: Real, replaced: Partial<Real>): Real {
  return new Proxy(replaced, {
    get(own, key) {
      if (Object.hasOwn(own, key)) return Reflect.get(own, key);
      const member = Reflect.get(real, key);
      return typeof member === 'function' ? member.bind(real) : member;
    },
  }) as Real;
}
