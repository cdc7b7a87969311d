import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import type { FormAssistanceSettings } from '#shared/autofill/form-assistance.ts';
import { AgentEnabledControl } from '../core/controls/agent-enabled-control.tsx';
import { Button } from '../core/controls/button.tsx';
import { CompactSwitch } from '../core/controls/compact-switch.tsx';
import { hasUnsavedDetails, PersonalDetailsPanel } from './personal-details-panel.tsx';
import './autofill.css';

type Setting = Exclude<keyof FormAssistanceSettings, 'enabled'>;

const ROWS: readonly (readonly [Setting, title: string, text: string])[] = [
  [
    'formFilling',
    'Fill forms',
    'Use Auto-fill in Ask on a form. Application forms use your saved resume. Review filled fields before submitting.',
  ],
  [
    'documentUploads',
    'Suggest saved documents',
    'Suggest matching saved documents when a form asks for a file. Review and approve before attaching.',
  ],
  [
    'savedPasswordFilling',
    'Fill saved passwords',
    'Offer saved usernames and passwords for the matching website, with device confirmation.',
  ],
  [
    'autoSignIn',
    'Sign in automatically',
    'Fill and sign in on supported login forms after device confirmation. Choose an account when more than one is saved.',
  ],
];

const ERRORS = {
  load: "Couldn't load autofill preferences. Reopen this agent to try again.",
  save: "Couldn't save this preference. Try again.",
  documents: "Couldn't open Documents. Try again.",
};

interface PanelProps {
  /** Draws the panel's header with one control in its title row. */
  readonly renderHeader: (control: ComponentChildren) => ComponentChildren;
}

/** What may happen in website forms, and the details that are offered there. */
export function AutofillSignInPanel({ renderHeader }: PanelProps) {
  const { settings, isBusy, error, save, openDocuments } = useFormAssistance();
  const [showsDetails, setShowsDetails] = useState(false);
  useEffect(() => void hasUnsavedDetails().then((isBegun) => isBegun && setShowsDetails(true)), []);
  const isLoading = !settings && !error;

  return (
    <>
      {renderHeader(
        <AgentEnabledControl
          label="Autofill & Sign-in"
          enabled={settings?.enabled}
          disabled={isBusy}
          onChange={(enabled) => save({ enabled })}
        />,
      )}
      <section className="autofill-panel" aria-label="Autofill & Sign-in preferences" aria-busy={isBusy}>
        {error && <p role="alert">{error}</p>}
        {isLoading && <p>Loading preferences…</p>}
        {settings && (
          <div className="ui-card">
            {ROWS.map(([setting, title, text]) => (
              <div key={setting} className="autofill-row">
                <div>
                  <strong>{title}</strong>
                  <p>{text}</p>
                  {setting === 'documentUploads' && (
                    <Button type="button" size="compact" onClick={openDocuments}>
                      Upload and manage documents
                    </Button>
                  )}
                </div>
                <CompactSwitch
                  role="switch"
                  label={title}
                  checked={settings[setting]}
                  disabled={
                    isBusy ||
                    !settings.enabled ||
                    (setting === 'autoSignIn' && !settings.savedPasswordFilling)
                  }
                  onChange={(isOn) => save({ [setting]: isOn })}
                />
              </div>
            ))}
          </div>
        )}
        {/* The rows would push the button away from under the pointer. */}
        {!isLoading && (
          <>
            <p>
              Preferences apply to this profile on this device. Passwords stay in your local password store.
            </p>
            <Button type="button" aria-expanded={showsDetails} onClick={() => setShowsDetails(!showsDetails)}>
              {showsDetails ? 'Hide personal details' : 'Manage personal details'}
            </Button>
          </>
        )}
        {showsDetails && <PersonalDetailsPanel />}
      </section>
    </>
  );
}

function useFormAssistance() {
  const host = window.orvanBrowser;
  const [settings, setSettings] = useState<FormAssistanceSettings>();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');

  useEffect(() => {
    const leaving = new AbortController();
    async function load(): Promise<void> {
      const loaded = await host?.getFormAssistance?.().catch(() => undefined);
      if (leaving.signal.aborted) return;
      if (loaded) setSettings(loaded);
      setError(loaded ? '' : ERRORS.load);
    }
    void load();
    // It may have been changed elsewhere.
    addEventListener('focus', load, { signal: leaving.signal });
    return () => leaving.abort();
  }, [host]);

  async function save(patch: Partial<FormAssistanceSettings>): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    setError('');
    const saved = await host?.updateFormAssistance?.(patch).catch(() => undefined);
    if (saved) setSettings(saved);
    else setError(ERRORS.save);
    setBusy(false);
  }

  async function openDocuments(): Promise<void> {
    const url = 'orvanta://preferences/documents';
    const answer = await host?.internalAction?.({ type: 'navigate-internal', url }).catch(() => undefined);
    if (!answer?.ok) setError(ERRORS.documents);
  }

  return { settings, isBusy, error, save, openDocuments };
}
