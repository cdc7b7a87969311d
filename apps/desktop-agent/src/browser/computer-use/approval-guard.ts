// The check of every action in a run that may change something. A reviewer judges the action, and its verdict holds
// only while the page stays as the reviewer saw it. The user's approval is tied to the page in the same way.
import { createHash } from 'node:crypto';
import type { Page } from 'playwright-core';
import type { UnreadReply } from '#shared/ai/replies/replies.ts';

import {
  type ComputerAction,
  type ComputerUseBoundary,
  holdsCommandKey,
  isObservationAction,
  isSelectAllAction,
  type Point,
  validateComputerAction,
} from '#shared/browser/computer-action.ts';
import { isSecretField, SENSITIVE_FIELDS } from '#shared/browser/sensitive-fields.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { isOneOf, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { computerUseVisibleEvidence } from '../execution/compact-evidence.ts';
import { type ComputerActionTarget, findActionTarget } from './action-checks.in-page.ts';
import { originOf, placeOf, refused, usesOtherButton } from './action-checks.ts';
import { computerUseDiagnostic } from './diagnostics.ts';
import type { ComputerActionPermission, ProposedAction } from './loop.ts';
import { captureAtCssScale, computerPageState, viewportOf } from './page-control.ts';
import { focusElement, readFormFields } from './page-state.in-page.ts';

const EFFECTS = ['read', 'input', 'navigate', 'prepare', 'commit', 'write'] as const;
const MISS = refused('computer_use_target_miss');
const STALE = refused('computer_use_approval_stale');

/** Has the AI judge an action: whether it is `allowed`, what `effect` it has, and the `reason`. */
export type ReviewComputerAction = (input: JsonRecord) => Promise<UnreadReply<'reviewComputerAction'>>;

export interface GuardOptions {
  readonly goal: string;
  readonly origin: string;
  readonly review: ReviewComputerAction;
  /** Stops at the first action with consequences, and hands it to `onBoundary`. */
  readonly preparationOnly?: boolean;
  readonly onBoundary?: (boundary: ComputerUseBoundary) => void;
  /** What the user approved. Nothing else is allowed then. */
  readonly boundary?: ComputerUseBoundary;
}

export function createApprovedActionGuard(options: GuardOptions) {
  const { goal, origin, review, preparationOnly = false, onBoundary, boundary } = options;
  const editorSelector = boundary?.editorSelector;
  let place = 0;

  return async function guard(proposed: ProposedAction): Promise<ComputerActionPermission> {
    const { action, page, remainingActions } = proposed;
    if (originOf(page) !== origin) return refused('computer_use_scope_changed');
    if (isObservationAction(action)) return { allowed: true };
    if (usesOtherButton(action)) return refused();
    const selectsAll = isSelectAllAction(action);
    if (holdsCommandKey(action) && !selectsAll) return refused('computer_use_shortcut_not_supported');

    const findTarget = () => actionTarget(page, placeOf(action), editorSelector);
    const target = await findTarget();
    if (!target || (selectsAll && !target.editable)) return MISS;
    if (!mayTouch(target)) return refused();
    const destination = await dragDestination(page, action);
    if (action.type === 'drag' && !(destination && mayTouch(destination))) return MISS;

    const edit = await editActions(proposed, target);
    const editorOnly = Boolean(editorSelector || edit);
    const state = await approvalPageState(page, action, target, editorOnly);
    if (boundary && !isApproved(boundary, action, target, state.stateHash)) return STALE;

    const { pageText, targetContext, fields } = state;
    const url = page.url();
    const shown = { goal, action, actions: edit, remainingActions, url, pageText, preparationOnly };
    const input = {
      ...shown,
      fields: fields.map(withoutSecret),
      destination: destination && withoutSecret(destination),
      target: { ...withoutSecret(target), context: targetContext },
    };
    computerUseDiagnostic('authorization_request', input);
    const decision = membersOf(await review(input));
    computerUseDiagnostic('authorization_response', decision);
    const { effect } = decision;
    const reason = textOf(decision.reason).slice(0, 1000);
    if (decision.allowed !== true || !isOneOf(effect, EFFECTS)) {
      return { ...refused('computer_use_approval_scope'), detail: reason };
    }

    // A harmless click is not held up by a clock that ticks elsewhere on the page.
    const isHarmlessClick = action.type.endsWith('click') && (effect === 'read' || effect === 'input');
    const isTargetEnough = isHarmlessClick && !boundary && (target.tag !== 'CANVAS' || state.canvasHash);
    const compared = isTargetEnough ? 'targetHash' : 'stateHash';
    const again = await findTarget();
    if (!again || (await approvalPageState(page, action, again, editorOnly))[compared] !== state[compared]) {
      computerUseDiagnostic('state_changed', {
        scope: isTargetEnough ? 'target' : 'page',
        type: action.type,
      });
      return MISS;
    }

    const isGesture = action.type === 'drag' || edit !== undefined;
    if (preparationOnly && (isGesture || effect === 'commit' || effect === 'write')) {
      const editor = edit && { actions: edit, selection: target.selection, editorSelector: target.selector };
      const summary = edit
        ? describeEdit(edit, url)
        : reason || 'Review the final action on the current page.';
      const control = target.label || target.text || '';
      const values = edit ? [{ label: 'Text', value: textOf(membersOf(edit.at(-1)).text) }] : filled(fields);
      onBoundary?.({ action, ...editor, control, values, stateHash: state.stateHash, url, summary });
      return refused('permission_required');
    }
    if (editorSelector && (await hashOfFocusedEditor(page, editorSelector)) !== state.stateHash) return STALE;

    place++;
    const granted = effect === 'prepare' || effect === 'commit' ? 'write' : effect;
    const leadsOn = granted === 'navigate' || granted === 'write';
    return { allowed: true, effect: granted, expectsNavigation: leadsOn && !isGesture && !selectsAll };
  };

  function mayTouch({ protectedField, disabled, download, target, href }: ComputerActionTarget): boolean {
    const staysHere = (!target || target === '_self') && (!href || URL.parse(href)?.origin === origin);
    return staysHere && !protectedField && !disabled && !download;
  }

  function isApproved(
    { action: only, actions = [only], selection, stateHash }: ComputerUseBoundary,
    action: ComputerAction,
    target: ComputerActionTarget,
    currentHash: string,
  ): boolean {
    if (!isSame(action, actions[place]) || currentHash !== stateHash) return false;
    // Typing lands at the caret, unless everything is selected first.
    return place > 0 || !selection || isSelectAllAction(action) || isSame(target.selection, selection);
  }
}

