// The faces of the site information that tell of a site's cookies, stored data and trackers.
import {
  ArrowLeft,
  ChevronRight,
  Cookie,
  Database,
  Eye,
  type LucideIcon,
  ShieldCheck,
  ShieldOff,
} from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { SitePrivacyReport, StoredCookie } from '#shared/privacy/contract.ts';
import { Button } from '../../core/controls/button.tsx';
import type { SiteDataActions, SiteDataState, SiteDataView as View } from './site-data.ts';
import {
  cookieAgentStatus,
  cookieClassificationSummary,
  cookieExpiryLabel,
  cookieRoleLabel,
  otherStorageTotal,
  SITE_DATA_VIEW_TITLES,
  SITE_STORAGE_KINDS,
  siteDataSummary,
  sitePrivacySummary,
  storageCountLabel,
  trackerCategoryLabel,
  trackerRequestSummary,
} from './site-data-texts.ts';
import './site-data.css';

interface ViewProps {
  readonly state: SiteDataState;
  readonly actions: SiteDataActions;
  /** As the menu names the site. */
  readonly site: string;
  /** Ids of the heading and of the line below it, which name the menu. */
  readonly titleId: string;
  readonly statusId: string;
}

export function SiteDataView({ state, actions, site, titleId, statusId }: ViewProps) {
  const { privacy, privacyLoading } = state;
  const view = state.view as View;
  const content = useRef<HTMLDivElement>(null);
  const back = useRef<HTMLButtonElement>(null);
  const left = useRef<View>(view);

  useLayoutEffect(() => {
    const row = content.current?.querySelector<HTMLElement>(`[data-site-data-view="${left.current}"]`);
    (row ?? back.current)?.focus();
    left.current = view;
  }, [view]);

  const needsItems = view === 'cookies' || view === 'trackers';
  return (
    <div className="site-data" ref={content}>
      <div className="site-data-header">
        <button
          ref={back}
          type="button"
          className="browser-site-data-back ui-icon-button"
          aria-label={view === 'data' ? 'Back to site settings' : 'Back to site data & tracking'}
          onClick={() => actions.showView(view === 'data' ? 'settings' : 'data')}
        >
          <ArrowLeft size={16} aria-hidden="true" />
        </button>
        <div>
          <strong id={titleId}>{SITE_DATA_VIEW_TITLES[view]}</strong>
          <small id={statusId}>{site}</small>
        </div>
      </div>
      <div className="site-data-body" aria-busy={privacyLoading}>
        {privacyLoading && (!privacy || needsItems) ? (
          <p role="status">Reading site data…</p>
        ) : privacy ? (
          <Content view={view} privacy={privacy} state={state} actions={actions} site={site} />
        ) : (
          <p role="status">Site data couldn’t be read for this page.</p>
        )}
      </div>
    </div>
  );
}

type ContentProps = Pick<ViewProps, 'state' | 'actions' | 'site'> & { readonly privacy: SitePrivacyReport };

function Content({ view, ...props }: ContentProps & { readonly view: View }) {
  const { privacy, site } = props;
  if (view === 'cookies') return <SiteCookieList cookies={privacy.cookies.items} site={site} />;
  if (view === 'storage') return <SiteStorageList storage={privacy.storage} />;
  if (view === 'trackers') return <SiteTrackerList trackers={privacy.trackers} />;
  return <SiteDataOverview {...props} />;
}

/** Leads from the site's settings to its data. */
export function SiteDataRow({
  privacy,
  show,
}: {
  readonly privacy: SitePrivacyReport;
  readonly show: SiteDataActions['showView'];
}) {
  return (
    <NavButton
      view="data"
      className="browser-site-data-row"
      role="menuitem"
      icon={Database}
      label={SITE_DATA_VIEW_TITLES.data}
      detail={siteDataSummary(privacy)}
      show={show}
    />
  );
}

function SiteDataOverview({ privacy, state, actions, site }: ContentProps) {
  const { cookies, storage, trackers } = privacy;
  const others = otherStorageTotal(storage);
  const stored =
    storage.localStorage === null && others === undefined
      ? null
      : (storage.localStorage ?? 0) + (others ?? 0);
  return (
    <>
      <p>Rejecting optional cookies doesn’t remove existing site data or stop every tracking request.</p>
      <NavButton
        view="cookies"
        icon={Cookie}
        label={SITE_DATA_VIEW_TITLES.cookies}
        detail={
          cookieClassificationSummary(cookies) ||
          'Data used for sign-in, preferences, and sometimes tracking.'
        }
        count={cookies.count}
        show={actions.showView}
      />
      <NavButton
        view="storage"
        icon={Database}
        label={SITE_DATA_VIEW_TITLES.storage}
        detail="Data the website saves in your browser."
        count={stored}
        show={actions.showView}
      />
      <NavButton
        view="trackers"
        icon={Eye}
        label={SITE_DATA_VIEW_TITLES.trackers}
        detail="Requests to known tracking and analytics services."
        count={trackers.observed}
        show={actions.showView}
      />
      <CookieAgentSiteControl privacy={privacy} state={state} actions={actions} />
      <ClearSiteDataControl state={state} actions={actions} site={site} />
    </>
  );
}

