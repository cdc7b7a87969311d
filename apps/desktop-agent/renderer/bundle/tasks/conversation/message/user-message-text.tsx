import { Fragment } from 'preact';
import { linkifyMessageLine } from './linkify-line.ts';

export function UserMessageText({ text }: { readonly text: string }) {
  return (
    <p data-message-copy-body="">
      {text.split('\n').map((line, index) => (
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
