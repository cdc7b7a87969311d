import { pick } from '#shared/checks.ts';
import type { AgentProfile, PersonalAgentDraft } from '#shared/skills/contract.ts';

type Fields = Partial<AgentProfile>;
type Field = keyof AgentProfile;

export type EditedDraft = ReturnType<typeof editDraft>;

const differ = (one: unknown, other: unknown) => JSON.stringify(one) !== JSON.stringify(other);

/**
 * A draft and what the person types over it. The Agent Builder and other windows may change the same fields meanwhile;
 * a field shows what is typed until it is left, and then both.
 */
export function editDraft(opened: PersonalAgentDraft) {
  let draft = opened;
  let typed: Fields = {};
  /** What that was typed over, and then what was written of it last. */
  let before: Fields = {};
  let isLeft = false;

  const fields = () => Object.keys(typed) as Field[];
  const unwritten = () => fields().filter((name) => differ(typed[name], before[name]));

  return {
    /** As the form shows it. */
    view(): PersonalAgentDraft {
      if (isLeft && unwritten().length === 0) typed = before = {};
      return { ...draft, profile: { ...draft.profile, ...typed } };
    },
    /** The fields that somebody else has changed since, which the person doesn't see yet. */
    changedMeanwhile: (): readonly Field[] =>
      fields().filter((name) => differ(textOf(before[name]), textOf(draft.profile[name]))),
    type(changed: Fields, shown: Fields): void {
      isLeft = false;
      before = { ...pick(shown, Object.keys(changed) as Field[]), ...before };
      typed = { ...typed, ...changed };
    },
    leave(): void {
      isLeft = true;
    },
    /** The draft as the runtime has it. Answers may overtake each other. */
    take(told: PersonalAgentDraft): void {
      if (told.id !== draft.id || told.updatedAt >= draft.updatedAt) draft = told;
    },
    changes() {
      const names = unwritten();
      const profile = pick(typed, names) as Fields;
      const shown = pick(before, names) as Fields;
      return names.length > 0 ? { draftId: draft.id, profile, shown } : null;
    },
    written(profile: Fields): void {
      before = { ...before, ...profile };
    },
  };
}

/** A field's value as it is stored, without spaces at the end. */
const textOf = (value: Fields[Field]) => (typeof value === 'string' ? value.trim() : (value ?? ''));
