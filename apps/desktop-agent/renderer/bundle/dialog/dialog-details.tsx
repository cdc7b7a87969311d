import type { DialogOptions } from '../../contracts/core/orvan-dialog.ts';

const isGiven = (text: unknown) => text !== null && text !== undefined && text !== '';

/** What the user should know before answering: points, steps, facts and texts to read. */
export function DialogDetails(options: DialogOptions) {
  const points = options.supportingPoints?.filter(Boolean) ?? [];
  const steps = options.reviewSteps?.filter(Boolean) ?? [];
  const facts = options.reviewMetadata?.filter(({ label, value }) => label && isGiven(value)) ?? [];
  return (
    <>
      <TextList texts={points} className="dialog-points" />
      {steps.length > 0 && (
        <section className="dialog-steps">
          <h3>What happens next</h3>
          <ol>
            {steps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
        </section>
      )}
      {facts.length > 0 && (
        <dl className="dialog-facts">
          {facts.map(({ label, value }) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{String(value)}</dd>
            </div>
          ))}
        </dl>
      )}
      <ReviewSections {...options} />
    </>
  );
}

function ReviewSections({ reviewSections = [], reviewLabel = 'Agent details', reviewNotice }: DialogOptions) {
  const sections = reviewSections
    .map(({ label, content }) => ({
      label,
      texts: typeof content === 'string' ? content : (content?.filter(Boolean) ?? []),
    }))
    .filter(({ label, texts }) => label && texts.length > 0);
  if (sections.length === 0 && !reviewNotice) return null;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a text that scrolls must be reachable by keyboard.
    <section className="dialog-review" aria-label={reviewLabel} tabIndex={0}>
      {sections.map(({ label, texts }) => (
        <section key={label}>
          <h3>{label}</h3>
          {typeof texts === 'string' ? <p>{texts}</p> : <TextList texts={texts} />}
        </section>
      ))}
      {reviewNotice && <p className="dialog-review-notice">{reviewNotice}</p>}
    </section>
  );
}

function TextList({ texts, className }: { readonly texts: readonly string[]; readonly className?: string }) {
  if (texts.length === 0) return null;
  return (
    <ul className={className}>
      {texts.map((text) => (
        <li key={text}>{text}</li>
      ))}
    </ul>
  );
}
