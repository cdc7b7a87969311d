// What of the job search needs no language model, for whoever has connected none.
import type { FoundStrength, ReplyForms } from '#shared/ai/replies/forms.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import type { AreaAnswer } from '../ai/operation.ts';

/** Takes the person at their word where the conversation has just asked for something; elsewhere there are buttons. */
export const interpretTurn: AreaAnswer<'interpretJobSearchTurnWithAI'> = async (question, think) => {
  const thought = await think(question);
  if ('result' in thought) return thought;
  const { stage, message } = membersOf(question.facts);
  const told: Readonly<Record<string, Partial<ReplyForms['interpretJobSearchTurnWithAI']>>> = {
    preferences: { preferences: textOf(message) },
    background: { experience: textOf(message) },
  };
  const profile = told[textOf(stage)];
  return profile ? { result: { action: 'update_profile', message: '', ...profile } } : thought;
};

/** Reads a résumé. Without a model every line of it speaks for itself. */
export const readProfile: AreaAnswer<'extractPageEntitiesWithAI'> = async (question, think) => {
  const thought = await think(question);
  const { capability, page } = membersOf(question.facts);
  if ('result' in thought || capability !== 'job_search.profile') return thought;
  const lines = textOf(membersOf(page).visibleText).matchAll(/^\[(\d+)\] (.+)$/gm);
  const entities = Array.from(lines, ([, number, line = '']) => {
    return { name: line, context: line, evidence: `[${number}]` } satisfies FoundStrength;
  });
  return { result: { ok: true, data: { entities, contactProfile: [] } } };
};
