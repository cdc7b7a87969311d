import { Cookie, Settings2 } from 'lucide-preact';
import type { TargetedFocusEvent } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { PermissionQuestion, SitePermissionEntry } from '#shared/permissions/contract.ts';
import type { Decision } from '#shared/permissions/decisions.ts';
import { isSecureWebOrigin } from '#shared/web/web-url.ts';
import type { SiteInformationFeature } from '../../contracts/permissions/contract.ts';
import { shortcutText } from '../../page/utilities/platform.ts';
import { keepFocusWithin } from '../core/keep-focus.ts';
import { mountStore } from '../core/mount.tsx';
import { Popover } from '../core/popover/popover.tsx';
import { CookieAgentSiteControl, SiteDataRow, SiteDataView } from '../privacy/contract.ts';
import {
  hostOrThisSite,
  PermissionIcon,
  PermissionPrompt,
  PROMPT_ORIGIN,
  STATUS,
  TITLE,
  wordingOf,
} from './permission-prompt.tsx';
import {
  createSiteInformationController,
  NO_SITE,
  type SiteInformationController,
  type SiteInformationState,
} from './site-information-controller.ts';
import './site-information.css';

const TRIGGER = 'browser-notification-permission';
const MENU = 'browser-notification-permission-menu';

const STATUS_TEXTS: Readonly<Record<Decision, string>> = {
  granted: 'Allowed',
  denied: 'Blocked',
  default: 'Ask',
};
const ASK_CHOICES = { granted: 'Allow', denied: 'Block', default: 'Ask' };
const CHOICE_ATTRIBUTES: Partial<Record<string, string>> = {
  notifications: 'data-notification-decision',
  geolocation: 'data-location-decision',
  cookies: 'data-cookie-decision',
};

interface Row {
  readonly id: string;
  readonly label: string;
  readonly value: Decision;
  readonly status?: string;
  readonly choices: Readonly<Partial<Record<Decision, string>>>;
  readonly disabled?: boolean;
}

interface Props {
  readonly state: SiteInformationState;
  readonly controller: SiteInformationController;
}

export function createSiteInformation(): SiteInformationFeature {
  const host = window.orvanBrowser ?? {};
  const trigger = () => document.getElementById(TRIGGER);
  const addressBox = document.getElementById('browser-address');
  const controller = createSiteInformationController({
    orvanBrowser: host,
    render: (state) => void drawn.replace(state),
    focus(decision) {
      const choice = document.querySelector<HTMLElement>(
        `#${MENU} [data-notification-decision="${decision}"]:enabled`,
      );
      (choice ?? trigger())?.focus();
    },
    anchor() {
      const box = trigger()?.getBoundingClientRect();
      return box && { right: box.right, bottom: box.bottom };
    },
    isChoosing: () => addressBox?.getAttribute('aria-expanded') === 'true',
  });
  const listWatch = new MutationObserver(controller.showNext);
  if (addressBox) listWatch.observe(addressBox, { attributeFilter: ['aria-expanded'] });
  const drawn = mountStore('browser-notification-permission-root', NO_SITE, (state) => (
    <SiteInformationPopover state={state} controller={controller} />
  ));
  const subscriptions = [
    window.orvanBrowser?.onNotificationPermissionRequest?.(controller.request),
    window.orvanBrowser?.onProtectionNotice?.(controller.cookies.protectionNotice),
    window.orvanBrowser?.onSiteInsight?.(controller.cookies.siteInsight),
    window.orvanBrowser?.onCookieBreakage?.(controller.cookies.cookieBreakage),
    window.orvanBrowser?.onCookieStatesChanged?.(() => void controller.cookies.read()),
    window.orvanBrowser?.onCookieToastAction?.(controller.toastAction),
  ];

  return Object.freeze<SiteInformationFeature>({
    setPage: controller.setPage,
    close: () => controller.close(),
    isOpen: controller.isOpen,
    dispose() {
      for (const end of subscriptions) end?.();
      listWatch.disconnect();
      controller.dispose();
    },
  });
}

