// The saved accounts: their list, and beside it the selected one or those to be deleted.
import { ArrowLeft, KeyRound } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { useOpeningField } from '../../core/opening-field.ts';
import { LongList } from './long-list.tsx';
import type { VaultController, VaultState } from './vault-controller.ts';
import { matchingRecords, plural, type SavedEntry } from './vault-records.ts';

interface PaneProps {
  readonly state: VaultState;
  readonly vault: VaultController;
}

const DRAFT = 'Unconfirmed generated password';
const MASK = '••••••••';

const nameOf = ({ username, host, generatedDraft }: SavedEntry) =>
  `${username} on ${host}${generatedDraft ? ' (unconfirmed)' : ''}`;

export function Accounts({ state, vault }: PaneProps) {
  const { saved, chosen, selected } = state;
  if (saved.length === 0)
    return (
      <Empty title="Your saved sign-ins, together">
        <p>Add your first password or import your saved accounts from Chrome.</p>
        <div className="ui-actions">
          <Button onClick={vault.openImport}>Import from Chrome</Button>
          <Button variant="primary" onClick={() => vault.openEditor('add')}>
            Add password
          </Button>
        </div>
      </Empty>
    );
  return (
    <div className={classNames('vault-workspace', selected && chosen.size === 0 && 'has-details')}>
      <AccountList state={state} vault={vault} />
      {chosen.size > 0 ? (
        <DeletionReview state={state} vault={vault} />
      ) : selected ? (
        <Details key={selected.key} account={selected} state={state} vault={vault} />
      ) : (
        <Empty title="Select an account">
          <p>View a saved username and password.</p>
        </Empty>
      )}
    </div>
  );
}

function Empty({ title, children }: { readonly title: string; readonly children: ComponentChildren }) {
  return (
    <section className="vault-empty">
      <KeyRound aria-hidden="true" />
      <h2>{title}</h2>
      {children}
    </section>
  );
}

function AccountList({ state, vault }: PaneProps) {
  const { saved, search, chosen, selected } = state;
  const matching = useMemo(() => matchingRecords(saved, search), [saved, search]);
  const field = useOpeningField();
  const shownChosen = matching.reduce((count, { key }) => count + Number(chosen.has(key)), 0);
  const hidden = chosen.size - shownChosen;
  const all = matching.length > 0 && shownChosen === matching.length;

  function clearSearch(): void {
    vault.search('');
    field.current?.focus();
  }

  return (
    <section className="vault-list" aria-label="Accounts">
      <input
        ref={field}
        id="vault-search"
        type="search"
        className="ui-field"
        aria-label="Search accounts"
        placeholder="Search accounts"
        autocomplete="off"
        value={search}
        onInput={({ currentTarget }) => vault.search(currentTarget.value)}
      />
      <div className="vault-list-head">
        <label>
          <input
            id="vault-select-all"
            type="checkbox"
            checked={all}
            indeterminate={!all && shownChosen > 0}
            disabled={matching.length === 0}
            onChange={({ currentTarget }) =>
              vault.choose(
                matching.map(({ key }) => key),
                currentTarget.checked,
              )
            }
          />
          Select all shown
        </label>
        <small>
          {search.trim()
            ? plural(matching.length, 'matching account')
            : plural(saved.length, 'saved account')}
        </small>
      </div>
      {chosen.size > 0 && (
        <div className="vault-bulk">
          <span>
            {chosen.size} selected{hidden > 0 && ` (${hidden} hidden by search)`}
          </span>
          <Button variant="quiet" size="compact" onClick={() => vault.choose([...chosen], false)}>
            Clear
          </Button>
        </div>
      )}
      {matching.length === 0 && (
        <Empty title="No matching accounts">
          <p>Try another website or username.</p>
          <Button onClick={clearSearch}>Clear search</Button>
        </Empty>
      )}
      {matching.length > 0 && (
        <LongList
          label="Saved accounts"
          items={matching}
          row={(account) => (
            <>
              <input
                type="checkbox"
                aria-label={`Select ${nameOf(account)}`}
                checked={chosen.has(account.key)}
                onChange={({ currentTarget }) => vault.choose([account.key], currentTarget.checked)}
              />
              <button
                type="button"
                className="ui-menu-item"
                aria-pressed={account.key === selected?.key}
                onClick={() => vault.select(account)}
              >
                <SiteIcon account={account} />
                <Lines account={account} />
              </button>
            </>
          )}
        />
      )}
    </section>
  );
}

