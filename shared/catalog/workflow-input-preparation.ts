import { isFilledText, isOneOf, isRecord, type JsonRecord, listOf, membersOf } from '../checks.ts';
import { filledText, flag, having, list, optional, record, text, whole } from '../shapes.ts';

export const WORKFLOW_INPUT_PREPARATION_VERSION = 1;

/**
 * What the service made of a request in someone's own words: the inputs of a capability, or what is still to be
 * asked. It never says what to do, and permits nothing.
 */
export type WorkflowInputPreparation = {
  readonly schemaVersion: typeof WORKFLOW_INPUT_PREPARATION_VERSION;
  readonly capability: string;
} & (
  | { readonly status: 'ready'; readonly ok: true; readonly inputs: JsonRecord }
  | {
      readonly status: 'needs_input';
      readonly ok: true;
      readonly partialInputs?: PartialInvite;
      readonly clarification: { readonly message: string; readonly fields: readonly string[] };
    }
  | {
      readonly status: 'blocked';
      readonly ok: false;
      readonly error: { readonly code: string; readonly message: string };
    }
);

/** What is known so far of a calendar invite. */
export interface PartialInvite {
  readonly title?: string;
  readonly attendees?: string;
  readonly startsAt?: string;
  readonly timeZone?: string;
  readonly durationMinutes?: number;
  readonly addGoogleMeet?: boolean;
}

const isPartialInvite = record({
  title: optional(filledText()),
  attendees: optional(filledText()),
  startsAt: optional(filledText()),
  timeZone: optional(filledText()),
  durationMinutes: optional(whole(1_440, 1)),
  addGoogleMeet: optional(flag),
});
const isClarification = having({ message: filledText(), fields: list(filledText()) });
const isError = having({ code: text(undefined, 1), message: filledText() });

export function validateWorkflowInputPreparation(value: unknown): value is WorkflowInputPreparation {
  const { schemaVersion, capability, status, ok, inputs, partialInputs, clarification, error } =
    membersOf(value);
  if (schemaVersion !== WORKFLOW_INPUT_PREPARATION_VERSION || !isFilledText(capability)) return false;
  if (status === 'ready') return ok === true && isRecord(inputs);
  if (status === 'needs_input') {
    return ok === true && isClarification(clarification) && completes(partialInputs, clarification);
  }
  return status === 'blocked' && partialInputs === undefined && ok === false && isError(error);
}

/** Whether it is an invite's beginning, of which nothing is asked for once more. */
function completes(partialInputs: unknown, clarification: unknown): boolean {
  if (partialInputs === undefined) return true;
  const missing = listOf(membersOf(clarification).fields);
  const known = Object.keys(membersOf(partialInputs));
  return isPartialInvite(partialInputs) && !known.some((field) => isOneOf(field, missing));
}