function NavButton(props: {
  readonly view: View;
  readonly icon: LucideIcon;
  readonly label: string;
  readonly detail: string;
  readonly count?: number | null;
  readonly className?: string;
  readonly role?: 'menuitem';
  readonly show: SiteDataActions['showView'];
}) {
  const { view, icon: Icon, label, detail, count, className = 'browser-site-data-nav', role, show } = props;
  return (
    <button
      type="button"
      role={role}
      className={`${className} site-data-nav`}
      data-site-data-view={view}
      onClick={() => show(view)}
    >
      <Icon size={18} aria-hidden="true" />
      <span>
        {label}
        <small>{detail}</small>
      </span>
      {count !== undefined && <span className="site-data-count">{count ?? '–'}</span>}
      <ChevronRight size={16} aria-hidden="true" />
    </button>
  );
}

function SiteCookieList({
  cookies,
  site,
}: {
  readonly cookies: readonly StoredCookie[] | undefined;
  readonly site: string;
}) {
  if (!cookies) return <p>Cookies couldn’t be read for this site.</p>;
  if (cookies.length === 0) return <p>No cookies are stored for this site.</p>;
  const groups = Map.groupBy(cookies, ({ domain, name }) => JSON.stringify([domain, name]));
  return (
    <ul className="site-data-list" aria-label="Cookies">
      {[...groups].map(([key, [first, ...others]]) => {
        if (!first) return null;
        const variants = [first, ...others];
        return (
          <li key={key}>
            {others.length === 0 ? (
              <CookieLine cookie={first} site={site} title={first.name} />
            ) : (
              <details>
                <summary>
                  <span className="site-data-name">{first.name}</span>
                  <small>
                    {first.domain !== site && `${first.domain} · `}
                    {variants.length} variants
                  </small>
                </summary>
                <ul aria-label={`Variants of ${first.name}`}>
                  {variants.map((cookie) => (
                    <li key={cookie.path}>
                      <CookieLine cookie={cookie} site={site} />
                    </li>
                  ))}
                </ul>
              </details>
            )}
          </li>
        );
      })}
    </ul>
  );
}

function CookieLine({
  cookie,
  site,
  title,
}: {
  readonly cookie: StoredCookie;
  readonly site: string;
  readonly title?: string;
}) {
  const { domain, path, expires, secure, httpOnly, role } = cookie;
  const details = [
    domain !== site && domain,
    `Path: ${path || '/'}`,
    cookieExpiryLabel(expires, Date.now()),
    secure && 'Secure',
    httpOnly && 'HttpOnly',
  ];
  return (
    <Line
      label={
        title && (
          <span className="site-data-name" title={title}>
            {title}
          </span>
        )
      }
      detail={details.filter(Boolean).join(' · ')}
      tag={cookieRoleLabel(role)}
    />
  );
}

function SiteStorageList({ storage }: Pick<SitePrivacyReport, 'storage'>) {
  return (
    <ul className="site-data-list" aria-label="Local and other storage">
      {SITE_STORAGE_KINDS.map((kind) => (
        <li key={kind.key}>
          <Line label={kind.label} tag={storageCountLabel(storage, kind)} />
        </li>
      ))}
    </ul>
  );
}

function SiteTrackerList({ trackers: { items = [], truncated } }: Pick<SitePrivacyReport, 'trackers'>) {
  if (items.length === 0)
    return <p>No requests to recognized tracking services have been seen on this page.</p>;
  return (
    <>
      <p>
        Seen since this page loaded. A request to one of these services does not mean it kept any data about
        you.
      </p>
      <ul className="site-data-list" aria-label="Tracker requests">
        {items.map((tracker) => (
          <li key={tracker.host}>
            <Line
              label={tracker.host}
              detail={`${trackerCategoryLabel(tracker.category)} · ${trackerRequestSummary(tracker)}`}
            />
          </li>
        ))}
      </ul>
      {truncated && <p>The list is limited to {items.length} services. The totals count every request.</p>}
    </>
  );
}

