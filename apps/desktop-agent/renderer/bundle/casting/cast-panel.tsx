/*
 * Draws the cast panel from the state of the choices object and sends each press back to it.
 * CastPanel subscribes once and hands the same state to its parts, so receivers, hint and source
 * list agree with one another. Receivers come first, then an error or a hint, then the source list
 * while one is being chosen. Whether a receiver can be pressed depends on the chosen source and on
 * any connection under way, worked out by the helpers that come with the choices.
 */
import { ChevronDown, MonitorPlay, RefreshCw, X } from 'lucide-preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { CastDevice, CastKind } from '#shared/casting/contract.ts';
import { Button } from '../core/controls/button.tsx';
import { classNames } from '../core/controls/class-names.ts';
import { focusWhenUsable } from '../core/keep-focus.ts';
import { useObservableStore } from '../core/observable-store.ts';
import {
  type CastChoices,
  type CastChoicesState,
  castingTo,
  connectingTo,
  devicesOf,
  isSourceAvailable,
  SOURCE_TITLES,
  sourcesOf,
} from './cast-choices.ts';

const SOURCE_OPTIONS = 'cast-source-options';
/**
 * The order of the titles is the order of the buttons: tab, screen, window.
 */
const KINDS = Object.keys(SOURCE_TITLES) as CastKind[];

interface PartProps {
  readonly choices: CastChoices;
  readonly state: CastChoicesState;
}

export function CastPanel({ choices, close }: { readonly choices: CastChoices; readonly close: () => void }) {
  const state = useObservableStore(choices);
  const { loading, choosing, source, error } = state;
  const sourcesButton = useRef<HTMLButtonElement>(null);
  // Remembers the previous render's state, so the first one, with no list closed yet, doesn't pull
  // the focus to the button.
  const wasChoosing = useRef(false);
  useLayoutEffect(() => {
    // Choosing a source removes the very button that had the focus, so the focus goes back to the
    // one that opened the list.
    if (wasChoosing.current && !choosing) focusWhenUsable(sourcesButton.current);
    wasChoosing.current = choosing !== null;
  }, [choosing]);
  // An error takes the place of the hint; the two are not shown together.
  const hint = error ? '' : hintFor(state);

  return (
    <>
      <div className="cast-panel-heading">
        <h2>{SOURCE_TITLES[source.kind]}</h2>
        <button
          type="button"
          className="ui-icon-button cast-icon-button"
          aria-label="Close cast"
          title="Close"
          onClick={close}
        >
          <X size={16} aria-hidden="true" />
        </button>
      </div>
      <Devices choices={choices} state={state} />
      {error && (
        <p className="cast-error" role="alert">
          {error}
        </p>
      )}
      {hint && <p className="cast-hint">{hint}</p>}
      {choosing && <Sources choices={choices} state={state} close={close} />}
      <div className="cast-panel-footer">
        <button
          ref={sourcesButton}
          type="button"
          className="ui-button ui-button--quiet ui-button--compact"
          aria-expanded={choosing !== null}
          aria-controls={SOURCE_OPTIONS}
          onClick={() => (choosing ? choices.closeSources() : choices.openSources())}
        >
          Sources
          <ChevronDown size={16} aria-hidden="true" />
        </button>
        <button
          type="button"
          className="ui-icon-button cast-icon-button"
          aria-label="Refresh devices"
          title="Refresh devices"
          disabled={loading}
          onClick={() => choices.refresh()}
        >
          <RefreshCw size={16} aria-hidden="true" />
        </button>
      </div>
    </>
  );
}

function hintFor(state: CastChoicesState): string {
  const { options, loading, source } = state;
  // Says nothing while the answer is still out, since a source not yet looked up would otherwise
  // read as gone.
  if (!options || loading || isSourceAvailable(state)) return '';
  if (source.kind === 'tab') return 'This tab can’t be cast. Choose a screen or window in Sources.';
  return options.screenAccess === 'denied'
    ? 'Allow screen recording in Sources to cast this source.'
    : 'This source is no longer available. Choose another in Sources.';
}

function Devices({ choices, state }: PartProps) {
  const devices = devicesOf(state);
  return (
    <div className="cast-device-list" aria-busy={state.loading}>
      {devices.map((device) => (
        <Device key={device.id} device={device} choices={choices} state={state} />
      ))}
      {devices.length === 0 && <NoDevices state={state} />}
    </div>
  );
}

/**
 * Pressing an active row stops the cast, so that row stays enabled even when the chosen source has
 * gone. The others need an available source and no connection under way: while A connects, B is
 * disabled and A offers Stop.
 */