function actionTarget(page: Page, at: Point | null, selector?: string): Promise<ComputerActionTarget | null> {
  return page.evaluate(withHelper(isSecretField, findActionTarget), {
    at,
    selector,
    sensitive: SENSITIVE_FIELDS,
  });
}

async function dragDestination(page: Page, action: ComputerAction): Promise<ComputerActionTarget | null> {
  return action.type === 'drag' ? actionTarget(page, action.path.at(-1)!) : null;
}

/** The typing that an action is or begins, so that a replacement is reviewed as a whole before anything is selected. */
async function editActions(
  { action, page, remainingActions: [, next] }: ProposedAction,
  target: ComputerActionTarget,
): Promise<ComputerAction[] | undefined> {
  if (!target.editable) return undefined;
  if (action.type === 'type') return [action];
  if (!isSelectAllAction(action) || membersOf(next).type !== 'type') return undefined;
  validateComputerAction(next, await viewportOf(page));
  return [action, next];
}

/**
 * A field as the model is told of it, without a secret. The person sees what they approve, and the hashes
 * notice when it changes.
 */
const withoutSecret = <Field extends { readonly secret?: boolean }>(field: Field): Field =>
  field.secret ? { ...field, value: '•••' } : field;

/** What a form sends along with the press of its button. */
function filled(fields: ReturnType<typeof readFormFields>) {
  return fields.flatMap(({ label, name, type, value, checked }) => {
    const shown =
      type === 'checkbox' || type === 'radio' ? checked && (value === 'on' ? 'Yes' : value) : value;
    return shown ? [{ label: label || name || 'Field', value: shown }] : [];
  });
}

function describeEdit(edit: readonly ComputerAction[], url: string): string {
  const verb = edit.length > 1 ? 'Replace the contents of' : 'Insert text into';
  return `${verb} the focused editor on ${new URL(url).hostname}:\n\n${membersOf(edit.at(-1)).text}`;
}

/**
 * What the reviewer is shown of the page, and the hashes that tell whether it has changed: `stateHash` for the page as
 * a whole, `targetHash` for the target, the fields and the dialogs.
 */
async function approvalPageState(
  page: Page,
  action: ComputerAction,
  target: ComputerActionTarget,
  editorOnly: boolean,
) {
  const [visible, fields, { text }, canvasHash] = await Promise.all([
    computerUseVisibleEvidence(page, target.selector),
    page.evaluate(withHelper(isSecretField, readFormFields), SENSITIVE_FIELDS),
    computerPageState(page),
    hashOfCanvas(page, target),
  ]);
  const url = page.url();
  // The selection moves between a select-all and its typing, so it is checked by itself.
  const { selection: _, ...steady } = target;
  let stateHash = editorOnly
    ? hashOfEditor(page, target)
    : hashOf({ target: steady, text: text.slice(0, 20_000), fields, url });
  if (action.type === 'drag') {
    const destination = JSON.stringify(await dragDestination(page, action));
    stateHash = sha256(stateHash, destination, await captureAtCssScale(page));
  }
  const seen = canvasHash ? { ...steady, context: undefined } : steady;
  const targetHash = hashOf({ target: seen, canvasHash, fields, dialogs: visible.dialogs, url });
  return { ...visible, fields, stateHash, targetHash, canvasHash };
}

async function hashOfCanvas(page: Page, { tag, box }: ComputerActionTarget): Promise<string | undefined> {
  if (tag !== 'CANVAS' || box.x < 0 || box.y < 0 || box.width <= 0 || box.height <= 0) return undefined;
  const { width, height } = await viewportOf(page);
  if (box.x + box.width > width || box.y + box.height > height) return undefined;
  return sha256(await captureAtCssScale(page, undefined, box));
}

function hashOfEditor(page: Page, editor: ComputerActionTarget): string {
  const { selection: _selection, box: _box, context: _context, ...target } = editor;
  return hashOf({ target, url: page.url() });
}

/**
 * Gives the editor the focus again, and a hash of what has it then. The user's approval took it away. A page
 * may answer its return by putting another editor there.
 */
async function hashOfFocusedEditor(page: Page, selector: string): Promise<string | null> {
  await page.evaluate(focusElement, selector);
  const focused = await actionTarget(page, null);
  return focused && hashOfEditor(page, focused);
}

function sha256(...parts: readonly (string | Buffer)[]): string {
  return parts.reduce((hash, part) => hash.update(part), createHash('sha256')).digest('hex');
}

const hashOf = (record: object) => sha256(JSON.stringify(record));
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
