import { textOf } from '../checks.ts';
import { hyphenated } from '../hyphenated.ts';

const LONGEST_NAME = 64;

/** The name that a skill's folder and document go by, made from the skill's id. */
export function agentSkillSlug(id: unknown): string {
  const slug = hyphenated(textOf(id).normalize('NFKD'));
  if (slug === '' || slug.length > LONGEST_NAME) {
    throw new Error('Skill id cannot be converted to a valid Agent Skill name.');
  }
  return slug;
}
