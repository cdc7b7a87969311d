import { Keyboard, LifeBuoy } from 'lucide-preact';
import { useEffect } from 'preact/hooks';
import { BRAND_NAME, brand } from '#shared/brand-config.ts';
import { shortcutText } from '../../page/utilities/platform.ts';
import { Button } from '../core/controls/button.tsx';
import { useObservableStore } from '../core/observable-store.ts';
import { accountState } from './account/account-identity.ts';
import { AccountCard, SessionRecoveryCard } from './cards/account-cards.tsx';
import { AskLayoutSetting, SidebarPositionSetting, ThemeSetting } from './cards/appearance-cards.tsx';
import { ApplicationCard } from './cards/application-card.tsx';
import { PasswordsCard } from './cards/passwords-card.tsx';
import {
  ApprovalDurationCard,
  BetaFeaturesCard,
  BrowsingTimeCard,
  DiagnosticsCard,
} from './cards/privacy-cards.tsx';
import { PreferencesPageHeader, SettingCard } from './cards/setting-card.tsx';
import { DefaultBrowserSetting, LaunchAtLoginSetting, NotificationsCard } from './cards/system-cards.tsx';
import { DictationCard, WakeWordCard } from './cards/voice-cards.tsx';
import { feedbackDialog, NO_SUPPORT } from './feedback/feedback-form.ts';
import { settingsState } from './settings-state.ts';

const SECTIONS = {
  preferences: {
    title: 'App preferences',
    description: `Manage how ${BRAND_NAME} works on this device.`,
    cards: [
      SessionRecoveryCard,
      DefaultBrowserSetting,
      NotificationsCard,
      LaunchAtLoginSetting,
      BetaFeaturesCard,
      DiagnosticsCard,
      BrowsingTimeCard,
      DictationCard,
      WakeWordCard,
      PasswordsCard,
      ApprovalDurationCard,
      ApplicationCard,
    ],
  },
  account: {
    title: 'Account access',
    description: `Verify your email to manage your ${BRAND_NAME} account online.`,
    cards: [AccountCard, ApplicationCard],
  },
  appearance: {
    title: 'Appearance',
    description: 'Choose your theme, sidebar position, and how Ask appears while you browse.',
    cards: [ThemeSetting, SidebarPositionSetting, AskLayoutSetting],
  },
};

const RESTORE_ACCESS = `Restore your account access to use ${BRAND_NAME} online.`;
const LOCAL_ACCOUNT = `Your ${BRAND_NAME} account is on this device only.`;

/** The cards of the section that is shown. Each reads its own state when it appears. */
export function SettingsPanel() {
  const { route, section } = useObservableStore(settingsState);
  const { account, isLocal } = useObservableStore(accountState);
  useEffect(() => {
    if (section === 'voice') document.getElementById('voice-settings')?.scrollIntoView({ block: 'center' });
  }, [section]);
  if (route !== 'preferences' && route !== 'appearance') return null;
  const name = route === 'preferences' && section === 'account' ? 'account' : route;
  const { title, description, cards } = SECTIONS[name];
  const isInterrupted = name === 'account' && account?.recoveryRequired === true;
  const told = name === 'account' && isLocal ? LOCAL_ACCOUNT : description;
  return (
    <div key={name} id="settings-panel" className="settings-stack">
      <PreferencesPageHeader title={title} description={isInterrupted ? RESTORE_ACCESS : told} />
      {Object.entries(cards).map(([place, Card]) => (
        <Card key={place} />
      ))}
    </div>
  );
}

const KEYS: readonly (readonly [what: string, key: () => string])[] = [
  ['Open the menu', () => 'F10'],
  ['Go to the address box', () => shortcutText('L')],
  ['Open a new tab', () => shortcutText('T')],
  ['Search your tabs', () => shortcutText('A', { shift: true })],
  ['Start a new task', () => shortcutText('N')],
  ['Find in page', () => shortcutText('F')],
];

/** The keys that help most, and the way to the makers. */
export function HelpPage() {
  const { route } = useObservableStore(settingsState);
  const { isLocal } = useObservableStore(accountState);
  if (route !== 'help') return null;
  return (
    <div className="settings-stack">
      <PreferencesPageHeader title="Help & support" description={`Get help or contact ${BRAND_NAME}.`} />
      <SettingCard
        icon={Keyboard}
        title="Keys"
        text="The menu shows the keys of everything in it."
        below={
          <dl className="help-keys">
            {KEYS.map(([what, key]) => (
              <div key={what}>
                <dt>{what}</dt>
                <dd>
                  <kbd>{key()}</kbd>
                </dd>
              </div>
            ))}
          </dl>
        }
      />
      <SettingCard
        icon={LifeBuoy}
        title="Send us a message"
        text={
          isLocal ? NO_SUPPORT : `Tell us what you need or what went wrong. It goes to ${brand.supportEmail}.`
        }
      >
        <Button variant="primary" onClick={() => feedbackDialog.open({ taskFeedback: true })}>
          Send feedback
        </Button>
      </SettingCard>
    </div>
  );
}
