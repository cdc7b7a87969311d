import { MarkdownBody } from './markdown-body.tsx';

const DETAILS_HEADING = '\n### Search details';

/** Whether an answer has found jobs. From the history, or of a search on schedule, it is known by its text alone. */
export const isJobSearchResult = (text: string) => text.includes(DETAILS_HEADING);

/** Found jobs; how they were searched for is folded away below them. */
export function JobSearchResultsBody({ text }: { readonly text: string }) {
  const [results = '', ...details] = text.split(DETAILS_HEADING);
  return (
    <>
      <MarkdownBody text={results} className="job-search-results-body" />
      {details.length > 0 && (
        <details className="job-search-details">
          <summary>Search details</summary>
          <MarkdownBody text={details.join(DETAILS_HEADING).trim()} />
        </details>
      )}
    </>
  );
}
