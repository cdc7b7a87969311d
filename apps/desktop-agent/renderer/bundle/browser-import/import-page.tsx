import { Check, CircleAlert, Import, LoaderCircle, type LucideIcon, Upload } from 'lucide-preact';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { PasswordMode } from '../../contracts/browser-import/operations.ts';
import { Button } from '../core/controls/button.tsx';
import { classNames } from '../core/controls/class-names.ts';
import { useObservableStore } from '../core/observable-store.ts';
import { PreferencesPageHeader } from '../settings/contract.ts';
import { type ActionButton, type BrowserImportView, browserImportStatusView } from './import-card.ts';
import {
  act,
  chooseBrowser,
  chooseProfile,
  type ImportPanelState,
  importPanel,
  isInstalled,
  selectedBrowser,
} from './import-panel.ts';
import { ChromeProfilePicker } from './profile-picker.tsx';
import './import-page.css';

const MARKERS: Record<BrowserImportView['tone'], LucideIcon> = {
  '': Import,
  'is-importing': LoaderCircle,
  'is-complete': Check,
  'is-attention': Upload,
  'is-error': CircleAlert,
};

/** The Preferences page that brings another browser's data in. */
export function BrowserImportPage() {
  const state = useObservableStore(importPanel);
  const view = browserImportStatusView(state);
  const { primary, secondary, busy } = view;
  const Marker = MARKERS[view.tone];
  return (
    <section className="settings-stack" aria-label="Import browser data">
      <PreferencesPageHeader
        title="Import browser data"
        description={`Bring bookmarks, open tabs, and frequently used sites from another browser into ${BRAND_NAME}.`}
      />
      <div className={classNames('ui-card', 'import-card', view.tone)}>
        {view.showChoices && <BrowserImportPicker state={state} disabled={busy} />}
        <div className="import-state">
          <Marker aria-hidden="true" />
          <div>
            <p role="status">{view.status}</p>
            <h2>{view.title}</h2>
            <p>{view.copy}</p>
            {view.steps.length > 0 && (
              <ol>
                {view.steps.map((step) => (
                  <li key={step}>{step}</li>
                ))}
              </ol>
            )}
          </div>
        </div>
        {view.showChoices && <ProfileChoice state={state} disabled={busy} />}
        {(primary || secondary || view.showView) && (
          <div className="ui-actions">
            {view.showView && (
              <Button id="profile-import-view" disabled={busy} onClick={() => act('viewBookmarks')}>
                View bookmarks
              </Button>
            )}
            {secondary && <Action {...secondary} busy={busy} />}
            {primary && <Action {...primary} busy={busy} variant="primary" />}
          </div>
        )}
        {view.showChoices && <small>{privacyNote(state.passwordModes[state.browserId])}</small>}
      </div>
    </section>
  );
}

function Action({
  label,
  action,
  disabled = false,
  busy,
  variant,
}: ActionButton & { readonly busy: boolean; readonly variant?: string }) {
  return (
    <Button
      id={action === 'run' ? 'profile-import-run' : undefined}
      variant={variant}
      disabled={busy || disabled}
      onClick={() => act(action)}
    >
      {label}
    </Button>
  );
}

interface ChoiceProps {
  readonly state: ImportPanelState;
  readonly disabled: boolean;
}

function BrowserImportPicker({ state: { browsers, browserId }, disabled }: ChoiceProps) {
  return (
    <fieldset className="import-browsers" disabled={disabled}>
      <legend>Choose a browser to import from</legend>
      {browsers.filter(isInstalled).map(({ id, name, profiles }) => (
        <label key={id} className={classNames(id === browserId && 'is-selected')}>
          <input
            type="radio"
            name="import-browser"
            value={id}
            checked={id === browserId}
            onChange={() => chooseBrowser(id)}
          />
          {name}
          {profiles.some(({ importedAt }) => importedAt) && <span className="pill">Imported</span>}
        </label>
      ))}
    </fieldset>
  );
}

/** The choice of a profile, where there is something to choose, or to recognise. */
function ProfileChoice({ state, disabled }: ChoiceProps) {
  const browser = selectedBrowser(state);
  if (!browser) return null;
  const { name, profiles } = browser;
  const isTelling =
    profiles.length > 1 || profiles.some(({ email }) => email) || state.recoveryBrowserId === browser.id;
  if (!isTelling) return null;
  return (
    <ChromeProfilePicker
      profiles={profiles}
      selectedId={state.profileId}
      selectId="profile-import-select"
      label={`${name} profile`}
      disabled={disabled}
      onChange={chooseProfile}
    />
  );
}

function privacyNote(mode: PasswordMode | undefined): string {
  const passwords = {
    csv: 'Optional passwords are imported from your selected CSV into this profile’s vault after confirmation.',
    direct:
      'Passwords are imported into this profile’s vault after confirmation. Existing saved passwords are kept.',
    none: 'Password import is unavailable for this browser.',
  }[mode ?? 'none'];
  return `Browser data is read locally. Your source browser stays unchanged. ${passwords} Cookies, signed-in sessions, and passkeys are not imported.`;
}