function Line(props: { readonly label: ComponentChildren; readonly detail?: string; readonly tag?: string }) {
  return (
    <div className="site-data-line">
      <span>
        {props.label}
        {props.detail && <small>{props.detail}</small>}
      </span>
      {props.tag && <span className="pill">{props.tag}</span>}
    </div>
  );
}

/** Says what the agent does here, and turns it on. */
export function CookieAgentSiteControl({
  privacy,
  state: { agentStep, agentSite },
  actions,
  offText,
  inMenu = false,
}: {
  readonly privacy: SitePrivacyReport | undefined;
  readonly state: SiteDataState;
  readonly actions: SiteDataActions;
  readonly offText?: string;
  /** Among the items of a menu its button is one, too. */
  readonly inMenu?: boolean;
}) {
  const role = inMenu ? 'menuitem' : undefined;
  if (agentStep === 'enabled') {
    const { title, detail } = cookieAgentStatus(agentSite);
    const needsReload = agentSite === 'blocked';
    return (
      <AgentCard
        isOn={true}
        title={title}
        detail={needsReload ? 'Reload to apply it to what this page already loaded.' : detail}
      >
        <Button size="compact" role={role} onClick={needsReload ? actions.reloadPage : actions.done}>
          {needsReload ? 'Reload page' : 'Done'}
        </Button>
      </AgentCard>
    );
  }
  if (!privacy) return null;
  const { title, detail } = sitePrivacySummary(privacy);
  if (privacy.agentEnabled)
    return <AgentCard isOn={privacy.protection === 'blocked'} title={title} detail={detail} />;
  const isWorking = agentStep === 'working';
  return (
    <AgentCard
      isOn={false}
      title={title}
      detail={agentStep === 'failed' ? 'It couldn’t be turned on. Try again.' : (offText ?? detail)}
    >
      <Button
        variant="primary"
        size="compact"
        role={role}
        className="browser-site-agent-action"
        aria-label="Enable Cookie Agent"
        aria-disabled={isWorking}
        onClick={actions.enableAgent}
      >
        {isWorking ? 'Enabling…' : 'Enable'}
      </Button>
    </AgentCard>
  );
}

function AgentCard(props: {
  readonly isOn: boolean;
  readonly title: string;
  readonly detail: string;
  readonly children?: ComponentChildren;
}) {
  const Icon = props.isOn ? ShieldCheck : ShieldOff;
  return (
    // biome-ignore lint/a11y/useSemanticElements: in a menu only a group may hold items.
    <div className="site-data-agent" data-on={props.isOn} role="group" aria-label="Cookie Agent">
      <Icon size={18} aria-hidden="true" />
      <span>
        {props.title}
        <small>{props.detail}</small>
      </span>
      {props.children}
    </div>
  );
}

function ClearSiteDataControl({
  state: { clearStep, clearNotice },
  actions,
  site,
}: Pick<ContentProps, 'state' | 'actions' | 'site'>) {
  const isWorking = clearStep === 'working';
  const place = useRef<HTMLDivElement>(null);
  const shownStep = useRef(clearStep);
  useLayoutEffect(() => {
    // The button that was pressed has gone, and what took its place may lie below the fold.
    if (shownStep.current !== clearStep) place.current?.querySelector<HTMLElement>('button:enabled')?.focus();
    shownStep.current = clearStep;
  }, [clearStep]);
  return (
    <div ref={place} className="site-data-clear">
      {clearStep === 'idle' ? (
        <Button
          variant="quiet"
          size="compact"
          className="browser-site-data-link"
          onClick={actions.requestClear}
        >
          Clear site data…
        </Button>
      ) : (
        <fieldset className="browser-site-data-confirm" aria-label="Clear site data">
          <strong>Clear data for {site}?</strong>
          <p>
            This removes its cookies and stored data from this device. You may be signed out, including on
            other addresses of this domain that share these cookies.
          </p>
          <div className="ui-actions">
            <Button
              variant="quiet"
              size="compact"
              className="browser-site-data-link"
              disabled={isWorking}
              onClick={actions.cancelClear}
            >
              Cancel
            </Button>
            <Button
              variant="danger"
              size="compact"
              className="browser-site-data-danger"
              disabled={isWorking}
              onClick={actions.confirmClear}
            >
              {isWorking ? 'Clearing…' : 'Clear data'}
            </Button>
          </div>
        </fieldset>
      )}
      {clearNotice && <p role="status">{clearNotice}</p>}
    </div>
  );
}
