import {
  Bot,
  CircleUser,
  Clock,
  FileText,
  Import,
  KeyRound,
  LifeBuoy,
  type LucideIcon,
  NotebookPen,
  Palette,
  Plug,
  ScrollText,
  Settings,
  UserPlus,
  Workflow,
} from 'lucide-preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { PreferencesRoute } from '#shared/tabs/internal-documents.ts';
import { hasOwnTab } from '#shared/tabs/internal-documents.ts';
import type { ProfileMenuItem } from '../../contracts/settings/contract.ts';
import { classNames } from '../core/controls/class-names.ts';
import { useObservableStore } from '../core/observable-store.ts';
import { besideSidebar } from '../core/popover/beside-sidebar.ts';
import { Popover } from '../core/popover/popover.tsx';
import { SurfaceButton } from '../core/surface-button.tsx';
import { SurfaceElement } from '../core/surface-element.tsx';
import { useWorkspaceView } from '../core/workspace-view.ts';
import { accountState, verifiedEmail } from './account/account-identity.ts';
import { settingsState } from './settings-state.ts';

/** An item without a route, Account apart, is hidden until its area shows and hears it on the surface. */
type Item = readonly [
  id: ProfileMenuItem,
  label: string,
  detail: string,
  icon: LucideIcon,
  route?: PreferencesRoute,
];

type OpenRoute = (route: PreferencesRoute | 'account') => void;

const ACCOUNT = 'profile-account';
const PASSWORDS = 'profile-passwords';

const GROUPS: readonly { readonly label?: string; readonly items: readonly Item[] }[] = [
  {
    items: [
      ['profile-settings', 'Preferences', 'Browser, app, and automation settings', Settings, 'preferences'],
      ['profile-appearance', 'Appearance', 'Theme and Ask layout', Palette, 'appearance'],
      ['profile-documents', 'Documents', 'Resumes and personal files', FileText, 'documents'],
      [PASSWORDS, 'Password Manager', 'Saved sign-ins on this device', KeyRound],
    ],
  },
  {
    items: [
      [ACCOUNT, 'Account', 'Billing and account support', CircleUser],
      ['profile-invite-friends', 'Invite friends', 'Share your personal link', UserPlus],
    ],
  },
  {
    label: 'Set up',
    items: [
      [
        'profile-chrome-import',
        'Import browser data',
        'Bookmarks and history from other browsers',
        Import,
        'import',
      ],
    ],
  },
  {
    label: 'Capabilities',
    items: [
      ['profile-agents', 'Agents', 'Specialists for focused outcomes', Bot, 'agents'],
      ['profile-workflows', 'Automations', 'Reusable workflows', Workflow, 'automations'],
      ['profile-integrations', 'Connections', `Services ${BRAND_NAME} can use`, Plug, 'connections'],
    ],
  },
  {
    label: 'Activity & privacy',
    items: [
      ['profile-audit', 'Activity log', 'Recent local actions', ScrollText, 'activity'],
      ['profile-notes', 'Meeting notes', 'Transcripts and summaries', NotebookPen],
      ['profile-insights', 'Browsing time', 'Time spent per site', Clock, 'insights'],
    ],
  },
  {
    items: [
      ['profile-send-feedback', 'Help & support', `Get help or contact ${BRAND_NAME}`, LifeBuoy, 'help'],
    ],
  },
];

/** The column beside the Preferences pages. */
export function PreferencesNavigation() {
  const { route, section } = useObservableStore(settingsState);
  const column = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (!column.current) return;
    const showCurrent = () =>
      column.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
    showCurrent();
    // Entries that are offered later push it down.
    const growth = new ResizeObserver(showCurrent);
    for (const group of column.current.children) growth.observe(group);
    return () => growth.disconnect();
  }, [route, section]);
  if (!route || hasOwnTab(route)) return null;
  return (
    <nav ref={column} className="profile-menu is-column" aria-label="Profile and Preferences navigation">
      <Destinations />
    </nav>
  );
}

/** The column of Preferences in the Password Manager, a page apart that can only ask its host for the others. */
export function PasswordManagerNavigation({ openRoute }: { readonly openRoute: OpenRoute }) {
  return (
    <nav className="profile-menu is-column" aria-label="Profile and Preferences navigation">
      <Destinations openFromPasswords={openRoute} />
    </nav>
  );
}

/** The menu of the sidebar's profile button, with the destinations of Preferences. */
export function ProfileMenu() {
  const { actions } = useObservableStore(settingsState);
  const open = useWorkspaceView().controlCenterMode === 'popover';
  return (
    <Popover
      id="profile-menu"
      className="profile-menu"
      role="menu"
      aria-label="Profile and Preferences navigation"
      open={open}
      anchor="profile-menu-button"
      placement={besideSidebar()}
      onDismiss={() => actions?.closeProfileMenu()}
      onShown={() =>
        document.querySelector<HTMLElement>('#profile-menu button')?.focus({ preventScroll: true })
      }
    >
      {open && <Destinations itemRole="menuitem" />}
    </Popover>
  );
}

function Destinations({
  openFromPasswords,
  itemRole,
}: {
  readonly openFromPasswords?: OpenRoute;
  readonly itemRole?: 'menuitem';
}) {
  const { route: shown, section, actions } = useObservableStore(settingsState);
  const { account } = useObservableStore(accountState);

  function item([id, label, detail, Icon, route]: Item) {
    const isOffered = route || id === ACCOUNT || (openFromPasswords && id === PASSWORDS);
    const activeId = openFromPasswords ? PASSWORDS : section === 'account' ? ACCOUNT : undefined;
    const isActive = activeId ? id === activeId : route === shown;
    function choose(): void {
      actions?.closeProfileMenu();
      if (route) (openFromPasswords ?? actions?.openRoute)?.(route);
      else if (id === ACCOUNT && openFromPasswords) openFromPasswords('account');
      else if (id === ACCOUNT) actions?.openAccount();
    }
    return (
      <SurfaceButton
        key={id}
        surface="control-center"
        id={id}
        role={itemRole}
        className={classNames('ui-menu-item', isActive && 'is-active')}
        aria-current={isActive ? 'page' : undefined}
        // In a narrow window only the icon is seen.
        title={`${label}: ${detail}`}
        hidden={!isOffered}
        onClick={choose}
      >
        <Icon aria-hidden="true" />
        <span>{label}</span>
      </SurfaceButton>
    );
  }

  return (
    <>
      <div className="profile-menu-header">
        <CircleUser aria-hidden="true" />
        <span className="settings-two-lines">
          <SurfaceElement surface="control-center" as="strong" id="control-center-profile-name">
            Your profile
          </SurfaceElement>
          {/* The Password Manager's page is not told whose account it is. */}
          <small>{openFromPasswords ? 'On this device' : verifiedEmail(account) || 'Local profile'}</small>
        </span>
      </div>
      {GROUPS.map(({ label, items }) => {
        const offered = items.filter(([, , , , route]) => !route || openFromPasswords || hasPage(route));
        if (offered.length === 0) return null;
        return (
          <fieldset key={offered[0]?.[0]}>
            {label && <legend>{label}</legend>}
            {offered.map(item)}
          </fieldset>
        );
      })}
    </>
  );
}

/** A route is offered as soon as some area brings its page. */
function hasPage(route: PreferencesRoute): boolean {
  return document.querySelector(`[data-routes~="${route}"]`) !== null;
}
