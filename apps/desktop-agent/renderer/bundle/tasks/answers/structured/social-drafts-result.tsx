/*
 * Draws the drafts of a social result: an introduction with the number of posts per platform and
 * the source link, then one section per platform with a card for each post. The handlers pass
 * through unchanged to the cards, which do the copying and saving. Sections are drawn as given, in
 * their order, without any filtering here.
 */
import { useId } from 'preact/hooks';
import type {
  AnswerContentHandlers,
  SocialResult,
  SocialSection,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { opening } from './opening.ts';
import { SocialDraftCard } from './social-draft-card.tsx';

/** How a platform is marked; the beginning of its name for all others. */
const MARKS: Readonly<Record<string, { readonly text: string; readonly className: string }>> = {
  linkedin: { text: 'in', className: 'social-platform-mark is-linkedin' },
  x: { text: '𝕏', className: 'social-platform-mark is-x' },
};

export interface SocialDraftsResultProps {
  readonly result: SocialResult;
  readonly handlers: AnswerContentHandlers;
}

/**
 * The summary line is built from the sections, for example "3 for LinkedIn · 2 for X". The
 * aria-level values set the heading depth that assistive technology hears, 2 here and 3 for the
 * platforms, apart from the tags used.
 */
export function SocialDraftsResult({ result, handlers }: SocialDraftsResultProps) {
  const { sections, sourceUrl } = result;
  return (
    <section className="social-result" aria-label="Social media drafts">
      <header className="social-result-intro">
        <h3 aria-level={2}>Social drafts</h3>
        <strong>{sections.map(({ posts, label }) => `${posts.length} for ${label}`).join(' · ')}</strong>
        <p>Ready to review and copy. Nothing has been published.</p>
        {sourceUrl && (
          <p className="social-result-source">
            Source{' '}
            <a
              href={sourceUrl}
              data-result-source={sourceUrl}
              onClick={opening(sourceUrl, handlers.openSource)}
            >
              {sourceUrl}
            </a>
          </p>
        )}
      </header>
      {sections.map((section) => (
        <Platform key={section.id} section={section} handlers={handlers} />
      ))}
    </section>
  );
}

function Platform({ section, handlers }: { section: SocialSection; handlers: AnswerContentHandlers }) {
  const { id, label, description, posts } = section;
  // A generated id keeps aria-labelledby pointing at this section's own heading, even when several
  // results on a page hold the same platform.
  const headingId = useId();
  // A platform without an entry in MARKS shows the first two characters of its label, so "Threads"
  // becomes "Th". Draft numbers below start at 1 again in each section.
  const mark = MARKS[id] ?? { text: label.slice(0, 2), className: 'social-platform-mark' };
  return (
    <section className="social-platform-section" aria-labelledby={headingId}>
      <header className="social-platform-head">
        <span className={mark.className} aria-hidden="true">
          {mark.text}
        </span>
        <h4 aria-level={3} id={headingId}>
          {label}
        </h4>
        {description && <p>{description}</p>}
      </header>
      <div className="social-draft-grid">
        {posts.map((post, index) => (
          <SocialDraftCard
            key={`${id} ${index + 1}`}
            post={post}
            platform={section}
            draftNumber={index + 1}
            handlers={handlers}
          />
        ))}
      </div>
    </section>
  );
}
