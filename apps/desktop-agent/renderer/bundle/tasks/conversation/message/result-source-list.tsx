import type { AnswerSource } from '#shared/turns/history.ts';

export interface ResultSourceListProps {
  readonly sources: readonly AnswerSource[];
  readonly onOpen?: (url: string) => void;
}

export function ResultSourceList({ sources, onOpen }: ResultSourceListProps) {
  return (
    <div className="result-source-list">
      {sources.map(({ url, title, domain }, index) => (
        <button
          key={url}
          type="button"
          className="result-source"
          data-result-source={url}
          title={url}
          onClick={() => onOpen?.(url)}
        >
          <span className="result-source-number">{index + 1}</span>
          <span className="result-source-name">
            <strong dir="auto">{title}</strong>
            <small>{domain}</small>
          </span>
          <span aria-hidden="true">↗</span>
        </button>
      ))}
    </div>
  );
}
