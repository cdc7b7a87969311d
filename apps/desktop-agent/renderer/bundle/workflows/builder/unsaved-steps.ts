// What was put together in the builder and not saved, for its next opening.
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ListedSkill } from '#shared/skills/contract.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { unsentForms } from '../../core/unsent-fields.ts';
import type { BuilderStep } from './composed-definition.ts';

interface UnsavedSteps {
  readonly name: string;
  readonly steps: readonly BuilderStep[];
}

const UNSENT_FORM = 'automation steps';

let lastStepNumber = 0;
export const emptyStep = (): BuilderStep => ({ id: `step-${++lastStepNumber}`, mappings: {} });
const nothing = (): UnsavedSteps => ({ name: '', steps: [emptyStep()] });

/** The steps that are being built. They also outlive the page and the application. */
export const unsaved = createObservableStore(nothing());
unsaved.subscribe(() => unsentForms.keep(UNSENT_FORM, textsOf(unsaved.snapshot())));

export const forgetUnsaved = () => void unsaved.patch(nothing());

/**
 * Brings unsaved steps back into a builder that has just been opened: what is typed while its actions are loading
 * stays.
 */
export async function takeUpUnsaved(loading: Promise<readonly ListedSkill[]>): Promise<void> {
  if (Object.keys(textsOf(unsaved.snapshot())).length > 0) return;
  const [kept, skills] = await Promise.all([unsentForms.read(UNSENT_FORM), loading]);
  const steps = stepsFrom(kept.steps, skills);
  const name = unsaved.snapshot().name || textOf(kept.name);
  unsaved.patch({ name, ...(steps.length > 0 && { steps }) });
}

function textsOf({ name, steps }: UnsavedSteps): UnsentFieldTexts {
  const chosen = steps.map(({ id, skill, mappings }) => ({ id, skillId: skill?.id, mappings }));
  const isBegun = chosen.some(({ skillId }) => skillId);
  return { ...(name && { name }), ...(isBegun && { steps: JSON.stringify(chosen) }) };
}

function stepsFrom(text = '', skills: readonly ListedSkill[]): BuilderStep[] {
  return listOf(parseJson(text)).map((value) => {
    const { id, skillId, mappings } = membersOf(value);
    const texts = Object.entries(membersOf(mappings)).map(([field, source]) => [field, textOf(source)]);
    // The next new step needs another id.
    lastStepNumber = Math.max(lastStepNumber, Number(/\d+$/.exec(textOf(id))?.[0] ?? 0));
    return {
      id: textOf(id),
      skill: skills.find((skill) => skill.id === skillId),
      mappings: Object.fromEntries(texts),
    };
  });
}
