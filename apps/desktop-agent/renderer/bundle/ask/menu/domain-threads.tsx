import { Ellipsis, SquarePen } from 'lucide-preact';
import { render } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import type { TaskHistorySummary } from '#shared/turns/history.ts';
import { canonicalSiteHost } from '#shared/web/site-key.ts';
import type {
  DomainThreadHandlers,
  DomainThreadsFeature,
  DomainThreadsView,
} from '../../../contracts/ask/domain-threads.ts';
import { CLOCK } from '../../../page/utilities/format-utils.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { plainAnswer } from '../../../page/voice/plain-answer.ts';
import { HOME_ADDRESS } from '../../../page/workspace/tab-document.ts';
import { Button } from '../../core/controls/button.tsx';
import { menuItems } from '../../core/controls/menu-items.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { feature } from '../../core/registry.ts';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { chatsOfPage, loadSiteChats, threadKeyForUrl } from '../conversations/thread-keys.ts';
import './domain-threads.css';

type Props = DomainThreadsView & DomainThreadHandlers;

export function createDomainThreads(page: Document): DomainThreadsFeature {
  const [ofPanel, ofTask] = ['domain-threads-root', 'task-domain-threads-root'].map((id) =>
    page.getElementById(id),
  );
  return {
    render(view, handlers) {
      const isOffered =
        !view.incognito && (view.url === HOME_ADDRESS || canonicalSiteHost(view.url) !== null);
      // By the key, a list that is open closes when the page moves to another site.
      const controls = isOffered && (
        <DomainThreadControls key={threadKeyForUrl(view.url)} {...view} {...handlers} />
      );
      if (ofPanel) render(!view.isOfTask && controls, ofPanel);
      if (ofTask) render(view.isOfTask && controls, ofTask);
    },
  };
}

function DomainThreadControls(props: Props) {
  const { url, activeId, busy, isOfTask } = props;
  const [shown, setShown] = useState<'menu' | 'history' | null>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  const isHome = url === HOME_ADDRESS;
  const close = () => setShown(null);
  // Both lie within their pane, clear of the web page.
  const beside = { anchor: trigger, placement: 'bottom-end', coversPage: false, onDismiss: close } as const;
  const focusFirstItem = () => {
    const menu = trigger.current?.nextElementSibling;
    if (menu) menuItems(menu)[0]?.focus();
  };

  function choose(run: () => unknown): void {
    trigger.current?.focus();
    close();
    run();
  }

  const item = (label: string, run: () => unknown) => (
    <button type="button" role="menuitem" className="ui-menu-item" onClick={() => choose(run)}>
      {label}
    </button>
  );

  return (
    <div className="domain-thread-controls">
      <Button
        type="button"
        variant="quiet"
        size="compact"
        aria-label="New chat"
        title={busy ? 'Wait for the current response to finish' : 'Start a new chat'}
        disabled={busy}
        onClick={() => choose(props.onNewThread)}
      >
        <SquarePen size={16} aria-hidden="true" />
        {!isOfTask && 'New chat'}
      </Button>
      <button
        ref={trigger}
        type="button"
        className="ui-icon-button"
        aria-label="More chat actions"
        title="More chat actions"
        aria-haspopup="menu"
        aria-expanded={shown === 'menu'}
        onClick={() => setShown(shown ? null : 'menu')}
      >
        <Ellipsis size={18} aria-hidden="true" />
      </button>
      {shown === 'menu' && (
        <Popover open {...beside} role="menu" aria-label="More chat actions" onShown={focusFirstItem}>
          {props.canConnect && url.startsWith('https:') && (
            <>
              {item('Connect MCP', () => props.onConnect('mcp'))}
              {item('Connect API', () => props.onConnect('api'))}
            </>
          )}
          {!isOfTask && (
            <SurfaceButton
              surface="browserAssistantPanel"
              id="browser-assistant-start-recording"
              role="menuitem"
              className="ui-menu-item"
              aria-label="Record an automation on this page"
              onClick={close}
              hidden
            >
              Record automation
            </SurfaceButton>
          )}
          {activeId && item('Give task feedback', () => props.onFeedback(activeId))}
          {!isHome && item('Chat history', () => setShown('history'))}
          {activeId &&
            feature('debugTimings').isEnabled() &&
            item('Debug timings', feature('debugTimings').open)}
          {!isHome && <hr />}
          {item('Ask appearance…', props.onAppearance)}
        </Popover>
      )}
      {shown === 'history' && (
        <Popover
          open
          {...beside}
          id={isOfTask ? 'domain-chat-history-task' : 'domain-chat-history'}
          className="domain-chat-history"
          role="region"
          aria-label={`Chats for ${canonicalSiteHost(url)}`}
        >
          <ChatHistory {...props} onOpenSavedThread={(id) => choose(() => props.onOpenSavedThread(id))} />
        </Popover>
      )}
    </div>
  );
}

function ChatHistory({ url, activeId, onOpenSavedThread }: Props) {
  const [chats, setChats] = useState<readonly TaskHistorySummary[] | 'loading' | 'failed'>('loading');
  const [loads, setLoads] = useState(0);
  const reload = () => setLoads((count) => count + 1);

  useEffect(() => {
    const loading = new AbortController();
    const { signal } = loading;
    onPageEvent('domain-thread-history-updated', reload, { signal });
    loadSiteChats(url, signal).then(
      (all) => signal.aborted || setChats(chatsOfPage(all, url)),
      () => signal.aborted || setChats('failed'),
    );
    return () => loading.abort();
  }, [loads]);

  function content() {
    if (chats === 'loading') return <p role="status">Loading chats…</p>;
    if (chats === 'failed') {
      return (
        <p role="alert">
          Couldn’t load chats.{' '}
          <Button type="button" size="compact" onClick={reload}>
            Try again
          </Button>
        </p>
      );
    }
    if (chats.length === 0) return <p>No chats here yet.</p>;
    return chats.map(({ id, title, updatedAt, preview }) => (
      <button
        key={id}
        type="button"
        className="ui-menu-item"
        aria-current={id === activeId}
        onClick={() => onOpenSavedThread(id)}
      >
        <strong dir="auto">{title || 'Untitled chat'}</strong>
        <ChatTime time={new Date(updatedAt)} />
        <small>{plainAnswer(preview) || 'Open chat'}</small>
      </button>
    ));
  }

  return (
    <>
      <header>
        <strong>Chats</strong>
        <small>{canonicalSiteHost(url)}</small>
      </header>
      {content()}
    </>
  );
}

function ChatTime({ time }: { readonly time: Date }) {
  if (Number.isNaN(time.getTime())) return <time />;
  const isToday = time.toDateString() === new Date().toDateString();
  const form: Intl.DateTimeFormatOptions = isToday ? CLOCK : { month: 'short', day: 'numeric' };
  return <time title={time.toLocaleString()}>{time.toLocaleString([], form)}</time>;
}
