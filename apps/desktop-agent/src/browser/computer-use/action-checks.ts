// What a run may do without anybody's review: read within one origin, or fill in a form without sending it.
import type { Page } from 'playwright-core';

import {
  type ComputerAction,
  holdsCommandKey,
  isObservationAction,
  type Point,
  pressedKeys,
} from '#shared/browser/computer-action.ts';
import { SENSITIVE_FIELDS } from '#shared/browser/sensitive-fields.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { findFillingTarget, findReadingTarget } from './action-checks.in-page.ts';
import type { ComputerActionPermission, ProposedAction } from './loop.ts';

/** The only keys that may be pressed in a search field. Enter is none: it may send any form. */
const EDITING_KEYS = ['BACKSPACE', 'ARROWLEFT', 'ARROWRIGHT', 'HOME', 'END'];
const SUBMITTING_KEYS = ['ENTER', 'RETURN', 'NUMPADENTER', '\n', '\r'];

type Proposal = Pick<ProposedAction, 'action' | 'page'>;

export const originOf = (page: Page): string => URL.parse(page.url())?.origin ?? 'null';

export const refused = (reason?: Reason): ComputerActionPermission => ({ allowed: false, reason });

export async function authorizeReadOnlyComputerAction(
  { action, page }: Proposal,
  origin: string,
): Promise<ComputerActionPermission> {
  const settled = settleWithoutTarget({ action, page }, origin);
  if (settled) return settled;
  if (usesOtherButton(action)) return refused();
  const target = await page.evaluate(findReadingTarget, { at: placeOf(action), origin });
  if (!target) return refused('computer_use_target_miss');
  if (target.kind === 'search_field') {
    return { allowed: pressedKeys(action).every((key) => EDITING_KEYS.includes(key)) };
  }
  if (!('navigates' in target) || !placeOf(action)) return refused();
  return { allowed: true, expectsNavigation: target.navigates };
}

export async function authorizeApplicationFillAction(
  { action, page }: Proposal,
  origin: string,
): Promise<ComputerActionPermission> {
  const settled = settleWithoutTarget({ action, page }, origin);
  if (settled) return settled;
  if (holdsCommandKey(action) || pressedKeys(action).some((key) => SUBMITTING_KEYS.includes(key))) {
    return refused('application_submit_blocked');
  }
  const at = placeOf(action);
  const target = await page.evaluate(findFillingTarget, { at, sensitive: SENSITIVE_FIELDS });
  if (target === 'protected') return refused('application_protected_control');
  if (target === 'submit') return refused('application_submit_blocked');
  return { allowed: at !== null || target === 'editable' };
}

function settleWithoutTarget({ action, page }: Proposal, origin: string): ComputerActionPermission | null {
  if (originOf(page) !== origin) return refused('computer_use_scope_changed');
  if (action.type === 'drag') return refused('computer_use_write_blocked');
  return isObservationAction(action) ? { allowed: true } : null;
}

export function usesOtherButton(action: ComputerAction): boolean {
  return 'button' in action && (action.button ?? 'left') !== 'left';
}

/** Where an action begins. Null for the keyboard, which acts where the focus is. */
export function placeOf(action: ComputerAction): Point | null {
  if (action.type === 'type' || action.type === 'keypress') return null;
  if (action.type === 'drag') return action.path[0]!;
  return 'x' in action ? { x: action.x, y: action.y } : { x: 0, y: 0 };
}