function SiteInformationPopover({ state, controller }: Props) {
  const { origin, open, prompt, privacyHint, view } = state;
  const lastView = useRef(view);
  useLayoutEffect(() => {
    if (open && view === 'settings' && lastView.current !== view)
      document.querySelector<HTMLElement>(`#${MENU} [data-site-data-view="data"]`)?.focus();
    lastView.current = view;
  }, [open, view]);

  const { chip, text, label } = triggerWords(state);
  const Icon = chip ? Cookie : Settings2;
  return (
    <>
      <button
        type="button"
        id={TRIGGER}
        className={`${TRIGGER} ${chip ? 'ui-button ui-button--quiet' : 'ui-icon-button'}`}
        hidden={!origin && !prompt}
        title={label}
        aria-label={label}
        aria-haspopup={prompt ? 'dialog' : 'menu'}
        aria-expanded={open}
        aria-controls={MENU}
        data-privacy-hint={privacyHint !== ''}
        data-cookie-chip={chip}
        onClick={controller.toggle}
      >
        <Icon size={16} aria-hidden="true" />
        {text}
      </button>
      <span className="visually-hidden" aria-live="polite" aria-atomic="true">
        {prompt ? spokenQuestion(prompt) : state.announcement}
      </span>
      <Popover
        id={MENU}
        className={MENU}
        open={open}
        anchor={TRIGGER}
        gap={10}
        role={prompt || view !== 'settings' ? 'dialog' : 'menu'}
        aria-label={prompt ? wordingOf(prompt).label : `Site settings for ${hostOrThisSite(origin)}`}
        aria-describedby={prompt && `${PROMPT_ORIGIN} ${STATUS}`}
        data-requesting={Boolean(prompt)}
        data-kind={prompt?.permission ?? 'settings'}
        opensItself={prompt && 'unasked'}
        onDismiss={(reason) => {
          // A question waits while the person turns to something else.
          if (!prompt || reason === 'escape' || reason === 'outside') controller.close();
        }}
        onKeyDown={(event) => prompt && keepFocusWithin(event.currentTarget, event)}
        onFocusIn={prompt && beginHarmlessly}
      >
        {prompt && (
          <PermissionPrompt question={prompt} answer={(decision) => controller.close({ decision })} />
        )}
        {open && !prompt && state.view === 'settings' && (
          <SiteSettings state={state} controller={controller} />
        )}
        {open && !prompt && state.view !== 'settings' && (
          <SiteDataView
            state={state}
            actions={controller.data}
            site={hostOrThisSite(origin)}
            titleId={TITLE}
            statusId={STATUS}
          />
        )}
      </Popover>
    </>
  );
}

/** Leads the keyboard to the first button. From behind, it would come to "Never allow" first. */
function beginHarmlessly({ currentTarget, relatedTarget, target }: TargetedFocusEvent<HTMLElement>): void {
  const comesByKey =
    !currentTarget.contains(relatedTarget as Node | null) && (target as Element).matches(':focus-visible');
  if (comesByKey) currentTarget.querySelector('button')?.focus();
}

/**
 * The question as it is read out. The keyboard stays in the web page, so whoever can't see it also hears how
 * to get to it.
 */
function spokenQuestion(prompt: PermissionQuestion): string {
  const { title, status } = wordingOf(prompt);
  const way = `To answer, press ${shortcutText('L')} and then Shift+Tab.`;
  return `${hostOrThisSite(prompt.origin)}: ${title} ${status} ${way}`;
}

function triggerWords({ origin, cookies, privacyHint }: SiteInformationState) {
  const host = hostOrThisSite(origin);
  if (cookies === 'blocked')
    return {
      chip: 'blocked',
      text: 'Cookies blocked',
      label: `Cookies blocked for ${host}. Open site settings`,
    };
  if (privacyHint)
    return {
      chip: 'data',
      text: 'Site data',
      label: `Site data: ${privacyHint} Open site data and tracking for ${host}`,
    };
  return { label: `Site settings for ${host}` };
}

