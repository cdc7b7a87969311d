// What a model may do with mouse and keyboard when it sees a page only as a picture.
import { isOneOf, isRecord, membersOf, type NamesIn, type Unread } from '../checks.ts';
import type { RecordedWorkflowFacts } from '../skills/browser-skill-facts.ts';

export const BUTTONS = ['left', 'right', 'middle'] as const;

/** In CSS pixels of the viewport. */
export type Point = { readonly x: number; readonly y: number };
export type Viewport = { readonly width: number; readonly height: number };

export type ComputerAction =
  | (Point & { readonly type: 'click' | 'double_click'; readonly button?: (typeof BUTTONS)[number] })
  | (Point & { readonly type: 'move' })
  | (Point & { readonly type: 'scroll'; readonly scroll_x: number; readonly scroll_y: number })
  | { readonly type: 'drag'; readonly path: readonly Point[] }
  | { readonly type: 'type'; readonly text: string }
  | { readonly type: 'keypress'; readonly keys: readonly string[] }
  | { readonly type: 'screenshot' | 'wait' };

/** An action as a model writes it. `validateComputerAction` looks whether it has what its type needs. */
export type WrittenAction = { readonly [Name in NamesIn<ComputerAction>]?: unknown };

/** What a run by mouse and keyboard is for, told with its first turn. */
export interface ComputerTask {
  readonly task: string;
  readonly browserSkill?: unknown;
  readonly sourceMaterial?: unknown;
  readonly recordedWorkflow?: RecordedWorkflowFacts;
}

export interface ComputerObservation {
  readonly callId: string;
  readonly screenshot: string;
  readonly feedback?: string;
}

export type ComputerTurnInput =
  | (ComputerTask & { readonly screenshot: string; readonly context?: unknown })
  | { readonly observations: readonly ComputerObservation[]; readonly context?: unknown }
  | { readonly verificationFailed: true };

/** Where the selection in an editor begins and ends. An end outside the editor is absent. */
export type EditorSelection = { readonly start?: number; readonly end?: number };

/** The action at which a preparation stopped for approval, tied to the state of the page. */
export type ComputerUseBoundary = {
  readonly action: ComputerAction;
  /** Of an edit: the typing, after a select-all where it replaces the text. */
  readonly actions?: readonly ComputerAction[];
  readonly selection?: EditorSelection | null;
  readonly editorSelector?: string;
  /** What the page calls the element. */
  readonly control?: string;
  /** What goes with it: the text that is typed, or what the page's fields hold. */
  readonly values?: readonly { readonly label: string; readonly value: string }[];
  readonly stateHash: string;
  readonly url: string;
  readonly summary: string;
};

/** Fails with the first thing that is wrong with an action. */
export function validateComputerAction(
  action: unknown,
  { width, height }: Viewport,
): asserts action is ComputerAction {
  if (!isRecord(action)) throw new Error('Invalid computer action.');
  const { type, button, path, text, keys } = membersOf(action as unknown as Unread<ComputerAction>);

  function checkPoint(point: unknown): void {
    const { x, y } = membersOf(point);
    const isBelow = (value: unknown, limit: number) =>
      typeof value === 'number' && value >= 0 && value < limit;
    check(isBelow(x, width) && isBelow(y, height), 'Computer action is outside the browser viewport.');
  }

  switch (type) {
    case 'click':
    case 'double_click':
      checkPoint(action);
      check(button === undefined || isOneOf(button, BUTTONS), 'Unsupported mouse button.');
      break;
    case 'move':
      checkPoint(action);
      break;
    case 'scroll':
      checkPoint(action);
      check([action.scroll_x, action.scroll_y].every(isScrollDistance), 'Invalid scroll distance.');
      break;
    case 'drag':
      check(isList(path, 2, 100), 'Invalid computer drag path.');
      path.forEach(checkPoint);
      break;
    case 'type':
      check(isText(text, 10_000), 'Invalid computer typing input.');
      break;
    case 'keypress':
      check(isList(keys, 1, 5) && keys.every((key) => isText(key, 30)), 'Invalid computer keypress.');
      break;
    default:
      check(type === 'screenshot' || type === 'wait', `Unsupported computer action: ${type}`);
  }
}

function check(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message);
}

const isScrollDistance = (value: unknown) => typeof value === 'number' && Math.abs(value) <= 5000;
const isText = (value: unknown, longest: number) => typeof value === 'string' && value.length <= longest;

function isList(value: unknown, fewest: number, most: number): value is unknown[] {
  return Array.isArray(value) && value.length >= fewest && value.length <= most;
}

/** Whether the action only looks: it presses nothing. */
export function isObservationAction({ type }: ComputerAction): boolean {
  return type === 'screenshot' || type === 'wait' || type === 'move' || type === 'scroll';
}

/** The names of the keys that an action presses, in upper case. */
export function pressedKeys(action: ComputerAction): string[] {
  // The keyboard reads "Control+s" as two keys, so every check must.
  return action.type === 'keypress' ? action.keys.flatMap((key) => key.toUpperCase().split(/\+(?=.)/)) : [];
}

export function isSelectAllAction(action: ComputerAction): boolean {
  const [modifier, letter, more] = pressedKeys(action);
  return isOneOf(modifier, ['CTRL', 'CONTROL', 'CMD', 'META']) && letter === 'A' && more === undefined;
}

/** Whether the action holds a key that turns others into commands, under any of its names, such as "ControlLeft". */
export function holdsCommandKey(action: ComputerAction): boolean {
  return pressedKeys(action).some((key) => /^(?:META|CMD|CTRL|CONTROL|ALT)/.test(key));
}