function SiteIcon({ account }: { readonly account: SavedEntry }) {
  return (
    <span className="ui-icon-tile" aria-hidden="true">
      {account.host[0]?.toUpperCase()}
    </span>
  );
}

function Lines({ account }: { readonly account: SavedEntry }) {
  return (
    <span className="settings-two-lines">
      <strong>{account.host}</strong>
      <small>{account.username}</small>
      {account.generatedDraft && <small>{DRAFT}</small>}
    </span>
  );
}

/** Gets the focus when it appears, so that the keyboard goes on there. */
function FocusedHeading({ children }: { readonly children: ComponentChildren }) {
  const own = useRef<HTMLHeadingElement>(null);
  useLayoutEffect(() => own.current?.focus(), []);
  return (
    <h2 ref={own} tabIndex={-1}>
      {children}
    </h2>
  );
}

function Details({ account, state, vault }: PaneProps & { readonly account: SavedEntry }) {
  const { host, origin, username, generatedDraft } = account;
  const { revealed } = state;

  function goBack(): void {
    vault.select(null);
    // It was hidden on a narrow page until now.
    requestAnimationFrame(() => document.getElementById('vault-search')?.focus());
  }

  return (
    <section className="vault-details" aria-label="Account details">
      <Button variant="quiet" size="compact" className="vault-back" onClick={goBack}>
        <ArrowLeft size={14} aria-hidden="true" />
        All passwords
      </Button>
      <header>
        <SiteIcon account={account} />
        <div>
          <FocusedHeading>{host}</FocusedHeading>
          <small>{origin}</small>
        </div>
      </header>
      {generatedDraft && (
        <p className="vault-note">
          This is a generated password that hasn’t been confirmed on the website. Your existing saved sign-in
          is unchanged.
        </p>
      )}
      <dl>
        <dt>Username or email</dt>
        <dd>
          <span className="vault-value">{username}</span>
          <Button size="compact" onClick={() => vault.copy('username')}>
            Copy username
          </Button>
        </dd>
        <dt>
          <label htmlFor="vault-password">Password</label>
        </dt>
        <dd>
          <input id="vault-password" className="vault-value" readOnly value={revealed ?? MASK} />
          <Button size="compact" onClick={vault.toggleReveal}>
            {revealed === null ? 'Show password' : 'Hide password'}
          </Button>
          <Button size="compact" onClick={() => vault.copy('password')}>
            Copy password
          </Button>
        </dd>
      </dl>
      {!generatedDraft && (
        <>
          <div className="vault-actions">
            <Button onClick={() => vault.openEditor('account')}>Edit account</Button>
            <Button onClick={() => vault.openEditor('password')}>Update saved password</Button>
          </div>
          <p className="vault-hint">
            To change your password, update it on the website first, then update the saved copy here.
          </p>
        </>
      )}
      <Button variant="quiet" className="vault-delete" onClick={vault.deleteSelected}>
        Delete saved password…
      </Button>
    </section>
  );
}

function DeletionReview({ state, vault }: PaneProps) {
  const chosen = state.saved.filter(({ key }) => state.chosen.has(key));
  const heading = useRef<HTMLHeadingElement>(null);

  function deselect({ key }: SavedEntry): void {
    const next = chosen.length > 1 ? heading.current : document.getElementById('vault-select-all');
    vault.choose([key], false);
    next?.focus();
  }

  return (
    <section className="vault-details" aria-label="Passwords to delete">
      <h2 ref={heading} tabIndex={-1}>
        {plural(chosen.length, 'password')} selected for deletion
      </h2>
      <p className="vault-hint">
        Only the saved passwords listed below will be deleted from {BRAND_NAME} on this device. Your website
        accounts will stay unchanged.
      </p>
      <Button variant="danger" className="vault-delete-chosen" onClick={vault.deleteChosen}>
        Delete {plural(chosen.length, 'saved password')}…
      </Button>
      <LongList
        label="Passwords selected for deletion"
        items={chosen}
        row={(account) => (
          <>
            <Lines account={account} />
            <Button
              variant="quiet"
              size="compact"
              aria-label={`Remove ${nameOf(account)} from selection`}
              onClick={() => deselect(account)}
            >
              Deselect
            </Button>
          </>
        )}
      />
    </section>
  );
}