function SiteSettings({ state, controller }: Props) {
  const { privacy } = state;
  const isSecure = isSecureWebOrigin(state.origin);
  const rows = [
    ...(isSecure ? permissionRows(state) : []),
    ...(state.cookies === 'off' ? [] : [cookieRow(state)]),
  ];
  return (
    <>
      <div className="site-settings-heading">
        <strong id={TITLE}>Site settings</strong>
        <small id={STATUS}>{hostOrThisSite(state.origin)}</small>
        {!isSecure && <p>This connection isn’t secure, so site permissions are unavailable.</p>}
      </div>
      {rows.map((row) => (
        <SitePermissionRow
          key={row.id}
          row={row}
          choose={(decision) => controller.choose(row.id, decision)}
        />
      ))}
      {privacy && <SiteDataRow privacy={privacy} show={controller.data.showView} />}
      {(state.agentStep === 'enabled' || privacy?.agentEnabled === false) && (
        <CookieAgentSiteControl
          privacy={privacy}
          state={state}
          actions={controller.data}
          inMenu={true}
          offText="It can block recognized trackers and unwanted cookies."
        />
      )}
    </>
  );
}

function permissionRows({ permission, supported, location, permissions }: SiteInformationState): Row[] {
  const unavailable = !supported && { status: 'Unavailable on this system', disabled: true };
  return [
    { id: 'notifications', label: 'Notifications', value: permission, choices: ASK_CHOICES, ...unavailable },
    { id: 'geolocation', label: 'Location', value: location, choices: ASK_CHOICES },
    ...permissions.map((entry) => ({
      id: entry.id,
      label: entry.label,
      value: entry.permission,
      choices: entry.chooser ? { denied: 'Block', default: 'Ask' } : { ...ASK_CHOICES, default: 'Default' },
      ...(entry.permission === 'default' && { status: defaultStatusOf(entry) }),
    })),
  ];
}

function defaultStatusOf(entry: SitePermissionEntry): string {
  if (entry.default === 'granted') return 'Allowed by default';
  if (entry.automatic) return 'Handled automatically';
  return entry.chooser ? 'Choose a device when asked' : 'Ask before allowing';
}

function cookieRow({ cookies, cookieNotice }: SiteInformationState): Row {
  const row = {
    id: 'cookies',
    label: 'Cookies',
    choices: { granted: cookieNotice ? 'Allow & reload' : 'Allow', denied: 'Block' },
  };
  if (cookies === 'allowed') return { ...row, value: 'granted', status: 'Allowed on this site' };
  return {
    ...row,
    value: 'denied',
    ...(cookieNotice && { status: 'Page couldn’t load. Cookies may be needed.' }),
  };
}

function SitePermissionRow({
  row,
  choose,
}: {
  readonly row: Row;
  readonly choose: (decision: Decision) => void;
}) {
  const { id, label, value, status = STATUS_TEXTS[value], choices, disabled } = row;
  const offered = (['granted', 'denied', 'default'] as const).filter((decision) => choices[decision]);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of a menu's items is no field set.
    <div className="site-permission-row" role="group" aria-label={label}>
      <PermissionIcon kind={id} />
      <span>
        {label}
        <small>{status}</small>
      </span>
      <div className="site-permission-choices">
        {offered.map((decision) => (
          <button
            key={decision}
            type="button"
            role="menuitemradio"
            aria-checked={decision === value}
            disabled={disabled}
            {...{ [CHOICE_ATTRIBUTES[id] ?? 'data-decision']: decision }}
            onClick={() => choose(decision)}
          >
            {choices[decision]}
          </button>
        ))}
      </div>
    </div>
  );
}
