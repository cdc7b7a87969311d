// The first-run guide: signing in to Google, bringing Chrome's data over, and a first task. It leads in whoever opens
// a page without the welcome dialog.
import { ShieldCheck } from 'lucide-preact';
import { useEffect, useMemo, useRef, useState } from 'preact/hooks';
import type { ImportableProfile } from '#shared/browser-import/contract.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type {
  OnboardingGuideFeature,
  OnboardingGuideProperties,
} from '../../contracts/onboarding/first-run.ts';
import { ChromeProfilePicker } from '../browser-import/contract.ts';
import { brandText } from '../core/brand-text.ts';
import { BrandMark } from '../core/controls/brand-mark.tsx';
import { Button } from '../core/controls/button.tsx';
import { useModal } from '../core/modal.ts';
import { mountStore } from '../core/mount.tsx';
import './guide.css';

interface GuideState {
  readonly properties: OnboardingGuideProperties | null;
  /** Each opening gets a card of its own. */
  readonly opening: number;
}

export function createOnboardingGuide(): OnboardingGuideFeature {
  let continueAfterSignIn: (() => boolean) | undefined;
  let isDisposed = false;
  const guide = mountStore<GuideState>(
    'onboarding-guide-root',
    { properties: null, opening: 0 },
    ({ properties, opening }) => (
      <section id="onboarding-guide" className="orvan-dialog" hidden={!properties}>
        {properties && (
          <OnboardingGuideCard
            key={opening}
            {...properties}
            register={(callback) => {
              continueAfterSignIn = callback;
            }}
          />
        )}
      </section>
    ),
  );

  function close(): void {
    continueAfterSignIn = undefined;
    guide.patch({ properties: null });
  }

  return {
    open(properties) {
      if (!isDisposed) guide.replace({ properties, opening: guide.snapshot().opening + 1 });
    },
    completeConnection: () => continueAfterSignIn?.() ?? false,
    close,
    dispose() {
      close();
      isDisposed = true;
    },
  };
}

type Step = 'connect' | 'import' | 'task';

interface Chrome {
  readonly profiles: readonly ImportableProfile[];
  readonly profileId: string;
  readonly hasPasswords: boolean;
}

const CHECKING = 'Checking for an existing Google session…';
const CONNECT_TITLE = 'Connect Google to get started';
const NO_CHROME: Chrome = { profiles: [], profileId: '', hasPasswords: false };

type CardProps = OnboardingGuideProperties & {
  readonly register: (continueAfterSignIn: () => boolean) => void;
};

