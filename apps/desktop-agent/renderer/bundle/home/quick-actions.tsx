import {
  BookOpen,
  Bot,
  Briefcase,
  CalendarDays,
  ChevronRight,
  Clapperboard,
  Globe,
  Mail,
  MessagesSquare,
  Music,
  Plug,
  Sparkles,
  SquareKanban,
  Users,
  Workflow,
} from 'lucide-preact';
import { render } from 'preact';
import type { HomeCard, HomeConfiguration } from '#shared/home/contract.ts';
import type {
  HomeCardsDataFeature,
  HomeCardsFeature,
  HomeCardsHandlers,
  HomeCardView,
} from '../../contracts/home/quick-actions.ts';
import { Button } from '../core/controls/button.tsx';
import { classNames } from '../core/controls/class-names.ts';
import { flushSync } from '../core/flush-sync.ts';
import { feature } from '../core/registry.ts';
import './quick-actions.css';

const MOST_CARDS = 3;

const ICONS = new Map([
  ['agent', Bot],
  ['browser', Globe],
  ['calendar', CalendarDays],
  ['mail', Mail],
  ['mcp', Plug],
  ['music', Music],
  ['workflow', Workflow],
  ['website', Globe],
  ['people', Users],
  ['job', Briefcase],
  ['movie', Clapperboard],
  ['social', MessagesSquare],
  ['research', BookOpen],
  ['jira', SquareKanban],
]);

export const homeCardsData: HomeCardsDataFeature = {
  init: () => ({
    renderDefaultHomeCards(cards, configuration) {
      const views = cards.map((card) => ({
        ...card,
        id: card.id || card.workflowId || card.title,
        launchAttributes: launchAttributesOf(card),
      }));
      feature('homeCards').render(views, configuration);
    },
  }),
};

function launchAttributesOf(card: HomeCard): HomeCardView['launchAttributes'] {
  const { title, command = '', defaultValue = '' } = card;
  switch (card.interaction) {
    case 'workflow':
      return { 'data-home-workflow-id': card.workflowId ?? undefined };
    case 'music':
      return { 'data-home-music-query': defaultValue, 'data-home-command': command };
    case 'url_context':
      return {
        'data-home-url-context': defaultValue,
        'data-home-context-prompt': command,
        'data-home-effect': card.effect ?? '',
        'data-home-title': title,
      };
    case 'browser':
      return { 'data-home-browser': 'ask' };
    case 'mcp':
      return { 'data-home-mcp': 'connect' };
    case 'agent_create':
      return { 'data-home-create-agent': 'true' };
    default:
      return {
        'data-home-prompt': command,
        'data-home-title': title,
        'data-home-workflow-id': card.launchContext?.id,
      };
  }
}

/** Draws the quick actions into their place on Home. One of them runs at a time. */
export function createHomeCards(place: Element | null): HomeCardsFeature {
  let root = place;
  let handlers: HomeCardsHandlers = {};
  let cards: readonly HomeCardView[] = [];
  let configuration: HomeConfiguration | undefined;
  let running: { readonly id: string | undefined } | undefined;

  function draw(): void {
    const offered = cards.filter((card) => handlers.canLaunch?.(card) !== false).slice(0, MOST_CARDS);
    const shown =
      offered.length > 0 ? (
        <Carousel cards={offered} runningId={running?.id} onLaunch={launch} />
      ) : (
        configuration && <Readiness configuration={configuration} onRetry={() => handlers.onRetry?.()} />
      );
    flushSync(() => root && render(shown, root));
  }

  async function launch(card: HomeCardView, press: MouseEvent): Promise<void> {
    if (running) return;
    const mine = { id: card.id };
    running = mine;
    draw();
    try {
      await handlers.onLaunch?.(card, press);
    } finally {
      if (running === mine) resetPending();
    }
  }

  function resetPending(): void {
    running = undefined;
    draw();
  }

  return Object.freeze<HomeCardsFeature>({
    configure(given) {
      handlers = { ...handlers, ...given };
    },
    render(...given) {
      [cards, configuration] = given;
      draw();
    },
    resetPending,
    dispose() {
      if (root) render(null, root);
      root = null;
    },
  });
}

interface CarouselProps {
  readonly cards: readonly HomeCardView[];
  readonly runningId: string | undefined;
  readonly onLaunch: (card: HomeCardView, press: MouseEvent) => unknown;
}

function Carousel({ cards, runningId, onLaunch }: CarouselProps) {
  return (
    <section className="home-carousel" aria-label="Quick actions">
      <h2>Explore what you can do</h2>
      <fieldset aria-label={`${cards.length} featured actions`}>
        {cards.map((card) => {
          const Icon = ICONS.get(card.icon ?? '') ?? Sparkles;
          const isRunning = card.id === runningId;
          return (
            <button
              key={card.id}
              type="button"
              {...card.launchAttributes}
              className={classNames('ui-card home-card', isRunning && 'is-pending')}
              title={card.title}
              disabled={isRunning}
              aria-busy={isRunning}
              onClick={(press) => onLaunch(card, press)}
            >
              <Icon className="home-card-icon" aria-hidden="true" />
              <strong>{card.title}</strong>
              <small>{card.detail}</small>
              <ChevronRight className="home-card-chevron" aria-hidden="true" />
            </button>
          );
        })}
      </fieldset>
    </section>
  );
}

interface ReadinessProps {
  readonly configuration: HomeConfiguration;
  readonly onRetry: () => void;
}

function Readiness({ configuration: { state, reason }, onRetry }: ReadinessProps) {
  if (state === 'ready' || state === 'deferred') return null;
  const isLoading = state === 'loading';
  const trouble =
    reason === 'secure_storage'
      ? 'Secure storage access wasn’t completed. Try again to load quick actions. You can keep browsing.'
      : 'Check your connection and allow any system permission prompt, then try again.';
  return (
    <section className="home-cards-readiness" role="status" aria-label="Quick actions" aria-busy={isLoading}>
      <h2>{isLoading ? 'Getting your quick actions ready…' : 'Quick actions aren’t available yet'}</h2>
      <p>{isLoading ? 'You can open a website while we finish setting up.' : trouble}</p>
      {!isLoading && (
        <Button type="button" size="compact" onClick={onRetry}>
          Try again
        </Button>
      )}
    </section>
  );
}
