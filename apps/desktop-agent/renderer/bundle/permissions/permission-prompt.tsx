import { Bell, Camera, Cookie, type LucideIcon, MapPin, Mic, ScreenShare, Shield, X } from 'lucide-preact';
import type { PermissionQuestion } from '#shared/permissions/contract.ts';
import type { PromptDecision } from '#shared/permissions/decisions.ts';

export const TITLE = 'browser-notification-permission-title';
export const STATUS = 'browser-notification-permission-status';
export const PROMPT_ORIGIN = 'browser-permission-prompt-origin';

const ICONS: Partial<Record<string, LucideIcon>> = {
  notifications: Bell,
  geolocation: MapPin,
  microphone: Mic,
  camera: Camera,
  cookies: Cookie,
  'display-capture': ScreenShare,
};

interface Wording {
  readonly label: string;
  readonly title: string;
  readonly status: string;
  readonly choices: readonly (readonly [PromptDecision, string])[];
  readonly primary: PromptDecision;
  /** May be empty. */
  readonly note: string;
}

/** The words of questions that are about no lasting permission of the site. */
const OWN_WORDINGS: Partial<Record<string, Omit<Wording, 'label' | 'primary'>>> = {
  'display-capture': {
    title: 'Share your screen?',
    status: 'Choose a window or screen next. Access is for this request only.',
    choices: [
      ['denied', 'Cancel'],
      ['granted', 'Continue'],
    ],
    note: '',
  },
  cookies: {
    title: 'Allow cookies for this site?',
    status: 'Some features may not work while cookies are blocked.',
    choices: [
      ['granted', 'Allow cookies'],
      ['default', 'Not now'],
    ],
    note: 'You can change this in site settings.',
  },
};

export const hostOrThisSite = (url: string) => URL.parse(url)?.host || 'this site';

export function PermissionIcon({ kind }: { readonly kind: string }) {
  const Icon = ICONS[kind] ?? Shield;
  return <Icon size={18} aria-hidden="true" />;
}

export function wordingOf({ permission: kind, label: given, description }: PermissionQuestion): Wording {
  const labels: Partial<Record<string, string>> = {
    geolocation: 'Location',
    notifications: 'Notifications',
    cookies: 'Cookie',
  };
  const label = given || labels[kind] || 'Site access';
  const wish = description || (kind === 'geolocation' ? 'know your location' : 'send notifications');
  const words = {
    label: `${kind === 'notifications' ? 'Notification' : label} permission`,
    title: `Allow ${label.toLowerCase()}?`,
    status: `This site wants to ${wish}.`,
  };
  const own = OWN_WORDINGS[kind];
  if (own) return { ...words, ...own, primary: 'granted' };
  if (['geolocation', 'microphone', 'camera'].includes(kind))
    return {
      ...words,
      choices: [
        ['once', 'Allow this time'],
        ['granted', 'Allow while visiting the site'],
        ['denied', 'Never allow'],
      ],
      primary: 'once',
      note: 'You can change access anytime in site settings.',
    };
  return {
    ...words,
    choices: [
      ['denied', 'Don’t allow'],
      ['granted', 'Allow'],
    ],
    primary: 'granted',
    note: 'You can manage permissions in site settings.',
  };
}

export function PermissionPrompt({
  question,
  answer,
}: {
  readonly question: PermissionQuestion;
  readonly answer: (decision: PromptDecision) => void;
}) {
  const { title, status, choices, primary, note } = wordingOf(question);
  const { origin, permission, embeddingOrigin, filePath } = question;
  return (
    <div className="permission-prompt">
      <div className="permission-prompt-header">
        <span id={PROMPT_ORIGIN}>{hostOrThisSite(origin)}</span>
        <button
          type="button"
          className="ui-icon-button"
          aria-label="Dismiss permission request"
          onClick={() => answer('default')}
        >
          <X size={16} aria-hidden="true" />
        </button>
      </div>
      <div className="permission-prompt-question">
        <span className="ui-icon-tile ui-icon-tile--accent">
          <PermissionIcon kind={permission} />
        </span>
        <div>
          <strong id={TITLE}>{title}</strong>
          <p id={STATUS}>{status}</p>
          {embeddingOrigin && <p>Requested from content embedded in {hostOrThisSite(embeddingOrigin)}.</p>}
          {filePath && <p>{filePath}</p>}
        </div>
      </div>
      <div className="permission-prompt-choices" data-stacked={choices.length > 2}>
        {choices.map(([decision, text]) => (
          <button
            key={decision}
            type="button"
            className={`ui-button ui-button--${decision === primary ? 'primary' : 'secondary'}`}
            data-notification-decision={decision}
            onClick={() => answer(decision)}
          >
            {text}
          </button>
        ))}
      </div>
      {note && <small>{note}</small>}
    </div>
  );
}