function OnboardingGuideCard(props: CardProps) {
  const { requiresConnection, requiresImport, starters, onComplete } = props;
  const first: Step = requiresConnection ? 'connect' : requiresImport ? 'import' : 'task';
  const requests = useMemo(createEpoch, []);
  const main = useRef<HTMLButtonElement>(null);
  const box = useRef<HTMLTextAreaElement>(null);
  useModal(main);
  const [step, setStep] = useState<Step>(first);
  const [status, setStatus] = useState(first === 'connect' ? CHECKING : '');
  const [action, setAction] = useState({ label: 'Continue with Google', isBusy: false });
  const [isSigningIn, setSigningIn] = useState(false);
  const [isWanted, setWanted] = useState(true);
  const [isImporting, setImporting] = useState(false);
  const [isFinished, setFinished] = useState(false);
  const [chrome, setChrome] = useState(NO_CHROME);
  const [command, setCommand] = useState('');

  function offer(label: string, text: string): void {
    setStatus(text);
    setAction({ label, isBusy: false });
    queueMicrotask(() => main.current?.focus());
  }

  function showTask(): void {
    requests.begin();
    if (onComplete) {
      onComplete();
      return;
    }
    const starter = starters.find((one) => one.default) ?? starters[0];
    setCommand((typed) => (typed.trim() ? typed : (starter?.command.trim() ?? '')));
    setStep('task');
    offer('Start task', '');
  }

  const goOn = () => (requiresImport ? void showImport() : showTask());

  async function checkConnection(text: string): Promise<void> {
    const isLatest = requests.begin();
    setStatus(text);
    setAction((now) => ({ ...now, isBusy: true }));
    const isConnected = await props.checkConnection?.().catch(() => false);
    if (!isLatest()) return;
    if (isConnected) return goOn();
    setSigningIn(false);
    offer(
      'Open Google sign-in',
      brandText('Sign in with Google to continue, or explore {{BRAND_NAME}} on your own.'),
    );
  }

  async function signIn(): Promise<void> {
    const isLatest = requests.begin();
    setStatus('Opening Google sign-in…');
    setAction((now) => ({ ...now, isBusy: true }));
    const isOpen = await props.startConnection?.().catch(() => false);
    if (!isLatest()) return;
    if (!isOpen) return offer('Open Google sign-in', 'Google sign-in could not be opened. Try again.');
    setSigningIn(true);
    offer(
      'Check sign-in status',
      brandText('A Google sign-in window is open. Finish there; {{BRAND_NAME}} will continue automatically.'),
    );
  }

  async function showImport(): Promise<void> {
    const isLatest = requests.begin();
    setStep('import');
    setFinished(false);
    setStatus('Checking for Chrome profiles…');
    setAction({ label: 'Checking Chrome…', isBusy: true });
    try {
      const ready = await props.loadImport?.();
      if (!isLatest()) return;
      setChrome({
        profiles: ready?.profiles ?? [],
        profileId: ready?.selectedProfileId ?? '',
        hasPasswords: ready?.passwordImportAvailable === true,
      });
      const isOver = ready?.completed === true || ready?.canImport === false;
      if (isOver && !onComplete) return showTask();
      setFinished(isOver);
      if (ready?.canImport === false) setWanted(false);
      offer(
        onComplete ? 'Finish setup' : 'Import from Chrome',
        ready?.message || 'Chrome is ready to import.',
      );
    } catch (error) {
      if (!isLatest()) return;
      setFinished(true);
      offer('Continue', errorMessage(error) || 'Chrome import is unavailable. You can continue.');
    }
  }

  async function runImport(): Promise<void> {
    if (!isWanted || isFinished) return showTask();
    const isLatest = requests.begin();
    setImporting(true);
    setStatus('Importing bookmarks and app links locally…');
    setAction({ label: 'Importing…', isBusy: true });
    const result = await props
      .startImport?.({
        browserId: 'chrome',
        profileId: chrome.profileId,
        includePasswords: chrome.hasPasswords,
      })
      .catch((error) => ({ ok: false, message: errorMessage(error), passwordImportIncomplete: false }));
    if (!isLatest()) return;
    setImporting(false);
    if (!result?.ok) return offer('Try again', result?.message || 'Chrome import could not be completed.');
    if (!result.passwordImportIncomplete) return showTask();
    setFinished(true);
    offer('Continue', result.message);
  }

  function startTask(): void {
    const text = command.trim();
    if (text) void props.startTask(text);
    else box.current?.focus();
  }

  useEffect(() => {
    props.register(() => {
      goOn();
      return true;
    });
    if (requiresConnection) void checkConnection(CHECKING);
    else goOn();
    return () => void requests.begin();
  }, []);

  const checkSignIn = () => checkConnection('Checking your Google session…');
  const act = { connect: isSigningIn ? checkSignIn : signIn, import: runImport, task: startTask }[step];
  const [title, intro] = headingOf(step, onComplete !== undefined);
  const leave = step === 'task' ? 'Skip first task' : onComplete ? 'Skip for now' : 'Explore on my own';
  return (
    <div
      role="dialog"
      aria-modal="true"
      aria-labelledby="onboarding-guide-title"
      aria-describedby="onboarding-guide-intro"
      className="dialog-card guide-card"
    >
      <header>
        <BrandMark size={28} />
        <p className="dialog-eyebrow">Browser setup</p>
        <h2 id="onboarding-guide-title">{title}</h2>
        <p id="onboarding-guide-intro">{brandText(intro)}</p>
      </header>
      {step === 'connect' && (
        <div>
          <strong>Google apps</strong>
          <p>
            {brandText(
              'A separate Google sign-in window will open. Your password stays with Google, and {{BRAND_NAME}} only uses the signed-in browser session when a task needs it.',
            )}
          </p>
        </div>
      )}
      {step === 'import' && (
        <ChromeStep
          chrome={chrome}
          isWanted={isWanted}
          isImporting={isImporting}
          onWant={setWanted}
          onChoose={(profileId) => setChrome({ ...chrome, profileId })}
        />
      )}
      {step === 'task' && (
        <div className="guide-task">
          <label htmlFor="onboarding-task">{brandText('What should {{BRAND_NAME}} do?')}</label>
          <textarea
            ref={box}
            id="onboarding-task"
            className="ui-field"
            rows={4}
            autoComplete="off"
            placeholder="Describe the outcome in your own words"
            value={command}
            onInput={({ currentTarget }) => setCommand(currentTarget.value)}
          />
          <h3>Try one to see the flow</h3>
          <fieldset aria-label="First task examples">
            {starters.map((starter) => (
              <Button
                key={starter.command}
                aria-pressed={command.trim() === starter.command}
                onClick={() => setCommand(starter.command)}
              >
                <small>{starter.label}</small> {starter.title} <q>{starter.command}</q>
              </Button>
            ))}
          </fieldset>
          <p>
            <ShieldCheck size={14} aria-hidden="true" />{' '}
            {brandText('{{BRAND_NAME}} asks before it sends, posts, schedules, or submits.')}
          </p>
        </div>
      )}
      <p role="status">{status}</p>
      <div className="ui-actions">
        <Button onClick={props.onClose}>{leave}</Button>
        {step === 'import' && !onComplete && (
          <Button disabled={isImporting} onClick={showTask}>
            Skip for now
          </Button>
        )}
        <Button ref={main} variant="primary" disabled={action.isBusy} onClick={() => void act()}>
          {action.label}
        </Button>
      </div>
    </div>
  );
}

