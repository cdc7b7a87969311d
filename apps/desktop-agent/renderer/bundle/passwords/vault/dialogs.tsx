// The two forms of the Password Manager: one account, and the import.
import type { ComponentChildren } from 'preact';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { withScheme } from '../../../page/utilities/url-utils.ts';
import { ChromeProfilePicker } from '../../browser-import/contract.ts';
import { Button } from '../../core/controls/button.tsx';
import { Modal } from '../../settings/contract.ts';
import {
  type EditorMode,
  importWay,
  type VaultController,
  type VaultEditor,
  type VaultState,
} from './vault-controller.ts';

interface DialogProps {
  readonly state: VaultState;
  readonly vault: VaultController;
}

const EDITOR_TEXTS: Readonly<Record<EditorMode, { title: string; text: string; action: string }>> = {
  add: {
    title: 'Add password',
    text: 'Save an existing sign-in. Adding it here does not create an account on the website.',
    action: 'Save password',
  },
  account: {
    title: 'Edit account',
    text: 'Update the saved username. Your password will stay unchanged.',
    action: 'Save account',
  },
  password: {
    title: 'Update saved password',
    text: `Change your password on the website first, then enter the new password here. This only updates the copy saved in ${BRAND_NAME}.`,
    action: 'Update saved password',
  },
};

export function Status({ state }: { readonly state: VaultState }) {
  const { text, isError } = state.status;
  return (
    <p role="status" className={isError ? 'setting-status is-error' : 'setting-status'}>
      {text}
    </p>
  );
}

export function Editor({ state, vault, editor }: DialogProps & { readonly editor: VaultEditor }) {
  const { mode, origin, username, password, isPasswordShown, isGenerated } = editor;
  const { title, text, action } = EDITOR_TEXTS[mode];
  return (
    <Form title={title} text={text} state={state} onClose={vault.clearEditor} onSubmit={vault.save}>
      <label>
        Website
        <input
          type="url"
          className="ui-field"
          required
          autofocus={mode === 'add'}
          readOnly={mode !== 'add'}
          value={origin}
          // Said here, because the host first asks for the login.
          pattern="https://.+"
          title="Use the full website address, starting with https://."
          onInput={({ currentTarget }) => vault.edit({ origin: currentTarget.value })}
          onChange={({ currentTarget }) => vault.edit({ origin: withScheme(currentTarget.value) })}
        />
        {mode === 'add' && <small>Use the full website address, starting with https://.</small>}
      </label>
      <label>
        Username or email
        <input
          className="ui-field"
          required
          autofocus={mode === 'account'}
          readOnly={mode === 'password'}
          maxLength={512}
          autocomplete="off"
          autocapitalize="none"
          spellcheck={false}
          value={username}
          onInput={({ currentTarget }) => vault.edit({ username: currentTarget.value })}
        />
      </label>
      {mode !== 'account' && (
        <div className="vault-new-password">
          <label htmlFor="vault-new-password">Password</label>
          <input
            id="vault-new-password"
            {...(isPasswordShown ? { type: 'text' } : { type: 'password' })}
            className="ui-field"
            required
            autofocus={mode === 'password'}
            maxLength={2048}
            autocomplete="off"
            spellcheck={false}
            value={password}
            onInput={({ currentTarget }) => vault.edit({ password: currentTarget.value })}
          />
          <Button
            type="button"
            size="compact"
            onClick={() => vault.edit({ isPasswordShown: !isPasswordShown })}
          >
            {isPasswordShown ? 'Hide password' : 'Show password'}
          </Button>
          {mode === 'add' && (
            <Button type="button" size="compact" onClick={vault.generate}>
              Generate strong password
            </Button>
          )}
          {isGenerated && (
            <small>
              Use this password when creating or changing the account on the website. Saving here only stores
              a copy.
            </small>
          )}
        </div>
      )}
      <FormEnd state={state} onCancel={vault.clearEditor}>
        <Button variant="primary">{action}</Button>
      </FormEnd>
    </Form>
  );
}

export function ImportDialog({ state, vault }: DialogProps) {
  const { settings, importProfile } = state;
  const way = importWay(settings);
  const isCsv = way === 'csv';
  const text = isCsv
    ? 'In Chrome, open Google Password Manager → Settings → Export passwords. Then choose the exported CSV here.'
    : 'Choose a Chrome profile. macOS may ask for Keychain access.';
  return (
    <Form
      title="Import from Chrome"
      text={text}
      state={state}
      onClose={vault.closeImport}
      onSubmit={vault.importPasswords}
    >
      {way === 'direct' && typeof settings !== 'string' && (
        <ChromeProfilePicker
          profiles={settings.profiles}
          selectedId={importProfile}
          selectId="chrome-profile"
          onChange={vault.chooseImportProfile}
        />
      )}
      {isCsv && (
        <p className="vault-note">
          The CSV contains unencrypted passwords. Delete it from your computer after importing.
        </p>
      )}
      {!way && settings !== 'loading' && (
        <p className="vault-note">
          {settings === 'failed'
            ? 'Couldn’t load Chrome profiles. Close this dialog and reload this page to try again.'
            : 'No Chrome profiles are available to import on this device.'}
        </p>
      )}
      <FormEnd state={state} onCancel={vault.closeImport}>
        <Button variant="primary" autofocus disabled={!way || (!isCsv && !importProfile)}>
          {isCsv ? 'Choose CSV file' : 'Import passwords'}
        </Button>
      </FormEnd>
    </Form>
  );
}

function Form(props: {
  readonly title: string;
  readonly text: string;
  readonly state: VaultState;
  readonly onClose: () => void;
  readonly onSubmit: () => Promise<void>;
  readonly children: ComponentChildren;
}) {
  const { title, text, state, onClose, onSubmit, children } = props;
  return (
    <Modal label={title} onClose={() => !state.pending && onClose()}>
      <form
        className="settings-form"
        onSubmit={(event) => {
          event.preventDefault();
          void onSubmit();
        }}
      >
        <div>
          <h2>{title}</h2>
          <p>{text}</p>
        </div>
        {children}
      </form>
    </Modal>
  );
}

function FormEnd(props: {
  readonly state: VaultState;
  readonly onCancel: () => void;
  readonly children: ComponentChildren;
}) {
  return (
    <>
      <Status state={props.state} />
      <div className="ui-actions">
        <Button type="button" onClick={props.onCancel}>
          Cancel
        </Button>
        {props.children}
      </div>
    </>
  );
}
