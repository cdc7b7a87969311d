import { useEffect, useState } from 'preact/hooks';
import {
  type PersonalDetailField,
  type PersonalDetails,
  personalDetailsOf,
  profileFieldCatalog,
} from '#shared/autofill/personal-details-fields.ts';
import { pick } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import { ActionButtons } from '../core/controls/action-buttons.tsx';
import { Button } from '../core/controls/button.tsx';
import { CompactSwitch } from '../core/controls/compact-switch.tsx';
import { unsentForms } from '../core/unsent-fields.ts';

const LONGEST_VALUE = 1_000;
const OPEN_AT_FIRST = ['Contact', 'Profiles', 'Addresses'];
const GROUPS = [...new Set(profileFieldCatalog.map(({ group }) => group))];

const NOT_LOADED = "Couldn't load personal details. Try again.";
const NOT_SAVED = "Couldn't save personal details. Try again.";

/** Scrolls to what came of saving: Enter saves from any field of a long form. */
const bringIntoView = (outcome: HTMLElement | null) => outcome?.scrollIntoView?.({ block: 'nearest' });

/** The form with everything that a person keeps for website forms. */
export function PersonalDetailsPanel() {
  const { details, isSaving, isSaved, error, keepsCode, load, edit, offerCode, clear, save } =
    usePersonalDetails();
  const [hasFileProtectionOnly, setFileProtectionOnly] = useState(false);
  useEffect(() => {
    window.orvanBrowser?.getPasswordManagerStatus?.().then(
      (status) => setFileProtectionOnly(status.fileProtectionOnly === true),
      () => {},
    );
  }, []);

  function submit(event: SubmitEvent): void {
    event.preventDefault();
    void save();
  }

  return (
    <section className="personal-details" aria-label="Personal details">
      <h2>Personal details</h2>
      <p>
        Save your details, then click or Tab into an empty website field to choose a value. Use Down Arrow to
        open suggestions, arrow keys to choose, Enter to fill, and Escape to dismiss. Details stay in this
        profile on this device.
      </p>
      <p>
        Payment, identity, vehicle and travel details{' '}
        {hasFileProtectionOnly
          ? 'are protected by this computer’s file permissions only'
          : 'use OS-protected encryption'}
        . Filling them requires device confirmation. Card security codes are saved only if you enable the
        option below and enter one. PINs and one-time codes are never saved.
      </p>
      {!details && error && (
        <>
          <p role="alert">{error}</p>
          <Button type="button" onClick={load}>
            Reload personal details
          </Button>
        </>
      )}
      {details && (
        <form onSubmit={submit}>
          {GROUPS.map((group) => (
            <details key={group} className="ui-card" open={OPEN_AT_FIRST.includes(group)}>
              <summary>{group}</summary>
              {group === 'Payments' && (
                <div className="autofill-row">
                  <div>
                    <strong>Save card security code</strong>
                    <p>
                      Optional. Store the code encrypted with this card; device confirmation is required
                      before filling it.
                    </p>
                  </div>
                  <CompactSwitch
                    role="switch"
                    label="Save card security code"
                    checked={keepsCode}
                    disabled={isSaving}
                    onChange={offerCode}
                  />
                </div>
              )}
              <div className="personal-details-fields">
                {profileFieldCatalog
                  .filter((field) => field.group === group && (field.key !== 'cardSecurityCode' || keepsCode))
                  .map((field) => (
                    <DetailField
                      key={field.key}
                      field={field}
                      value={details[field.key]}
                      onInput={(value) => edit({ [field.key]: value })}
                    />
                  ))}
              </div>
            </details>
          ))}
          <ActionButtons
            className="ui-actions"
            secondary={{ label: 'Clear fields', disabled: isSaving, onClick: clear }}
            primary={{
              label: isSaving ? 'Saving…' : 'Save personal details',
              type: 'submit',
              disabled: isSaving,
            }}
          />
          {error && (
            <p role="alert" ref={bringIntoView}>
              {error}
            </p>
          )}
          {isSaved && (
            <p role="status" ref={bringIntoView}>
              Personal details saved.
            </p>
          )}
        </form>
      )}
      <p>
        URLs you type are also remembered for the same website field for 90 days,{' '}
        {!hasFileProtectionOnly && 'encrypted '}on this device. To remove saved details and remembered URLs,
        clear all fields and save.
      </p>
    </section>
  );
}

