/*
 * Joins the host's cast state, the browser menu and the cast panel. One store holds the cast and
 * the control under which the panel is open, while the choices object holds what the panel itself
 * shows. State told by the host flows through bind into the store and on to the menu; the menu's
 * cast handler and the button both go through toggle. Opening and closing always move the choices
 * and the store together, since the choices poll for receivers while the panel is open.
 */
import { Cast } from 'lucide-preact';
import type { CastState } from '#shared/casting/contract.ts';
import type { CastFeature } from '../../contracts/casting/contract.ts';
import { keepFocusWithin } from '../core/keep-focus.ts';
import { mountStore } from '../core/mount.tsx';
import { Popover } from '../core/popover/popover.tsx';
import { type CastChoices, createCastChoices, SOURCE_TITLES } from './cast-choices.ts';
import { CastPanel } from './cast-panel.tsx';
import './casting.css';

/**
 * This id and the one for more actions are also the values of openAt, which the popover takes as
 * its anchor.
 */
const BUTTON = 'browser-cast';
const PANEL = 'browser-cast-panel';
const MORE_ACTIONS = 'browser-more-actions';
const LONGEST_LABEL = 60;

interface ButtonState {
  readonly cast: CastState;
  /** The control under which the panel is open. */
  readonly openAt: typeof BUTTON | typeof MORE_ACTIONS | null;
}

export function createCastButton(): CastFeature {
  const host = window.orvanBrowser ?? {};
  const choices = createCastChoices(host);
  const closed: ButtonState = { cast: { casting: false }, openAt: null };
  const store = mountStore('browser-cast-root', closed, (state) => (
    <CastControl {...state} choices={choices} toggle={toggle} close={close} />
  ));

  function toggle(openAt: NonNullable<ButtonState['openAt']>): void {
    // An open panel closes whichever control was pressed; it doesn't move to the other one.
    if (store.snapshot().openAt) {
      close();
      return;
    }
    choices.open();
    store.patch({ openAt });
    // Relies on the patch above having put the panel in the page. If no enabled button is found,
    // the focus stays where it was.
    document.querySelector<HTMLElement>(`#${PANEL} button:enabled`)?.focus();
  }

  function close(): void {
    // Several paths lead here, such as dismissal, the panel's own button and unbinding, so closing
    // twice has to do nothing.
    if (!store.snapshot().openAt) return;
    choices.close();
    store.patch({ openAt: null });
  }

  return Object.freeze({
    bind(menu) {
      if (!host.showCastMenu) return () => {};
      let hasHeard = false;
      function show(cast: CastState): void {
        hasHeard = true;
        store.patch({ cast });
        menu.setCastPresentation({
          supported: true,
          casting: cast.casting,
          connecting: cast.connecting === true,
        });
        // An open panel learns of the change at once instead of at its next poll.
        if (store.snapshot().openAt) void choices.refresh({ quiet: true });
      }

      show(closed.cast);
      // The call above only sets the starting state, but it raised the flag; left up, the flag
      // would make the answer from getCastState be dropped.
      hasHeard = false;
      const offs = [host.onCastState?.(show), menu.setCastHandler(() => toggle(MORE_ACTIONS))];
      // What was told meanwhile is newer than the answer.
      host.getCastState?.().then(
        (cast) => hasHeard || show(cast),
        () => {},
      );
      return () => {
        for (const off of offs) off?.();
        close();
        menu.setCastPresentation({ supported: false, casting: false, connecting: false });
      };
    },
  } satisfies CastFeature);
}

function CastControl(
  props: ButtonState & {
    readonly choices: CastChoices;
    readonly toggle: (openAt: NonNullable<ButtonState['openAt']>) => void;
    readonly close: () => void;
  },
) {
  const { cast, openAt, choices, toggle, close } = props;
  const { casting, connecting = false } = cast;
  const label = casting ? `${connecting ? 'Connecting cast' : 'Casting'} ${shortened(cast.label)}` : 'Cast';
  return (
    <>
      <button
        type="button"
        id={BUTTON}
        className="ui-icon-button browser-cast"
        hidden={!casting}
        aria-label={label}
        title={casting ? `${label} · Cast options` : 'Cast a tab, screen, or window'}
        aria-haspopup="dialog"
        aria-expanded={openAt !== null}
        aria-pressed={casting}
        data-casting={casting}
        data-connecting={connecting}
        onClick={() => toggle(BUTTON)}
      >
        <Cast size={18} aria-hidden="true" />
      </button>
      <Popover
        id={PANEL}
        className="cast-panel"
        role="dialog"
        aria-label={SOURCE_TITLES[choices.snapshot().source.kind]}
        open={openAt !== null}
        anchor={openAt}
        placement="bottom-end"
        onDismiss={(reason) => {
          // Escape first leaves the source list and only then, pressed again, closes the panel.
          if (reason === 'escape' && choices.snapshot().choosing) choices.closeSources();
          else close();
        }}
        onKeyDown={(event) => keepFocusWithin(event.currentTarget, event)}
      >
        {openAt && <CastPanel choices={choices} close={close} />}
      </Popover>
    </>
  );
}

function shortened(label = ''): string {
  const text = label.trim();
  // Up to 60 characters stay as they are; a label of 75 keeps its first 59 and gets the ellipsis,
  // which makes 60 again.
  return text.length > LONGEST_LABEL ? `${text.slice(0, LONGEST_LABEL - 1)}…` : text;
}
