// The results of skills as the Markdown that the conversation shows.

import { interpolateAgentText } from '#shared/agent-text.ts';
import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import { listOf, membersOf, onlyText, textOf, type UnreadMembers } from '#shared/checks.ts';
import type { ReportPresentation } from '#shared/policy/report-presentation.ts';
import { type SocialPost, socialSections, type WrittenPost } from '#shared/text/social-sections.ts';

const paragraphs = (parts: readonly string[]) => parts.filter(Boolean).join('\n\n');
const isHttps = (url: string) => /^https:\/\//i.test(url);

export type SocialContent = ReturnType<typeof normalizeSocialContent>;

export function normalizeSocialContent(content: unknown) {
  const sections = socialSections(content);
  return {
    sections: sections.map((section) => ({ ...section, posts: section.posts.map(normalizeSocialPost) })),
  };
}

function normalizeSocialPost(value: SocialPost): WrittenPost {
  const post = membersOf(value);
  const visual = membersOf(post.visual);
  const required = visual.required === true;
  return {
    angle: onlyText(post.angle),
    text: onlyText(post.text),
    hashtags: listOf(post.hashtags).flatMap((hashtag) => onlyText(hashtag).trim() || []),
    visual: {
      required,
      rationale: onlyText(visual.rationale),
      prompt: required ? onlyText(visual.prompt) : '',
      altText: required ? onlyText(visual.altText) : '',
    },
  };
}

export function formatSocialContentMarkdown(
  { sections }: SocialContent,
  { sectionHeading, draftHeading, empty }: NonNullable<ReportPresentation['socialContent']>,
): string {
  return paragraphs(
    sections.flatMap(({ label, posts }) => {
      const drafts = posts.flatMap(({ angle, text, hashtags }, place) => [
        `### ${place + 1}. ${angle || interpolateAgentText(draftHeading, { index: place + 1 })}`,
        text,
        hashtags.join(' '),
      ]);
      const heading = interpolateAgentText(sectionHeading, { label: label.replace(/[\n\r#<>]/g, ' ') });
      return [`## ${heading}`, paragraphs(drafts) || empty];
    }),
  );
}

type Research = ReplyForms['researchPublicEntitiesWithAI']['data'];

/** Each with the other names under which a reply may say the same. */
type Result = UnreadMembers<
  Research['results'][number] &
    Also<'title' | 'name' | 'company' | 'subject' | 'summary' | 'description' | 'analysis' | 'details'>
>;
type Unresolved = UnreadMembers<Research['unresolved'][number] & Also<'name' | 'subject'>>;
type Source = UnreadMembers<Research['sources'][number] & Also<'name'>>;
type Also<Name extends string> = { readonly [Other in Name]?: string };

/** What is to be shown, where that is not all that was found. */
type Shown = Research & { readonly displayNotice?: string };

export function formatPublicResearchResult(
  data: UnreadMembers<Shown & { readonly display?: Shown }>,
): string {
  const shown: UnreadMembers<Shown> = data.display ? membersOf(data.display) : data;
  const results = listOf(shown.results).map(membersOf);
  const unresolved = listOf(shown.unresolved).map(membersOf);
  const sources = listOf(shown.sources).map(membersOf);
  const open = unresolved.map(
    (entry: Unresolved) =>
      `${first(entry, 'subjectName', 'name', 'subject') || 'Unknown subject'} (${first(entry, 'reason') || 'No reason provided'})`,
  );
  const links = sources.flatMap((source: Source) => {
    const url = first(source, 'url');
    return isHttps(url) ? `- [${first(source, 'title', 'name', 'url')}](${url})` : [];
  });
  const sourced = links.length > 0 || results.some((one) => listOf(one.sourceUrls).map(textOf).some(isHttps));
  return paragraphs([
    '## Public research results',
    `Found ${results.length} ${sourced ? 'sourced ' : ''}${results.length === 1 ? 'result' : 'results'}.`,
    ...results.map(describeResult),
    first(shown, 'displayNotice'),
    open.length > 0 ? `Unresolved: ${open.join(', ')}` : '',
    links.length > 0 ? ['### Sources', ...links].join('\n') : '',
  ]);
}

function describeResult(result: Result): string {
  const lines = [
    `### ${first(result, 'subjectName', 'title', 'name', 'company', 'subject') || 'Research result'}`,
    first(result, 'value', 'summary', 'description', 'analysis', 'details'),
    ...listOf(result.sourceUrls)
      .map(textOf)
      .filter(isHttps)
      .map((url) => `Source: ${url}`),
  ];
  return lines.filter(Boolean).join('\n');
}

/** The first of the members that says something. */
function first<Members extends object>(record: Members, ...names: (keyof Members)[]): string {
  return names.map((name) => textOf(record[name]).trim()).find(Boolean) ?? '';
}
