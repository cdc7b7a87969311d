import { render } from 'preact';
import type {
  BrowserFallbackCard,
  BrowserFallbackFeature,
  BrowserFallbackHandlers,
} from '../../../contracts/tabs/pages/browser-fallback.ts';
import { Button, type ButtonProps } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { flushSync } from '../../core/flush-sync.ts';
import './browser-fallback.css';

interface CardProps {
  readonly card: BrowserFallbackCard | null;
  readonly handlers: BrowserFallbackHandlers;
}

const WEB = /^https?:\/\//i;
const TASK_STATES: Readonly<Record<string, string>> = { complete: 'is-complete', waiting: 'is-waiting' };

export function createBrowserFallback(root: Element | null): BrowserFallbackFeature {
  let handlers: BrowserFallbackHandlers = {};
  let shown: BrowserFallbackCard | null = null;

  function draw(card: BrowserFallbackCard | null): void {
    shown = card;
    if (root) flushSync(() => render(<Card card={card} handlers={handlers} />, root));
  }

  draw(null);
  return {
    configure(given) {
      handlers = { ...handlers, ...given };
      draw(shown);
    },
    render: (card) => draw(card ?? null),
    clear: () => draw(null),
    clearTaskStatus() {
      if (!isAboutPage(shown)) draw(null);
    },
  };
}

const isAboutPage = (card: BrowserFallbackCard | null) => card?.kind === 'error' || card?.kind === 'load';

function Card({ card, handlers }: CardProps) {
  return (
    <div id="browser-fallback" className="browser-fallback" hidden={!card}>
      {card &&
        (isAboutPage(card) ? <PageProblem card={card} handlers={handlers} /> : <TaskStatus card={card} />)}
    </div>
  );
}

function PageProblem({ card, handlers }: CardProps & { readonly card: BrowserFallbackCard }) {
  const { kind, title, detail, url = '', retryLabel } = card;
  const isSlow = kind === 'load';
  return (
    <>
      <strong role="status">{title}</strong>
      <p>{detail}</p>
      <div className="browser-fallback-actions">
        {isSlow && card.allowKeepWaiting !== false && (
          <CardButton onPress={() => handlers.keepWaiting?.(card)}>Keep waiting</CardButton>
        )}
        {card.allowRetry !== false && (
          <CardButton variant="primary" data-retry-in-app-browser="" onPress={() => handlers.retry?.(card)}>
            {retryLabel || (isSlow ? 'Reload' : 'Try again')}
          </CardButton>
        )}
        {card.allowExternalBrowser !== false && WEB.test(url) && (
          <CardButton data-open-default-browser={url} onPress={() => handlers.openDefault?.(url)}>
            Open in default browser
          </CardButton>
        )}
      </div>
    </>
  );
}

interface CardButtonProps extends Omit<ButtonProps, 'onClick'> {
  readonly onPress: () => unknown;
}

/** A button of the card. The page around that would take a press for one on a link of its own. */
function CardButton({ onPress, ...rest }: CardButtonProps) {
  function press(event: MouseEvent): void {
    event.preventDefault();
    event.stopPropagation();
    onPress();
  }
  return <Button type="button" {...rest} onClick={press} />;
}

function TaskStatus({ card }: { readonly card: BrowserFallbackCard }) {
  const state = TASK_STATES[card.state ?? ''] ?? 'is-interrupted';
  return (
    <div className={classNames('execution-placeholder', state)}>
      <small>{card.label}</small>
      <strong>{card.title}</strong>
      <p>{card.detail}</p>
    </div>
  );
}
