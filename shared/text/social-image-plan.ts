import type { ReplyForms } from '../ai/replies/forms.ts';
import { isFilledText, listOf, membersOf, type Unread } from '../checks.ts';
import { record, type Shape, whole } from '../shapes.ts';
import { MOST_POSTS, MOST_SECTIONS, type SocialReply, type WrittenPost } from './social-sections.ts';

const MOST_IMAGES = 6;

type Reference = ReplyForms['repurposeSocialContentWithAI']['imagePlan'][number];

const isReference = record({
  sectionIndex: whole(MOST_SECTIONS - 1),
  postIndex: whole(MOST_POSTS - 1),
} satisfies Record<keyof Reference, Shape>);

/**
 * The posts that get a picture: the very records of the content. The plan can only choose among posts that
 * ask for one, and one wrong choice refuses it whole, before anything is drawn.
 */
export function resolveSocialImagePlan(content: unknown, plan: unknown): WrittenPost[] {
  if (plan === undefined) return [];
  if (!Array.isArray(plan) || plan.length > MOST_IMAGES) throw new Error('Invalid social image plan.');
  const chosen = new Set<WrittenPost>();
  for (const reference of plan) {
    if (!isReference(reference)) throw new Error('Invalid social image reference.');
    const post = postAt(content, reference);
    if (!post || chosen.has(post)) throw new Error('Invalid social image target.');
    chosen.add(post);
  }
  return [...chosen];
}

function postAt(content: unknown, { sectionIndex, postIndex }: Reference): WrittenPost | null {
  const section = listOf(membersOf(content as Unread<SocialReply>).sections)[sectionIndex];
  const post = listOf(membersOf(section).posts)[postIndex];
  const { required, prompt } = membersOf(membersOf(post).visual);
  return required && isFilledText(prompt) ? (post as unknown as WrittenPost) : null;
}
