// The two controls of the toolbar that begin a conversation. They show what they are told, and report clicks.
import { AudioLines, Pause, Play, Square } from 'lucide-preact';
import type {
  AskControlFeature,
  AskPresentation,
  AutoBrowseButtons,
  AutoBrowseControlFeature,
  AutoBrowsePresentation,
  AutoBrowseState,
} from '../../../contracts/tabs/beside-tasks/contract.ts';
import { brandText } from '../../core/brand-text.ts';
import { BrandMark } from '../../core/controls/brand-mark.tsx';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { mountStore } from '../../core/mount.tsx';
import { Popover } from '../../core/popover/popover.tsx';

type Handler = (() => unknown) | undefined;

interface Ask extends AskPresentation {
  readonly guidanceAllowed?: boolean | undefined;
  readonly activate?: Handler;
  readonly dismissIntroduction?: Handler;
}

export function createAskControl(): AskControlFeature {
  const ask = mountStore<Ask>('browser-ask-control-root', {}, (state) => <BrowserAskButton {...state} />);
  return Object.freeze<AskControlFeature>({
    setPresentation(presentation) {
      const { introduction, dismissIntroduction } = ask.patch({ settings: false, ...presentation });
      if (presentation.visible && introduction) dismissIntroduction?.();
    },
    setGuidanceAllowed: (guidanceAllowed) => void ask.patch({ guidanceAllowed }),
    setIntroductionHandler: (dismissIntroduction) => void ask.patch({ dismissIntroduction }),
    setHandler(activate) {
      ask.patch({ activate });
      return () => void (ask.snapshot().activate === activate && ask.patch({ activate: undefined }));
    },
  });
}

/** The room that the widest introduction needs, with its gap and the window’s edge, in pixels. */
const INTRODUCTION_ROOM = 238;

function BrowserAskButton(ask: Ask) {
  const { toolbarVisible, available, visible = false, introduction } = ask;
  const [label, title = label] = askWording(ask).map((text) => brandText(text));
  const isOnWebsite = toolbarVisible && available && !ask.home && !ask.settings && !ask.authentication;
  const introduces = Boolean(introduction && ask.guidanceAllowed !== false && isOnWebsite && !visible);
  const dismiss = () => ask.dismissIntroduction?.();
  return (
    <>
      <button
        type="button"
        id="browser-ask-orvan"
        className={classNames('ui-button ui-button--quiet browser-ask', visible && 'is-active')}
        hidden={!toolbarVisible}
        disabled={!available}
        aria-label={label}
        title={title}
        aria-pressed={visible}
        aria-keyshortcuts={visible ? 'Escape' : undefined}
        onClick={() => {
          if (introduction) dismiss();
          ask.activate?.();
        }}
      >
        <BrandMark size={16} />
        <span className="browser-action-label">Ask</span>
      </button>
      {introduces && (
        <Popover
          open
          anchor="browser-ask-orvan"
          placement={hasRoomBeside() ? 'left-start' : 'bottom-start'}
          role="status"
          className="browser-ask-introduction"
          opensItself="unasked"
          onDismiss={(reason) => reason !== 'left' && dismiss()}
        >
          <strong>Meet Ask</strong>
          <p>Ask questions about this page or get help with a task.</p>
          <Button type="button" size="compact" onClick={dismiss}>
            Got it
          </Button>
        </Popover>
      )}
    </>
  );
}

/**
 * Whether the introduction has room beside the page. Over the sidebar it hides nothing of what the person has come to
 * read.
 */
function hasRoomBeside(): boolean {
  const button = document.getElementById('browser-ask-orvan');
  return (button?.getBoundingClientRect().left ?? 0) >= INTRODUCTION_ROOM;
}

function askWording({ available, visible, home, settings }: Ask): string[] {
  if (!available) return ['Ask {{BRAND_NAME}} will be ready when this page opens'];
  if (visible) return ['Close Ask {{BRAND_NAME}}', 'Close Ask'];
  if (home || settings) return ['Ask {{BRAND_NAME}}', 'Ask AI'];
  return ['Ask {{BRAND_NAME}} about this page', 'Ask AI about this page'];
}

interface AutoBrowse extends AutoBrowsePresentation {
  readonly toggle?: Handler;
  readonly actions?: AutoBrowseButtons | undefined;
}

const AUTO_BROWSE_WORDING: Readonly<Record<AutoBrowseState, readonly [label: string, status?: string]>> = {
  inactive: ['Start Auto Browse'],
  listening: ['Stop Auto Browse (listening)'],
  paused: ['Start Auto Browse', 'Working…'],
  transcribing: ['Auto Browse (transcribing)', 'Transcribing…'],
  processing: ['Auto Browse (processing)', 'Working…'],
  'handing-off': ['Auto Browse (opening page)', 'Opening page…'],
  completed: ['Start Auto Browse', 'Done'],
  error: ['Auto Browse (recoverable error)', 'Couldn’t complete that'],
};
const WAVE_DELAYS = Array.from({ length: 9 }, (_, bar) => `${bar * 72}ms`);

/** The control for browsing by voice. It is there only while somebody answers it. */
export function createAutoBrowseControl(): AutoBrowseControlFeature {
  const control = mountStore<AutoBrowse>('browser-auto-browse-root', {}, (state) =>
    state.toggle && !state.hidden ? <BrowserAutoBrowseButton {...state} /> : null,
  );
  return Object.freeze<AutoBrowseControlFeature>({
    setPresentation: (presentation) => void control.patch(presentation),
    setActionHandlers: (actions) => void control.patch({ actions }),
    setHandler(toggle) {
      control.patch({ toggle });
      return () => void (control.snapshot().toggle === toggle && control.patch({ toggle: undefined }));
    },
  });
}

function BrowserAutoBrowseButton({ state = 'inactive', message, level = 0, toggle, actions }: AutoBrowse) {
  const [label, usualStatus] = AUTO_BROWSE_WORDING[state];
  const status = (state === 'error' && message) || usualStatus;
  const isActive = state !== 'inactive' && state !== 'error';
  const action = (name: string, Icon: typeof Play, run: Handler) => (
    <button
      type="button"
      className="ui-icon-button browser-auto-browse-action"
      aria-label={name}
      title={name}
      onClick={() => run?.()}
    >
      <Icon size={14} aria-hidden="true" />
    </button>
  );
  return (
    <div
      className="browser-auto-browse-control"
      data-state={state}
      style={{ '--auto-browse-level': Math.min(Math.max(level || 0, 0), 1) }}
    >
      <button
        type="button"
        id="browser-auto-browse"
        className="ui-button ui-button--quiet browser-auto-browse-toggle"
        data-state={state}
        title={state === 'error' ? status : 'Launch auto browsing'}
        aria-pressed={isActive}
        onClick={() => toggle?.()}
      >
        {!status && <AudioLines size={16} aria-hidden="true" />}
        {/* There is room for one sentence; the rest stands in the title. */}
        <span className="browser-auto-browse-status" aria-live="polite">
          {status?.split(/(?<=[.!?]) /)[0]}
        </span>
        <span className="visually-hidden">{label}</span>
      </button>
      {(state === 'listening' || state === 'paused') && (
        <span className="browser-auto-browse-wave" aria-hidden="true">
          {WAVE_DELAYS.map((delay) => (
            <i key={delay} style={{ '--wave-delay': delay }} />
          ))}
        </span>
      )}
      {state === 'listening' && action('Pause', Pause, actions?.pause)}
      {state === 'paused' && action('Play', Play, actions?.resume)}
      {isActive && action('Stop', Square, actions?.stop)}
    </div>
  );
}