function headingOf(step: Step, endsWithImport: boolean): readonly [title: string, intro: string] {
  if (step === 'connect')
    return [
      CONNECT_TITLE,
      'Sign in once so {{BRAND_NAME}} can work in Gmail, Calendar, and other Google apps using your browser session.',
    ];
  if (step === 'import')
    return [
      endsWithImport ? 'Make yourself at home' : 'Bring your Chrome setup',
      'Keep your bookmarks and favorite sites close. You can do this anytime.',
    ];
  return [
    'Start with one task',
    'Choose something for {{BRAND_NAME}} to do in one of your apps, or write your own.',
  ];
}

function ChromeStep(props: {
  readonly chrome: Chrome;
  readonly isWanted: boolean;
  readonly isImporting: boolean;
  readonly onWant: (isWanted: boolean) => void;
  readonly onChoose: (profileId: string) => void;
}) {
  const { chrome, isWanted, isImporting, onWant, onChoose } = props;
  const [offer, note] = chrome.hasPasswords
    ? [
        'Bring over bookmarks, saved passwords, and frequently visited sites. macOS will ask you to confirm password access.',
        'Passwords stay encrypted on this device. Cookies, signed-in sessions, and passkeys stay in Chrome.',
      ]
    : [
        'Bring over bookmarks and use local visit counts to add your most-used sites to Apps.',
        'Cookies, signed-in sessions, and passkeys stay in Chrome. Import passwords separately in Preferences → Password Manager.',
      ];
  return (
    <div className="guide-import">
      <label>
        <input
          type="checkbox"
          checked={isWanted}
          disabled={isImporting}
          onChange={({ currentTarget }) => onWant(currentTarget.checked)}
        />{' '}
        <strong>Import from Chrome</strong>
      </label>
      <p>{offer}</p>
      {chrome.profiles.length > 0 && (
        <ChromeProfilePicker
          profiles={chrome.profiles}
          selectedId={chrome.profileId}
          selectId="onboarding-import-select"
          disabled={!isWanted || isImporting}
          onChange={onChoose}
        />
      )}
      <small>{note}</small>
    </div>
  );
}
