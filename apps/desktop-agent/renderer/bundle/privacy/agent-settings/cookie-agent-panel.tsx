import { EyeOff, Globe, ListChecks, type LucideIcon, SlidersHorizontal } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { CookieAgentActivity, ProtectionLevel } from '#shared/privacy/contract.ts';
import type { CookieControlsSettings, SiteAnswer } from '#shared/privacy/cookie-settings.ts';
import { AgentEnabledControl } from '../../core/controls/agent-enabled-control.tsx';
import { Button } from '../../core/controls/button.tsx';
import { CompactSwitch } from '../../core/controls/compact-switch.tsx';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { Segments } from '../../core/controls/segments.tsx';
import { Select } from '../../core/controls/select.tsx';
import { SiteForm } from '../../core/controls/site-form.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import {
  type CookieControlsStore,
  type CookieStoreState,
  getCookieControlsStore,
} from './cookie-controls-store.ts';
import './cookie-agent-panel.css';

const DEFAULT_ANSWERS = [
  ['off', 'Leave open'],
  ['approve', 'Accept'],
  ['reject', 'Reject'],
] as const;

const LEVELS: readonly (readonly [ProtectionLevel, string])[] = [
  ['standard', 'Standard'],
  ['strict', 'Strict'],
];

const LEVEL_TEXTS: Readonly<Record<ProtectionLevel, string>> = {
  standard:
    "Rejects optional cookie banners and blocks known analytics and advertising trackers and their cookies. Sign-in, saved preferences and cookies it can't identify are kept.",
  strict:
    "Also blocks social-tracking requests and every third-party cookie, except while you sign in. A site's own cookies and sign-in are still kept, but embedded content such as videos or chat widgets may not work normally.",
};

const ACTIVITY: Readonly<
  Record<CookieAgentActivity['answer'], readonly [label: string, explanation: string]>
> = {
  reject: ['Rejected', 'Optional cookies rejected and banner closed.'],
  approve: ['Accepted', 'Cookies accepted and banner closed.'],
  hidden: ['Hidden', 'Banner hidden without accepting or rejecting cookies.'],
};

const HIGHLIGHTS: readonly (readonly [LucideIcon, string])[] = [
  [ListChecks, 'Reject optional cookie consent'],
  [EyeOff, 'Block recognized trackers'],
  [Globe, 'See what remains stored'],
  [SlidersHorizontal, 'Control protection for each website'],
];

interface CardProps {
  readonly store: CookieControlsStore;
  readonly settings: CookieControlsSettings;
}

/** The Cookie Agent's settings, for the panel that shows an agent's preferences. */
export function CookieAgentPanel({
  renderHeader,
  store = getCookieControlsStore(),
}: {
  /** Draws the panel's header with one control in its title row. */
  readonly renderHeader: (control: ComponentChildren) => ComponentChildren;
  readonly store?: CookieControlsStore;
}) {
  const { status, settings, history, aiAccess, aiAccessError, notice } =
    useObservableStore<CookieStoreState>(store);
  useEffect(() => {
    void store.setActive(true);
    // Another window may have changed them.
    window.addEventListener('focus', store.reload);
    return () => {
      window.removeEventListener('focus', store.reload);
      void store.setActive(false);
    };
  }, [store]);

  const isOff = settings?.enabled === false;
  return (
    <>
      {renderHeader(
        <AgentEnabledControl label="Cookies agent" enabled={settings?.enabled} onChange={store.setEnabled} />,
      )}
      <div className="cookie-agent" aria-busy={status === 'loading'}>
        {isOff && <CookieAgentIntroCard store={store} />}
        {settings?.enabled && (aiAccess === 'needed' || aiAccess === 'working') && (
          <AiAccessCard
            isWorking={aiAccess === 'working'}
            error={aiAccessError}
            allow={store.enableAiAccess}
          />
        )}
        {notice && <p role="status">{notice}</p>}
        {!settings && status === 'error' && (
          <section className="ui-card">
            <h3>Couldn't load cookie settings</h3>
            <Button onClick={store.reload}>Try again</Button>
          </section>
        )}
        {settings && (
          <>
            <fieldset aria-label="Cookie agent settings" disabled={isOff}>
              <CookieBlockingCard store={store} settings={settings} />
              <CookieBannersCard store={store} settings={settings} />
            </fieldset>
            <CookieNoticesCard store={store} settings={settings} />
            <fieldset aria-label="Cookie agent activity" disabled={isOff}>
              <CookieActivityCard history={history} clear={store.clearHistory} />
            </fieldset>
          </>
        )}
      </div>
    </>
  );
}

