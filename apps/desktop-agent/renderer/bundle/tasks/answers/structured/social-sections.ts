/*
 * Brings the sections of a social result into a bounded form, dropping unusable entries and
 * shortening long texts.
 */
import { isRecord, listOf, textOf } from '#shared/checks.ts';
import type {
  SocialPost,
  SocialResult,
  SocialSection,
} from '../../../../contracts/tasks/answers/structured-result.ts';

const MOST_SECTIONS = 8;
const MOST_POSTS = 6;
/**
 * One to 40 characters, starting with a lowercase letter: "linkedin" passes, "X" and "1a" don't.
 */
const SECTION_ID = /^[a-z][a-z0-9_-]{0,39}$/;

/** The sections worth showing, also of results from before there were any. */
export function socialDraftSections({ sections, linkedinPosts, xPosts }: SocialResult): SocialSection[] {
  // Only missing sections fall back to the two older lists; an empty array stays empty.
  const given = sections ?? [
    {
      id: 'linkedin',
      label: 'LinkedIn',
      description: 'Professional and insight-led',
      posts: linkedinPosts ?? [],
    },
    { id: 'x', label: 'X', description: 'Short and sharp', posts: xPosts ?? [] },
  ];
  // The limit is applied after the filters, so dropped entries don't use up the eight places.
  return listOf(given)
    .filter(isRecord)
    .filter(({ id, label }) => SECTION_ID.test(textOf(id)) && typeof label === 'string')
    .map(({ id, label, description, posts }) => ({
      id: textOf(id),
      label: textOf(label).slice(0, 80),
      description: textOf(description).slice(0, 200),
      posts: listOf(posts).filter(isRecord).slice(0, MOST_POSTS) as unknown as SocialPost[],
    }))
    .slice(0, MOST_SECTIONS);
}