interface DetailFieldProps {
  readonly field: PersonalDetailField;
  readonly value: string;
  readonly onInput: (value: string) => void;
}

function DetailField({ field, value, onInput }: DetailFieldProps) {
  const { key, label, type, sensitive } = field;
  const example = key === 'linkedin' ? 'https://www.linkedin.com/in/your-name' : undefined;
  const kind: object = { type: sensitive ? 'password' : (type ?? 'text') };
  return (
    <label>
      {label}
      <input
        className="ui-field"
        {...kind}
        placeholder={type === 'date' ? 'YYYY-MM-DD' : example}
        autocomplete="off"
        maxLength={LONGEST_VALUE}
        value={value}
        onInput={(event) => onInput(event.currentTarget.value)}
      />
    </label>
  );
}

/** What was typed and not saved. The panel goes with its tab, and whoever looks something up elsewhere comes back. */
let unsaved: Partial<PersonalDetails> = {};

/** The name under which the typed details are kept. What is no secret outlives the application, too. */
const UNSENT_FORM = 'personal-details';
const unsavedOf = (isSecret: boolean) =>
  pick(
    unsaved,
    profileFieldCatalog.filter(({ sensitive }) => sensitive === isSecret).map(({ key }) => key),
  ) as Partial<PersonalDetails>;
const keepUnsaved = () => unsentForms.keep(UNSENT_FORM, unsavedOf(false), unsavedOf(true));

const readUnsaved = () => unsentForms.read(UNSENT_FORM, unsaved as UnsentFieldTexts);
export const hasUnsavedDetails = async () => Object.keys(await readUnsaved()).length > 0;

function usePersonalDetails() {
  const host = window.orvanBrowser;
  const [details, setDetails] = useState<PersonalDetails>();
  const [isSaving, setSaving] = useState(false);
  const [isSaved, setSaved] = useState(false);
  const [error, setError] = useState('');
  const [keepsCode, setKeepsCode] = useState(false);

  async function load(): Promise<void> {
    setError('');
    const saved = await host?.getPersonalDetails?.().catch(() => undefined);
    if (!saved) return setError(NOT_LOADED);
    unsaved = await readUnsaved();
    const loaded = { ...saved, ...unsaved };
    setDetails(loaded);
    setKeepsCode(loaded.cardSecurityCode !== '');
  }
  useEffect(() => void load(), []);

  function edit(change: Partial<PersonalDetails>): void {
    unsaved = { ...unsaved, ...change };
    keepUnsaved();
    setDetails((current) => current && { ...current, ...change });
    setSaved(false);
  }

  async function save(): Promise<void> {
    if (isSaving || !details) return;
    setSaving(true);
    setError('');
    setSaved(false);
    const saving = unsaved;
    try {
      // The rest may have been changed in another window.
      const newest = await host?.getPersonalDetails?.();
      const saved = newest && (await host?.savePersonalDetails?.({ ...newest, ...saving }));
      if (!saved) throw new Error(NOT_SAVED);
      // What was typed meanwhile is still to be saved.
      if (unsaved === saving) {
        unsaved = {};
        keepUnsaved();
        setDetails(saved);
        setSaved(true);
      }
    } catch (failure) {
      setError(errorMessage(failure) || NOT_SAVED);
    }
    setSaving(false);
  }

  return {
    details,
    isSaving,
    isSaved,
    error,
    keepsCode,
    load,
    edit,
    save,
    /**
     * Shows the field for the card's code, or takes it away. Without it a stored code is removed by the next
     * save.
     */
    offerCode(isOffered: boolean) {
      setKeepsCode(isOffered);
      edit(isOffered ? {} : { cardSecurityCode: '' });
    },
    clear() {
      edit(personalDetailsOf(() => ''));
      setKeepsCode(false);
    },
  };
}
