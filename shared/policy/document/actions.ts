import { isFilledText, isRecord, matches, membersOf } from '../../checks.ts';
import { policyText, policyTexts } from './policy-values.ts';

/** The questions asked when an action lacks required fields. */
export interface ActionClarifications {
  readonly schemaVersion: 1;
  /** By action, then by field. */
  readonly actions: Readonly<Record<string, Readonly<Record<string, string>>>>;
  /** One question for a calendar invite that lacks several: the labels take the place of `{{fields}}`. */
  readonly calendarInviteCombined: {
    readonly fieldLabels: Readonly<Record<string, string>>;
    readonly prompt: string;
  };
}

export interface ReleaseAvailability {
  /** Never offered in restricted release channels. */
  readonly disabledActions: readonly string[];
  /** Offered there although they need the user's approval. */
  readonly reviewedActions: readonly string[];
}

/** The text that starts each action. */
export function validateActionCommands(value: unknown): Readonly<Record<string, string>> {
  if (!isRecord(value) || Object.keys(value).length > 80) throw new Error('Invalid action commands.');
  const commands = Object.entries(value).map(([action, command]) => {
    if (!isActionId(action) || !isFilledText(command)) throw new Error('Invalid action command.');
    return [action, policyText(command)];
  });
  return Object.fromEntries(commands);
}

export function validateActionClarifications(value: unknown): ActionClarifications {
  const { schemaVersion, actions, calendarInviteCombined } = membersOf(value);
  if (schemaVersion !== 1 || !isRecord(actions) || Object.keys(actions).length > 80) {
    throw new Error('Invalid action clarification policy.');
  }
  const { prompt, fieldLabels } = membersOf(calendarInviteCombined);
  if (!matches(prompt, /\{\{fields\}\}/)) throw new Error('Invalid calendar clarification.');

  const questions = Object.entries(actions).map(([action, fields]) => {
    if (!isActionId(action)) throw new Error('Invalid action clarification identity.');
    return [action, fieldTexts(fields)];
  });
  return {
    schemaVersion,
    actions: Object.fromEntries(questions),
    calendarInviteCombined: { fieldLabels: fieldTexts(fieldLabels), prompt: policyText(prompt, 1_000) },
  };
}

export function validateReleaseAvailability(value: unknown): ReleaseAvailability {
  const { disabledActions, reviewedActions } = membersOf(value);
  return { disabledActions: policyTexts(disabledActions), reviewedActions: policyTexts(reviewedActions) };
}

function fieldTexts(value: unknown): Record<string, string> {
  if (!isRecord(value) || Object.keys(value).length > 20) {
    throw new Error('Invalid action clarification fields.');
  }
  const texts = Object.entries(value).map(([field, text]) => {
    if (!matches(field, /^[a-z]\w{0,79}$/i) || !isFilledText(text)) {
      throw new Error('Invalid action clarification field.');
    }
    return [field, policyText(text, 500)];
  });
  return Object.fromEntries(texts);
}

function isActionId(value: string): boolean {
  return /^[a-z][a-z0-9_]{0,79}$/.test(value);
}
