import { isFilledText } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';
import { canonicalActionId } from './action-catalog.ts';

/** Asks the user for what a task lacks, in the words of the product policy. Fails when that has none. */
export interface ActionPrompts {
  promptForActionField(action: unknown, field: string): string;
  /** One question for all of them where there is one, else for the first; so there must be one missing. */
  promptForActionFields(action: unknown, missingFields: readonly string[]): string;
}

export function createActionPrompts({
  getDesktopProductPolicy,
}: Pick<ProductPolicy, 'getDesktopProductPolicy'>): ActionPrompts {
  const clarifications = () => getDesktopProductPolicy()?.actionClarifications;

  function promptForActionField(action: unknown, field: string): string {
    const prompt = clarifications()?.actions[canonicalActionId(action)]?.[field];
    return isFilledText(prompt) ? prompt : refuse();
  }

  return Object.freeze({
    promptForActionField,
    promptForActionFields(action, missingFields) {
      const missing = missingFields.filter(Boolean);
      if (actionFrom(action) !== 'send_calendar_invite' || missing.length < 2) {
        return promptForActionField(action, missing[0] ?? '');
      }
      const { fieldLabels, prompt } = clarifications()?.calendarInviteCombined ?? refuse();
      const labels = missing.map((field) => fieldLabels[field] ?? field);
      // Made here: the first one costs more than any module that the runtime loads at its start.
      const enumeration = new Intl.ListFormat('en', { type: 'conjunction' });
      return prompt.replace('{{fields}}', () => enumeration.format(labels));
    },
  } satisfies ActionPrompts);
}

function refuse(): never {
  throw policyUnavailable('Action guidance is unavailable. Refresh configuration and try again.');
}
