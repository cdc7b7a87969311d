import { X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';
import { isFocusLost } from '../../../page/utilities/is-focus-lost.ts';
import { feature } from '../../core/registry.ts';
import { BuilderInPanel } from './builder-in-panel.tsx';
import { PanelField } from './panel-fields.tsx';
import { PanelSchedule } from './panel-schedule.tsx';
import { usePanelUpdates } from './panel-updates.ts';
import { managesSettings, settingsPanelsOf } from './settings-panels.ts';
import './agent-preferences.css';

const FOCUSABLE =
  'button:enabled, input:enabled, textarea:enabled, select:enabled, summary, a[href], [tabindex]:not([tabindex="-1"])';

/** The conversation in which an agent's settings can be changed. */
export interface SettingsConversation {
  readonly open: boolean;
  toggle(): void;
}

interface PanelProps {
  readonly panel: PanelDescriptor;
  /** Offers the conversation until the returned function is called. */
  readonly onConversation: (conversation: SettingsConversation) => () => void;
}

export function AgentPanelView(props: PanelProps) {
  const { builder, disabled = false } = props.panel;
  if (!builder) return <AgentDetails {...props} />;
  return (
    <section className="agent-panel" aria-label="Agent details">
      <BuilderInPanel builder={builder} isDisabled={disabled} />
    </section>
  );
}

function AgentDetails({ panel, onConversation }: PanelProps) {
  const { title = 'Preferences', agentName = '', brief, status, fields = [], schedule } = panel;
  const isSettings = managesSettings(panel);
  const hasPreferences = fields.length > 0 || schedule !== undefined || isSettings;
  const label = hasPreferences ? 'Preferences' : 'Agent details';
  const offersConversation = isSettings && (panel.settingsConversation ?? panel.cookieControls === true);

  const updates = usePanelUpdates(panel.disabled === true);
  const isConversing = useSettingsConversation(offersConversation, onConversation);
  const compact = useCompactPanel();
  const hosted = settingsPanelsOf(panel);

  const renderHeader = (control?: ComponentChildren) => (
    <header className="agent-settings-header">
      <small>Agent settings</small>
      <div>
        <h1>{brief?.title || agentName}</h1>
        {control}
      </div>
      {brief?.description && <p>{brief.description}</p>}
      {offersConversation && <p>Use Ask in the top bar to describe a settings change.</p>}
    </header>
  );

  return (
    <>
      <button
        ref={compact.toggle}
        type="button"
        className="ui-button ui-button--secondary ui-button--compact agent-panel-toggle"
        aria-controls="agent-preferences-panel"
        aria-expanded={compact.isOpen}
        hidden={isSettings}
        onClick={compact.isOpen ? compact.close : compact.open}
      >
        {label}
      </button>
      <div
        className="agent-panel-backdrop"
        hidden={!compact.isOpen}
        aria-hidden="true"
        onClick={compact.close}
      />
      <section
        ref={compact.panel}
        id="agent-preferences-panel"
        className="agent-panel"
        tabIndex={compact.isOpen ? -1 : undefined}
        {...(compact.isOpen && { role: 'dialog', 'aria-modal': true })}
        aria-label={`${agentName || 'Agent'} ${hasPreferences ? 'preferences' : 'information'}`}
        data-compact={compact.isOpen ? 'open' : undefined}
        data-settings-chat={isSettings ? (isConversing ? 'open' : 'closed') : undefined}
        onKeyDown={compact.onKeyDown}
      >
        {isSettings && hosted.length === 0 && renderHeader()}
        <div className="agent-panel-compact-header">
          <strong>{label}</strong>
          <button
            type="button"
            className="ui-icon-button"
            aria-label={`Close ${label.toLowerCase()}`}
            onClick={compact.close}
          >
            <X size={16} aria-hidden="true" />
          </button>
        </div>
        {!isSettings && brief && <Brief brief={brief} agentName={agentName} status={status} />}
        {hosted.map(({ name, Panel }) => (
          <Panel key={name} renderHeader={renderHeader} />
        ))}
        {hasPreferences && !brief && (
          <header>
            <h2>{title}</h2>
            <p>{agentName}</p>
          </header>
        )}
        {fields.map((field) => (
          <PanelField key={field.id} field={field} panel={panel} updates={updates} />
        ))}
        {schedule && <PanelSchedule schedule={schedule} panel={panel} updates={updates} />}
        {updates.error && (
          <p role="alert" className="agent-panel-error">
            {updates.error}
          </p>
        )}
      </section>
    </>
  );
}

interface BriefProps {
  readonly brief: NonNullable<PanelDescriptor['brief']>;
  readonly agentName: string;
  readonly status: string | undefined;
}

function Brief({ brief, agentName, status }: BriefProps) {
  const { capabilities = [], facts = [], boundary } = brief;
  return (
    <header className="agent-brief">
      <div className="agent-field-heading">
        <h2>{brief.title || agentName || 'What this agent does'}</h2>
        {status && <span className="pill">{status}</span>}
      </div>
      <p>{brief.description}</p>
      {facts.length > 0 && <p>{facts.join(' · ')}</p>}
      {(capabilities.length > 0 || boundary) && (
        <details>
          <summary>Agent details</summary>
          {capabilities.length > 0 && (
            <ul aria-label="Capabilities">
              {capabilities.map((capability) => (
                <li key={capability}>{capability}</li>
              ))}
            </ul>
          )}
          {boundary && <p>Boundary: {boundary}</p>}
        </details>
      )}
    </header>
  );
}

/** Keeps the conversation in the Ask panel for as long as it is open here. */
function useSettingsConversation(isOffered: boolean, onConversation: PanelProps['onConversation']): boolean {
  const [isOpen, setOpen] = useState(isOffered);
  useEffect(() => {
    if (!isOffered) return undefined;
    return onConversation({ open: isOpen, toggle: () => setOpen(!isOpen) });
  }, [isOffered, isOpen, onConversation]);
  useEffect(() => {
    if (!isOffered || !isOpen) return undefined;
    return feature('settingsAsk').open(() => {
      setOpen(false);
      requestAnimationFrame(() => document.getElementById('browser-ask-orvan')?.focus());
    });
  }, [isOffered, isOpen]);
  return isOffered && isOpen;
}

/** In a narrow window the panel opens over the conversation, as a dialog, and has the keyboard until it closes. */
function useCompactPanel() {
  const [isOpen, setOpen] = useState(false);
  const toggle = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (!isOpen) return undefined;
    closeButton()?.focus();
    document.addEventListener('keydown', onLostKey, true);
    document.addEventListener('focusin', takeBack);
    return () => {
      document.removeEventListener('keydown', onLostKey, true);
      document.removeEventListener('focusin', takeBack);
    };
  }, [isOpen]);

  function closeButton() {
    return panel.current?.querySelector<HTMLElement>('.agent-panel-compact-header button');
  }

  /**
   * Whether the panel lies over the conversation. In a window that has been made wider since it stands beside
   * that.
   */
  function coversConversation(): boolean {
    return closeButton()?.checkVisibility() === true;
  }

  /**
   * Gives a key to the panel when no control has the keyboard. A change takes the button away that made it,
   * and the keyboard with it.
   */
  function onLostKey(event: KeyboardEvent): void {
    if (isFocusLost(document) && coversConversation()) onKeyDown(event);
  }

  /**
   * Takes the keyboard back into the panel. What is said in the conversation underneath gives it to the field
   * there.
   */
  function takeBack({ target }: FocusEvent): void {
    if ((target as Element).closest('dialog, [role="dialog"]') || !coversConversation()) return;
    panel.current?.focus({ preventScroll: true });
  }

  function close(): void {
    setOpen(false);
    requestAnimationFrame(() => toggle.current?.focus());
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!isOpen || event.isComposing) return;
    if (event.key === 'Escape') {
      event.stopPropagation();
      close();
    }
    if (event.key !== 'Tab') return;
    const stops = [...(panel.current?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])].filter(
      (element) => element.getClientRects().length > 0,
    );
    const [from, to] = event.shiftKey ? [stops.at(0), stops.at(-1)] : [stops.at(-1), stops.at(0)];
    if (document.activeElement !== from) return;
    event.preventDefault();
    to?.focus();
  }

  return { isOpen, toggle, panel, open: () => setOpen(true), close, onKeyDown };
}
