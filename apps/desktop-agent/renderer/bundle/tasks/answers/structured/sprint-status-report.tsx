/*
 * Draws a sprint report: the date with its totals, two columns of issues, and a strip for
 * blockers. Both columns share one component and differ only in title, count and issues. The
 * handlers travel down through column and list to the issue key, the one place that uses them.
 */
import type {
  AnswerContentHandlers,
  SprintIssue,
  SprintResult,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { opening } from './opening.ts';

export interface SprintStatusReportProps {
  readonly report: SprintResult;
  readonly handlers: AnswerContentHandlers;
}

export function SprintStatusReport({ report, handlers }: SprintStatusReportProps) {
  // The counts come from the report and are not taken from the lengths of the lists, so the totals
  // and column headings show the same number however many issues are listed. The blockers text is
  // drawn in either case; noBlockers only picks the class and the mark.
  const { date, completedCount, completed, progressCount, progress, blockers, noBlockers } = report;
  return (
    <section className="sprint-status-report" aria-label={`Sprint status for ${date}`}>
      <header>
        <span>Activity date</span>
        <strong>{date}</strong>
        <ul className="sprint-totals" aria-label="Issue totals">
          <li className="is-complete">{completedCount} completed</li>
          <li className="is-progress">{progressCount} in progress</li>
        </ul>
      </header>
      <div className="sprint-columns">
        <Column title="Completed" count={completedCount} issues={completed} handlers={handlers} />
        <Column title="In progress" count={progressCount} issues={progress} handlers={handlers} />
      </div>
      <div className={`sprint-blockers ${noBlockers ? 'is-clear' : 'is-blocked'}`}>
        <span aria-hidden="true">{noBlockers ? '✓' : '!'}</span>
        <strong>Blockers</strong>
        <p>{blockers}</p>
      </div>
    </section>
  );
}

interface ColumnProps {
  readonly title: string;
  readonly count: number;
  readonly issues: readonly SprintIssue[];
  readonly handlers: AnswerContentHandlers;
}

function Column({ title, count, issues, handlers }: ColumnProps) {
  return (
    <section>
      <h4 aria-level={2}>
        {title} <small>{count}</small>
      </h4>
      <SprintIssueList issues={issues} handlers={handlers} />
    </section>
  );
}

/**
 * The row key joins issue key and title, since an issue may come without a key.
 */
function SprintIssueList({ issues, handlers }: Pick<ColumnProps, 'issues' | 'handlers'>) {
  return (
    <ul className="sprint-issues">
      {issues.map((issue) => (
        <li key={`${issue.key} ${issue.title}`}>
          <IssueKey issue={issue} handlers={handlers} />
          <p>{issue.title}</p>
        </li>
      ))}
    </ul>
  );
}

function IssueKey({
  issue: { key, url },
  handlers,
}: {
  issue: SprintIssue;
  handlers: AnswerContentHandlers;
}) {
  // No key draws nothing, a key without an address draws plain text, and only both together make a
  // link. A normal click on that link is stopped by opening() and goes to openIssue, so the
  // handler decides how the issue opens.
  if (!key || !url) return key ? <span>{key}</span> : null;
  return (
    <a
      className="sprint-issue-link"
      href={url}
      target="_blank"
      rel="noreferrer"
      data-result-new-tab={url}
      aria-label={`Open ${key} in a new Jira tab`}
      onClick={opening(url, handlers.openIssue)}
    >
      {key}
    </a>
  );
}
