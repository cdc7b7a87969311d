import { Fragment } from 'preact';
import { linkifyMessageLine } from './linkify-line.ts';

const LONG = { characters: 500, lines: 8 };

/** What the user wrote. A long text scrolls in its bubble, and leaves the window to its answer. */
export function UserMessageText({ text }: { readonly text: string }) {
  const lines = text.split('\n');
  const isLong = text.length > LONG.characters || lines.length > LONG.lines;
  return (
    <p dir="auto" data-message-copy-body="" {...(isLong && { className: 'is-long-text', tabIndex: 0 })}>
      {lines.map((line, index) => (
        <Fragment key={index}>
          {index > 0 && <br />}
          {linkifyMessageLine(line).map(part)}
        </Fragment>
      ))}
    </p>
  );
}

function part(part: ReturnType<typeof linkifyMessageLine>[number]) {
  if (typeof part === 'string') return part;
  return (
    <a className="message-link" href={part.href} title={part.href} target="_blank" rel="noreferrer">
      {part.label}
    </a>
  );
}
