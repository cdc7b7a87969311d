import { Blocks, LockKeyhole, type LucideIcon, Sparkles, Workflow } from 'lucide-preact';
import type { RefObject } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { errorMessage } from '#shared/coded-error.ts';
import type { AccountStatus, SentVerification } from '#shared/settings/account.ts';
import { EMAIL_PATTERN, isEmailAddress } from '#shared/text/email-address.ts';
import { ONBOARDING_DISCOVERY_SOURCES } from '#shared/text/onboarding-discovery-sources.ts';
import { ChromeProfilePicker } from '../../browser-import/contract.ts';
import { brandText } from '../../core/brand-text.ts';
import { CompactSwitch } from '../../core/controls/compact-switch.tsx';
import { Select } from '../../core/controls/select.tsx';
import { BrowserProfileSelect } from './browser-profile-select.tsx';
import { type ImportChoice, type LoadImportSources, useImportChoice } from './import-choice.ts';
import { emailVerificationJob, type SetupJob } from './setup-jobs.ts';

/** Checks the answers and gives what is to be done; null when one has to be corrected first. */
export type PrepareSetup = () => Promise<readonly SetupJob[] | null>;

export interface BrowserSetupProps {
  readonly loadImportSources: LoadImportSources;
  readonly loadAccount?: (() => Promise<AccountStatus | null>) | undefined;
  readonly requestVerification?: ((email: string) => Promise<SentVerification>) | undefined;
  /** Fails with words fit to show. */
  readonly claimReferral?: ((code: string) => Promise<unknown>) | undefined;
  readonly onImportSelectionChange: (isPlanned: boolean) => void;
  /** Empty without an answer. */
  readonly discoverySource: string;
  readonly onDiscoverySourceChange: (source: string) => void;
  readonly prepare: RefObject<PrepareSetup | null>;
  /** Enter in a field. */
  readonly onSubmit: () => unknown;
}

const POINTS: readonly (readonly [Icon: LucideIcon, title: string, text: string])[] = [
  [
    Sparkles,
    'Ask questions and take action',
    'Ask about the current page or get things done by voice or text.',
  ],
  [
    Blocks,
    'Connect your apps and tools',
    'Connect your apps and MCP tools. You choose what they can access.',
  ],
  [
    Workflow,
    'Organize and automate',
    'Keep tabs and apps together in Spaces. Use Agents for tasks you do often.',
  ],
  [
    LockKeyhole,
    'Built around your privacy',
    'Your history, bookmarks and saved passwords stay on this device. When you ask AI for help, only relevant context is shared with the AI service.',
  ],
];
const ACCOUNT_REFRESH_MS = 5000;
const INVITATION_CODE = /^[\w-]{1,512}$/;

