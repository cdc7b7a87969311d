import type { ReplyForms } from '../ai/replies/forms.ts';
import { isRecord, listOf, matches, membersOf, textOf, type Unread, type UnreadMembers } from '../checks.ts';

/** The posts for one channel. */
export interface SocialSection {
  id: string;
  label: string;
  description: string;
  posts: SocialPost[];
}

/** A post as the AI writes it, with the picture that is drawn for it afterwards. */
export type WrittenPost = SocialReply['sections'][number]['posts'][number] & { imageDataUrl?: string };
export type SocialReply = ReplyForms['repurposeSocialContentWithAI']['data'];

/** A post as it came or was saved, unchecked. */
export type SocialPost = Unread<WrittenPost>;

export const MOST_SECTIONS = 8;
export const MOST_POSTS = 6;

/** Whether a section can be told by this: any other is left out. */
export const isSectionId = (id: unknown): id is string => matches(id, /^[a-z][a-z0-9_-]{0,39}$/);

/** The sections of a content result, also of one saved when there were only two channels. */
export function socialSections(content: unknown = {}): SocialSection[] {
  const { sections, linkedinPosts, xPosts } = membersOf(
    content as Unread<SocialReply & { linkedinPosts: unknown; xPosts: unknown }>,
  );
  const offered = Array.isArray(sections)
    ? sections
    : [
        {
          id: 'linkedin',
          label: 'LinkedIn',
          description: 'Professional and insight-led',
          posts: listOf(linkedinPosts),
        },
        { id: 'x', label: 'X', description: 'Short and sharp', posts: listOf(xPosts) },
      ];
  return offered.slice(0, MOST_SECTIONS).flatMap(toSection);
}

function toSection(value: unknown): SocialSection[] {
  if (!isRecord(value)) return [];
  const { id, label, description, posts }: UnreadMembers<SocialReply['sections'][number]> = value;
  if (!isSectionId(id) || typeof label !== 'string' || !Array.isArray(posts)) return [];
  return [
    {
      id,
      label: label.slice(0, 80),
      description: textOf(description).slice(0, 200),
      posts: posts.slice(0, MOST_POSTS),
    },
  ];
}
