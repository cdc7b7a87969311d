import { BRAND_NAME } from '#shared/brand-config.ts';
import { FILE_PROTECTION_ONLY } from '#shared/passwords/contract.ts';
import { Button } from '../../core/controls/button.tsx';
import { CompactSwitch } from '../../core/controls/compact-switch.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { PasswordManagerNavigation, PreferencesPageHeader } from '../../settings/contract.ts';
import { Accounts } from './accounts.tsx';
import { Editor, ImportDialog, Status } from './dialogs.tsx';
import type { VaultController, VaultState, VaultView } from './vault-controller.ts';
import { hostOf, plural } from './vault-records.ts';

interface ViewProps {
  readonly state: VaultState;
  readonly vault: VaultController;
}

const VIEWS: Readonly<Record<VaultView, string>> = {
  passwords: 'Saved passwords',
  checkup: 'Reused passwords',
  settings: 'Settings',
};

export function VaultPage({ vault }: { readonly vault: VaultController }) {
  const state = useObservableStore(vault.store);
  const { view, load, saved, editor, isImporting, importSummary, pending } = state;
  const hasFileProtectionOnly = typeof state.settings === 'object' && state.settings.fileProtectionOnly;
  const protection = hasFileProtectionOnly ? ` ${FILE_PROTECTION_ONLY}.` : '';
  const isDialogOpen = editor !== null || isImporting;
  return (
    <fieldset className="vault" disabled={pending} aria-busy={pending}>
      <PasswordManagerNavigation openRoute={vault.openPreferences} />
      <main>
        <PreferencesPageHeader
          title="Passwords"
          description={`Saved on this device. Not synced across devices.${protection}`}
        />
        <div className="vault-bar">
          <nav aria-label="Password Manager">
            {Object.entries(VIEWS).map(([name, label]) => (
              <Button
                key={name}
                variant="tab"
                size="compact"
                className={name === view ? 'is-active' : ''}
                aria-current={name === view ? 'page' : undefined}
                onClick={() => vault.showView(name as VaultView)}
              >
                {label}
              </Button>
            ))}
          </nav>
          {view === 'passwords' && saved.length > 0 && (
            <div className="ui-actions">
              <Button size="compact" onClick={vault.openImport}>
                Import from Chrome
              </Button>
              <Button variant="primary" size="compact" onClick={() => vault.openEditor('add')}>
                Add password
              </Button>
            </div>
          )}
        </div>
        {!isDialogOpen && <Status state={state} />}
        {view === 'passwords' && importSummary && (
          <p role="status" className="vault-note vault-summary">
            {importSummary}
            <Button variant="quiet" size="compact" onClick={vault.dismissSummary}>
              Dismiss
            </Button>
          </p>
        )}
        {view === 'checkup' && <Checkup state={state} vault={vault} />}
        {view === 'settings' && <Settings state={state} vault={vault} />}
        {view === 'passwords' &&
          (load === 'ready' ? (
            <Accounts state={state} vault={vault} />
          ) : (
            <Loading state={state} vault={vault} />
          ))}
      </main>
      {editor && <Editor state={state} vault={vault} editor={editor} />}
      {isImporting && <ImportDialog state={state} vault={vault} />}
    </fieldset>
  );
}

function Loading({ state, vault }: ViewProps) {
  return (
    <section className="vault-empty">
      {state.load === 'loading' ? (
        <p>Loading saved passwords…</p>
      ) : (
        <>
          <p>Couldn’t load saved passwords.</p>
          <Button onClick={vault.refresh}>Try again</Button>
        </>
      )}
    </section>
  );
}

function Checkup({ state, vault }: ViewProps) {
  const { saved, reused } = state;
  const hasTooFew = saved.filter(({ generatedDraft }) => !generatedDraft).length < 2;
  return (
    <section className="vault-section">
      <h2>Reused passwords</h2>
      <p>Find saved accounts that use the same password.</p>
      <div>
        <Button variant="primary" disabled={hasTooFew} onClick={vault.checkReuse}>
          {reused ? 'Check again' : 'Check for reuse'}
        </Button>
      </div>
      <p className="vault-hint">
        This check requires device authentication. It does not check for data breaches or password strength.
      </p>
      {hasTooFew && <p className="vault-note">Save at least two passwords to check for reuse.</p>}
      <div aria-live="polite">{reused && <ReuseResult reused={reused} vault={vault} />}</div>
    </section>
  );
}

function ReuseResult({
  reused,
  vault,
}: {
  readonly reused: NonNullable<VaultState['reused']>;
  readonly vault: VaultController;
}) {
  const count = reused.flat().length;
  return (
    <div className="vault-result">
      <h3>{count > 0 ? `${plural(count, 'account')} use a reused password` : 'No reused passwords found'}</h3>
      <p>
        {count > 0
          ? `Change each password on its website, then update the saved copy in ${BRAND_NAME}.`
          : 'Your saved accounts used different passwords at the time of this check.'}
      </p>
      <p className="vault-hint">Results from your last check. Check again after changing saved passwords.</p>
      {reused.map((group, index) => {
        const title = `Accounts using the same password${reused.length > 1 ? ` · Group ${index + 1}` : ''}`;
        return (
          <section key={title} className="ui-card" aria-label={title}>
            <h4>{title}</h4>
            <ul>
              {group.map((account) => (
                <li key={`${account.origin}\n${account.username}`} className="vault-row">
                  <span className="settings-two-lines">
                    <strong>{hostOf(account.origin)}</strong>
                    <small>{account.username}</small>
                  </span>
                  <Button size="compact" onClick={() => vault.reviewReused(account)}>
                    Review account
                  </Button>
                </li>
              ))}
            </ul>
          </section>
        );
      })}
    </div>
  );
}

function Settings({ state, vault }: ViewProps) {
  const { settings, excluded } = state;
  return (
    <section className="vault-section">
      <h2>Settings</h2>
      <div className="ui-card vault-setting">
        <span>
          <strong>Offer to save and fill passwords</strong>
          <small>
            Choose which accounts to save and fill. Filling requires device authentication and never submits a
            sign-in form.
          </small>
        </span>
        <CompactSwitch
          role="switch"
          label="Offer to save and fill passwords"
          disabled={typeof settings === 'string'}
          checked={typeof settings !== 'string' && settings.autofillEnabled}
          onChange={vault.setAutofill}
        />
      </div>
      <details className="ui-card">
        <summary>Excluded websites</summary>
        <p className="vault-hint">Remove a website to allow password-saving offers again.</p>
        {excluded.length === 0 && <p>No excluded websites.</p>}
        <ul aria-label="Excluded websites" hidden={excluded.length === 0}>
          {excluded.map((website) => (
            <li key={website.origin} className="vault-row">
              <strong>{website.host}</strong>
              <Button size="compact" onClick={() => vault.allowSaving(website)}>
                Allow saving
              </Button>
            </li>
          ))}
        </ul>
      </details>
    </section>
  );
}