function CookieAgentIntroCard({ store }: Pick<CardProps, 'store'>) {
  return (
    <section className="ui-card cookie-agent-intro">
      <h3>Meet the Cookie Agent</h3>
      <p>
        Rejecting cookies doesn't always stop tracking. Cookie Agent automatically rejects optional cookie
        consent, blocks known trackers, and restricts unwanted storage where supported.
      </p>
      <ul>
        {HIGHLIGHTS.map(([Icon, text]) => (
          <li key={text}>
            <Icon aria-hidden="true" />
            {text}
          </li>
        ))}
      </ul>
      <p>
        To identify cookie choices, banner text and controls may be sent to AI. Review your preferences before
        enabling the agent.
      </p>
      <Button variant="primary" onClick={() => store.setEnabled(true)}>
        Enable Cookie Agent
      </Button>
    </section>
  );
}

function AiAccessCard(props: {
  readonly isWorking: boolean;
  readonly error: string;
  readonly allow: () => Promise<boolean>;
}) {
  return (
    <section className="ui-card" aria-label="Secure storage access">
      <h3>Enable automatic banner responses</h3>
      <p>
        Allow secure storage access so {BRAND_NAME} can use AI to respond to cookie banners. Cookie blocking
        works without this permission.
      </p>
      {props.error && <p role="alert">{props.error}</p>}
      <Button variant="primary" disabled={props.isWorking} onClick={props.allow}>
        {props.isWorking ? 'Waiting for permission…' : 'Allow access'}
      </Button>
    </section>
  );
}

function CookieBlockingCard({ store, settings }: CardProps) {
  const { enabled, keepNecessary, allowedSites } = settings.blockCookies;
  const level: ProtectionLevel = keepNecessary ? 'standard' : 'strict';
  return (
    <section className="ui-card">
      <Row title="Block cookies" text={blockingText(enabled, level)}>
        <CookieSwitch label="Block cookies" checked={enabled} onChange={store.setBlockCookies} />
      </Row>
      <Row title="Protection level" text={LEVEL_TEXTS[level]}>
        <Segments
          label="Protection level"
          choices={LEVELS}
          value={level}
          onChoose={store.setProtectionLevel}
        />
      </Row>
      <Part
        title="Site exceptions"
        text="Cookie Agent doesn't block cookies or trackers on these sites. Remove one to protect it again; reload the site for it to take effect."
      >
        <CookieSiteList title="Site exceptions" empty="No exceptions.">
          {allowedSites.map((host) => (
            <li key={host}>
              <span>{host}</span>
              <RemoveButton
                label={`Stop allowing cookies for ${host}`}
                remove={() => store.stopAllowingCookiesFor(host)}
              />
            </li>
          ))}
        </CookieSiteList>
        <SiteForm label="Site to allow" add={store.allowCookiesFor} />
      </Part>
    </section>
  );
}

function blockingText(enabled: boolean, level: ProtectionLevel): string {
  if (!enabled) return 'Tracking protection is off. Sites can store and read cookies.';
  return level === 'strict'
    ? "Strict: also block third-party cookies and social-tracking requests. Sign-in and sites' own cookies are kept."
    : 'Block known trackers and their cookies while keeping what sites need for sign-in and saved preferences.';
}

function CookieBannersCard({ store, settings }: CardProps) {
  const { answer, policy, sites } = settings.consent;
  const { policyDraft, policyAsked } = useObservableStore<CookieStoreState>(store);
  const text = policyDraft ?? policy;
  const rules = Object.entries(sites).sort(([one], [other]) => one.localeCompare(other));
  return (
    <section className="ui-card">
      <Row
        title="Cookie banners"
        text="Choose a default response. Your custom policy and site rules can override it."
      >
        <Segments
          label="Default banner response"
          choices={DEFAULT_ANSWERS}
          value={answer}
          onChoose={store.setAnswer}
        />
      </Row>
      <Part
        title="Custom policy"
        text="Write in any language. Site rules take priority over this policy; the default response applies when neither matches."
      >
        <textarea
          className="ui-field"
          aria-label="Custom policy"
          rows={3}
          maxLength={2000}
          placeholder="For example: Accept cookies on banking sites. Reject them on other sites."
          value={text}
          onInput={(event) => store.writePolicy(event.currentTarget.value)}
        />
        <div className="ui-actions">
          <Button
            variant="primary"
            disabled={text.trim() === policy}
            onClickCapture={dropSecondPress}
            onClick={() => store.setPolicy(text)}
          >
            Save policy
          </Button>
          {policyAsked && <Button onClick={store.discardPolicyDraft}>Keep the saved one</Button>}
        </div>
        {policyAsked && (
          <p role="status">
            {policy
              ? `The saved policy was changed while you wrote. It now says: “${policy}” Save again to replace it with yours.`
              : 'The saved policy was removed while you wrote. Save again to keep yours.'}
          </p>
        )}
      </Part>
      <Part
        title="Site rules"
        text="Choose a response for a specific site. These rules override your policy and default response."
      >
        <CookieSiteList title="Site rules" empty="No site rules yet.">
          {rules.map(([host, answer]) => (
            <li key={host}>
              <span>{host}</span>
              <span className="pill">{answer === 'approve' ? 'Accept' : 'Reject'}</span>
              <RemoveButton label={`Remove the rule for ${host}`} remove={() => store.removeSiteRule(host)} />
            </li>
          ))}
        </CookieSiteList>
        <SiteRuleForm store={store} />
      </Part>
    </section>
  );
}