function Device({ device, choices, state }: PartProps & { readonly device: CastDevice }) {
  const connecting = connectingTo(state);
  const isConnecting = connecting === device.id;
  // A receiver counts as active from the moment it is asked for, before the host reports a cast.
  const isActive = isConnecting || castingTo(state) === device.id;
  const isAvailable = isSourceAvailable(state);
  return (
    <button
      type="button"
      className="cast-device"
      data-active={isActive}
      disabled={!isActive && (!isAvailable || connecting !== null)}
      onClick={() => choices.press(device)}
    >
      <MonitorPlay
        size={20}
        className={classNames('cast-device-icon', isConnecting && 'is-connecting')}
        aria-hidden="true"
      />
      <span>
        <b>{device.name}</b>
        <small>
          {statusOf({ isConnecting, isActive, isAvailable, connecting, known: Boolean(state.options) })}
        </small>
      </span>
      {isActive && <span className="cast-stop">Stop</span>}
    </button>
  );
}

function statusOf(device: {
  readonly isConnecting: boolean;
  readonly isActive: boolean;
  readonly isAvailable: boolean;
  readonly connecting: string | null;
  readonly known: boolean;
}): string {
  // The order matters. A connecting receiver is active too, so it has to be tested first or it
  // would read "Casting". Missing options also make the source unavailable, so "Checking sources…"
  // must come before "Choose a source".
  if (device.isConnecting) return 'Connecting…';
  if (device.isActive) return 'Casting';
  if (!device.known) return 'Checking sources…';
  if (!device.isAvailable) return 'Choose a source';
  return device.connecting ? 'Another device is connecting…' : 'Available';
}

function NoDevices({ state: { loading, options } }: Pick<PartProps, 'state'>) {
  // Failed discovery points to network permission; a search that worked but found nothing points
  // to the Wi-Fi. Neither is shown while loading.
  const advice = options?.discoveryFailed
    ? 'Allow local network access, then try again.'
    : 'Connect your TV and computer to the same Wi-Fi network.';
  return (
    <div className="cast-empty" role="status">
      <MonitorPlay size={24} aria-hidden="true" />
      <b>{loading ? 'Finding devices…' : 'No devices found'}</b>
      {!loading && <small>{advice}</small>}
    </div>
  );
}

/**
 * Has two levels: the kinds, or the screens or windows of one kind with a way back. The request
 * for screen recording appears on both when access is denied.
 */
function Sources({ choices, state, close }: PartProps & { readonly close: () => void }) {
  const { choosing, fetchingSources, options, source } = state;
  // Exactly one of kinds and listed has something to show: "sources" gives the three kinds and no
  // list, "window" gives no kinds and the windows.
  const kinds = choosing === 'sources' ? KINDS : [];
  const listed = choosing === 'screen' || choosing === 'window' ? choosing : undefined;
  // Screens and windows stay disabled while sources are fetched, even if an earlier list is still
  // held, so no choice is made from an old one.
  const isEmpty = (kind: CastKind) =>
    kind === 'tab' ? !options?.tabAvailable : fetchingSources || sourcesOf(state, kind).length === 0;

  function allowRecording(): void {
    // Closing first ends the polling; opening the panel again later asks afresh for access and
    // sources.
    close();
    choices.openSettings();
  }

  return (
    <fieldset id={SOURCE_OPTIONS} className="cast-sources" aria-label="Cast sources">
      {fetchingSources && <p className="cast-hint">Finding sources…</p>}
      {kinds.map((kind) => (
        <SourceButton
          key={kind}
          name={SOURCE_TITLES[kind]}
          isChosen={source.kind === kind}
          disabled={isEmpty(kind)}
          onClick={() => choices.chooseKind(kind)}
        />
      ))}
      {listed && (
        <button type="button" className="ui-menu-item" onClick={choices.backToSources}>
          ‹ Sources
        </button>
      )}
      {listed &&
        sourcesOf(state, listed).map(({ id, name }) => (
          <SourceButton
            key={id}
            name={name || 'Untitled'}
            isChosen={source.sourceId === id}
            onClick={() => choices.choose({ kind: listed, sourceId: id })}
          />
        ))}
      {options?.screenAccess === 'denied' && (
        <Button variant="primary" size="compact" onClick={allowRecording}>
          Allow screen recording…
        </Button>
      )}
    </fieldset>
  );
}

function SourceButton(props: {
  readonly name: string;
  readonly isChosen: boolean;
  readonly disabled?: boolean;
  readonly onClick: () => void;
}) {
  // The tick is hidden from assistive technology, as aria-pressed already tells the choice.
  const { name, isChosen, disabled, onClick } = props;
  return (
    <button
      type="button"
      className="ui-menu-item cast-source"
      aria-pressed={isChosen}
      title={name}
      disabled={disabled}
      onClick={onClick}
    >
      <span>{name}</span>
      {isChosen && <span aria-hidden="true">✓</span>}
    </button>
  );
}