/** The questions of the welcome, each of which may be left unanswered. */
export function OnboardingBrowserSetup(props: BrowserSetupProps) {
  const { requestVerification, claimReferral, onImportSelectionChange, prepare } = props;
  const heading = useRef<HTMLHeadingElement>(null);
  const choice = useImportChoice(props.loadImportSources);
  const email = useEmail(props.loadAccount, choice);
  const invitation = useInvitation(claimReferral);

  useEffect(() => heading.current?.focus({ preventScroll: true }), []);
  useEffect(() => onImportSelectionChange(choice.isPlanned), [choice.isPlanned]);

  prepare.current = async () => {
    if (!email.check() || !(await invitation.claim())) return null;
    const address = email.toVerify();
    const verification =
      address && requestVerification ? [emailVerificationJob(address, requestVerification)] : [];
    return [...choice.jobs(), ...verification];
  };

  function submitOnEnter({ key, isComposing }: KeyboardEvent): void {
    if (key === 'Enter' && !isComposing) props.onSubmit();
  }

  return (
    <div className="setup-step">
      <aside className="setup-welcome" aria-label="Browser setup">
        <h2 ref={heading} tabIndex={-1}>
          {brandText('Welcome to {{BRAND_NAME}}.')}
        </h2>
        <p>
          Your <strong>everyday browser</strong>, with <strong>AI built in</strong>.
        </p>
        <ul>
          {POINTS.map(([Icon, title, text]) => (
            <li key={title}>
              <Icon aria-hidden="true" />
              <div>
                <strong>{title}</strong>
                <p>{text}</p>
              </div>
            </li>
          ))}
        </ul>
      </aside>
      <div className="setup-questions">
        <ImportSection choice={choice} />
        <EmailSection email={email} onKeyDown={submitOnEnter} />
        <InvitationSection invitation={invitation} onKeyDown={submitOnEnter} />
        <section className="setup-section">
          <label className="setup-label" htmlFor="onboarding-discovery-source">
            {brandText('How did you hear about {{BRAND_NAME}}? ')}
            <span className="pill">Optional</span>
          </label>
          <Select
            id="onboarding-discovery-source"
            value={props.discoverySource}
            onChange={({ currentTarget }) => props.onDiscoverySourceChange(currentTarget.value)}
          >
            <option value="">Select an option</option>
            {ONBOARDING_DISCOVERY_SOURCES.map(({ value, label }) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </Select>
        </section>
      </div>
    </div>
  );
}

function ImportSection({ choice }: { readonly choice: ImportChoice }) {
  const { importable, selected, areAllImported, isSwitchedOn } = choice;
  const severalProfiles = selected.filter(({ ready }) => ready.profiles.length > 1);
  const bringsPasswords = selected.some(
    ({ source, ready }) => ready.passwordImportAvailable && source.passwordAutoImportAvailable,
  );
  const offer = bringsPasswords
    ? 'Bring your bookmarks, tabs, and saved passwords. Your current browser stays unchanged.'
    : 'Bring your bookmarks and open tabs. Keep your current browser.';
  const nothing = choice.isLooking ? 'Looking for browsers…' : choice.message;
  if (importable.length === 0 && !areAllImported && !nothing) return null;
  return (
    <section className="setup-section">
      <header>
        <h3>Import browser data</h3>
        {importable.length > 0 && (
          <CompactSwitch
            role="switch"
            label="Import browser data"
            checked={isSwitchedOn}
            onChange={choice.setSwitchedOn}
          />
        )}
        {areAllImported && <span className="pill is-complete">✓ Imported</span>}
      </header>
      <p>{areAllImported ? 'Your imported bookmarks are available in Bookmarks.' : offer}</p>
      {importable.length === 0 && !areAllImported && (
        <p role="status" className="setup-status">
          {nothing}
        </p>
      )}
      {importable.length > 0 && (
        <div className="setup-fields" hidden={!isSwitchedOn} inert={!isSwitchedOn}>
          <BrowserProfileSelect
            label="Browsers"
            options={choice.options}
            selectedIds={selected.map(({ source }) => source.id)}
            onChange={choice.select}
          />
          {severalProfiles.length > 0 && (
            <details open>
              <summary>Choose browser profiles</summary>
              {severalProfiles.map(({ source, ready, profileId }) => (
                <ChromeProfilePicker
                  key={source.id}
                  label={`${source.label} profile`}
                  selectId={`onboarding-import-select-${source.id}`}
                  profiles={ready.profiles}
                  selectedId={profileId}
                  onChange={(id) => choice.chooseProfile(source.id, id)}
                />
              ))}
            </details>
          )}
          {selected.map(
            ({ source, ready }) =>
              ready.passwordImportAvailable &&
              source.passwordIntro && <small key={source.id}>{source.passwordIntro}</small>,
          )}
        </div>
      )}
    </section>
  );
}

function useEmail(loadAccount: BrowserSetupProps['loadAccount'], { isOn, selected }: ImportChoice) {
  const field = useRef<HTMLInputElement>(null);
  const [account, setAccount] = useState<AccountStatus | null>(null);
  /** Null until the person types. */
  const [typed, setTyped] = useState<string | null>(null);
  const [error, setError] = useState('');

  useEffect(() => {
    if (!loadAccount) return;
    const leaving = new AbortController();
    const refresh = () =>
      loadAccount().then(
        (found) => found && !leaving.signal.aborted && setAccount(found),
        () => {},
      );
    const timer = setInterval(() => !document.hidden && refresh(), ACCOUNT_REFRESH_MS);
    window.addEventListener('focus', refresh, { signal: leaving.signal });
    void refresh();
    return () => {
      leaving.abort();
      clearInterval(timer);
    };
  }, [loadAccount]);

  const { primaryEmail = '', candidateEmail = '', recoveryRequired = false } = account ?? {};
  const isVerified = Boolean(account?.verified && primaryEmail && !recoveryRequired);
  const offered = selected
    .map(({ ready, profileId }) => ready.profiles.find(({ id }) => id === profileId)?.email.trim() ?? '')
    .find(isEmailAddress);
  const known =
    isVerified || recoveryRequired ? primaryEmail || candidateEmail : candidateEmail || primaryEmail;
  const isFixed = isVerified || recoveryRequired;
  const initial = (known || (!isFixed && isOn && offered) || '').trim();
  const value = isVerified ? (primaryEmail ?? '') : (typed ?? initial);

  useEffect(() => setError(''), [initial]);

  return {
    field,
    value,
    error,
    isVerified,
    isRecovering: recoveryRequired,
    isDisabled: recoveryRequired && initial !== '',
    type(text: string) {
      setTyped(text);
      setError('');
    },
    check(): boolean {
      const isWrong = !isFixed && value.trim() !== '' && field.current?.checkValidity() === false;
      if (isWrong) {
        setError('Enter a valid email address.');
        field.current?.focus();
      }
      return !isWrong;
    },
    toVerify: () => (isFixed ? '' : value.trim()),
  };
}

interface FieldKeys {
  readonly onKeyDown: (event: KeyboardEvent) => void;
}

function EmailSection({ email, onKeyDown }: FieldKeys & { readonly email: ReturnType<typeof useEmail> }) {
  const hint = email.isRecovering
    ? 'Restore your account access in Settings after you start browsing.'
    : email.isVerified
      ? 'Your email is verified.'
      : 'You’ll get a verification link when you start browsing. You can change or remove this address.';
  return (
    <section className="setup-section">
      <label className="setup-label" htmlFor="onboarding-email">
        {'Email address '}
        <span className={email.isVerified ? 'pill is-complete' : 'pill'}>
          {email.isVerified ? 'Verified' : 'Optional'}
        </span>
      </label>
      <input
        ref={email.field}
        id="onboarding-email"
        className="ui-field"
        type="email"
        pattern={EMAIL_PATTERN}
        autoComplete="email"
        placeholder="you@example.com"
        value={email.value}
        readOnly={email.isVerified}
        disabled={email.isDisabled}
        aria-describedby="onboarding-email-hint"
        aria-invalid={email.error !== ''}
        onInput={({ currentTarget }) => email.type(currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      <small id="onboarding-email-hint">{hint}</small>
      <FieldError text={email.error} />
    </section>
  );
}

function useInvitation(claimReferral: BrowserSetupProps['claimReferral']) {
  const field = useRef<HTMLInputElement>(null);
  const [code, setCode] = useState('');
  const [error, setError] = useState('');

  function refuse(message: string): false {
    setError(message);
    field.current?.focus();
    return false;
  }

  return {
    field,
    code,
    error,
    type(text: string) {
      setCode(text);
      setError('');
    },
    /** Redeems the invitation code. False when the person has to look at it again. */
    async claim(): Promise<boolean> {
      const given = code.trim();
      if (!given) return true;
      if (!INVITATION_CODE.test(given))
        return refuse('Enter the invitation code shown on your invitation link.');
      try {
        await claimReferral?.(given);
        return true;
      } catch (failure) {
        return refuse(
          errorMessage(failure) || 'Could not activate this invitation. Check the code and try again.',
        );
      }
    },
  };
}

function InvitationSection({
  invitation,
  onKeyDown,
}: FieldKeys & { readonly invitation: ReturnType<typeof useInvitation> }) {
  const { field, code, error, type } = invitation;
  function onToggle({ currentTarget: details }: { readonly currentTarget: HTMLDetailsElement }): void {
    if (!details.open) return;
    field.current?.focus({ preventScroll: true });
    requestAnimationFrame(() => details.scrollIntoView({ block: 'nearest' }));
  }
  return (
    <details className="setup-section" onToggle={onToggle}>
      <summary>Have an invitation code?</summary>
      <label className="visually-hidden" htmlFor="onboarding-invitation">
        Invitation code
      </label>
      <input
        ref={field}
        id="onboarding-invitation"
        className="ui-field"
        autoComplete="off"
        spellcheck={false}
        placeholder="Enter invitation code"
        value={code}
        aria-describedby="onboarding-invitation-hint"
        aria-invalid={error !== ''}
        onInput={({ currentTarget }) => type(currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      <small id="onboarding-invitation-hint">
        Activate your invitation to receive 200 AI credits. The person who invited you receives 200 too.
        Credits are valid this month.
      </small>
      <FieldError text={error} />
    </details>
  );
}

/** Scrolls a message into sight. It comes below a field that may stand at the lower edge. */
const bringIntoView = (line: HTMLElement | null) => line?.scrollIntoView?.({ block: 'center' });

function FieldError({ text }: { readonly text: string }) {
  return text ? (
    <small ref={bringIntoView} role="alert" className="setup-error">
      {text}
    </small>
  ) : null;
}