function CookieNoticesCard({ store, settings }: CardProps) {
  const insights = 'Show website privacy insights';
  const confirmations = 'Show protection confirmations';
  return (
    <section className="ui-card">
      <Row
        title={insights}
        text="Show Site data in the address bar for the first hour on each new site while Cookie Agent is off. Click it to inspect cookies, storage, and tracking requests."
      >
        <CookieSwitch label={insights} checked={settings.insights} onChange={store.setInsights} />
      </Row>
      <Row
        title={confirmations}
        text="Briefly tell me when Cookie Agent rejects a site's optional cookies or blocks tracking requests. Protection and the activity below are unaffected."
      >
        <CookieSwitch label={confirmations} checked={settings.notify} onChange={store.setNotify} />
      </Row>
    </section>
  );
}

function CookieActivityCard(props: {
  readonly history: readonly CookieAgentActivity[];
  readonly clear: () => Promise<boolean>;
}) {
  return (
    <section className="ui-card">
      <Row title="Recent activity" text="Recent cookie-banner responses, stored on this device for 7 days.">
        <Button size="compact" onClick={props.clear}>
          Clear history
        </Button>
      </Row>
      <CookieSiteList title="Recent activity" empty="No recent activity.">
        {props.history.map(({ host, answer }) => {
          const [label, explanation] = ACTIVITY[answer] ?? ACTIVITY.reject;
          return (
            <li key={host}>
              <span>{host}</span>
              <span className="pill" title={explanation}>
                {label}
              </span>
            </li>
          );
        })}
      </CookieSiteList>
    </section>
  );
}

interface TextsProps {
  readonly title: string;
  readonly text: string;
  readonly children: ComponentChildren;
}

function Row({ title, text, children }: TextsProps) {
  return (
    <div className="cookie-agent-row">
      <div>
        <h3>{title}</h3>
        <p>{text}</p>
      </div>
      {children}
    </div>
  );
}

function Part({ title, text, children }: TextsProps) {
  return (
    <div className="cookie-agent-part">
      <h3>{title}</h3>
      <p>{text}</p>
      {children}
    </div>
  );
}

function CookieSwitch(props: {
  readonly label: string;
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => unknown;
}) {
  return <CompactSwitch {...props} role="switch" />;
}

function CookieSiteList(props: {
  readonly title: string;
  readonly empty: string;
  readonly children: readonly ComponentChildren[];
}) {
  if (props.children.length === 0) return <p>{props.empty}</p>;
  return (
    <ul className="cookie-agent-sites" aria-label={props.title}>
      {props.children}
    </ul>
  );
}

function RemoveButton({ label, remove }: { readonly label: string; readonly remove: () => unknown }) {
  return (
    <Button
      size="compact"
      variant="quiet"
      aria-label={label}
      onClickCapture={dropSecondPress}
      onClick={remove}
    >
      Remove
    </Button>
  );
}

function SiteRuleForm({ store }: Pick<CardProps, 'store'>) {
  const { ruleAnswer } = useObservableStore<CookieStoreState>(store);
  return (
    <SiteForm label="Site for a rule" add={(site) => store.addSiteRule(site, ruleAnswer)}>
      <Select
        aria-label="Response for this site"
        value={ruleAnswer}
        onChange={(event) => store.chooseRuleAnswer(event.currentTarget.value as SiteAnswer)}
      >
        <option value="approve">Accept</option>
        <option value="reject">Reject</option>
      </Select>
    </SiteForm>
  );
}
