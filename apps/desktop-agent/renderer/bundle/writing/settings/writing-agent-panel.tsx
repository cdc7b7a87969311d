import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import type {
  WritingLanguageVariant,
  WritingSettingsPatch,
  WritingSettingsView,
  WritingSiteChange,
  WritingSiteScope,
} from '#shared/writing/contract.ts';
import { AgentEnabledControl } from '../../core/controls/agent-enabled-control.tsx';
import { Button } from '../../core/controls/button.tsx';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { Select } from '../../core/controls/select.tsx';
import { EXAMPLE_SITE, SiteForm } from '../../core/controls/site-form.tsx';
import './writing-agent-panel.css';

const NAME = 'Grammar & AI Writing';

const WRITING_LANGUAGE_OPTIONS: readonly (readonly [WritingLanguageVariant, string])[] = [
  ['en-US', 'English (US)'],
  ['en-GB', 'English (UK)'],
  ['en-IN', 'English (India)'],
];
const WRITING_SITE_SCOPE_OPTIONS: readonly (readonly [WritingSiteScope, string])[] = [
  ['all', 'All websites'],
  ['selected', 'Only selected websites'],
];

const LOAD_FAILED = "Couldn't load writing preferences. Reopen this agent to try again.";
const SAVE_FAILED = "Couldn't save this preference. Try again.";
const SITE_FAILED = `Couldn't update this website list. Enter a name such as ${EXAMPLE_SITE}, or try again.`;

export type WritingSettingsBridge = Pick<
  NonNullable<typeof window.orvanBrowser>,
  'getWritingAgent' | 'updateWritingAgent' | 'setWritingSite'
>;

/** The settings of AI Write, for the panel that shows an agent's preferences. */
export function WritingAgentPanel({
  renderHeader,
  bridge = window.orvanBrowser ?? {},
}: {
  /** Draws the panel's header with one control in its title row. */
  readonly renderHeader: (control: ComponentChildren) => ComponentChildren;
  readonly bridge?: WritingSettingsBridge;
}) {
  const { settings, isBusy, error, update, setSite } = useWritingSettings(bridge);
  const isOn = settings?.enabled && settings.aiWriteEnabled;
  return (
    <>
      {renderHeader(
        <AgentEnabledControl
          label={NAME}
          enabled={isOn}
          disabled={isBusy}
          onChange={(enabled) => void update({ enabled })}
        />,
      )}
      <section className="writing-agent" aria-label={`${NAME} preferences`} aria-busy={isBusy}>
        {error && <p role="alert">{error}</p>}
        {!settings && !error && <p>Loading preferences…</p>}
        {settings && (
          <>
            <p>Select text in a text box, then choose AI Write to fix, rewrite or draft.</p>
            <section className="ui-card" aria-label="Writing language">
              <WritingAgentRow title="Language" description="Spelling and phrasing for your region.">
                <Choice
                  label="Language variant"
                  options={WRITING_LANGUAGE_OPTIONS}
                  value={settings.languageVariant}
                  disabled={isBusy || !isOn}
                  choose={(languageVariant) => update({ languageVariant })}
                />
              </WritingAgentRow>
            </section>
            <section className="ui-card" aria-label="Website access">
              <WritingAgentRow title="Websites" description={describeAccess(settings)}>
                <Choice
                  label="Show AI Write on"
                  options={WRITING_SITE_SCOPE_OPTIONS}
                  value={settings.siteScope}
                  disabled={isBusy}
                  choose={(siteScope) => update({ siteScope })}
                />
              </WritingAgentRow>
              <SiteLists settings={settings} disabled={isBusy} setSite={setSite} />
            </section>
            <p>
              Text is sent to AI only when you choose a writing action. Passwords, codes and card details are
              always protected.
            </p>
          </>
        )}
      </section>
    </>
  );
}

function useWritingSettings(bridge: WritingSettingsBridge) {
  const [settings, setSettings] = useState<WritingSettingsView>();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');

  useEffect(() => {
    const gone = new AbortController();
    async function load(): Promise<void> {
      const loaded = await bridge.getWritingAgent?.().catch(() => undefined);
      if (gone.signal.aborted) return;
      if (loaded) setSettings(loaded);
      setError(loaded ? '' : LOAD_FAILED);
    }
    void load();
    // They may have been changed in another window.
    addEventListener('focus', load, { signal: gone.signal });
    return () => gone.abort();
  }, [bridge]);

  /** Changes the settings, one change at a time; tells whether the host took it. */
  async function change(
    save: () => Promise<WritingSettingsView> | undefined,
    failure: string,
  ): Promise<boolean> {
    if (isBusy) return false;
    setBusy(true);
    setError('');
    const saved = await save()?.catch(() => undefined);
    if (saved) setSettings(saved);
    else setError(failure);
    setBusy(false);
    return saved !== undefined;
  }

  return {
    settings,
    isBusy,
    error,
    update: (patch: WritingSettingsPatch) => change(() => bridge.updateWritingAgent?.(patch), SAVE_FAILED),
    setSite: (site: WritingSiteChange) => change(() => bridge.setWritingSite?.(site), SITE_FAILED),
  };
}

function describeAccess({ siteScope, excludedSites, selectedSites }: WritingSettingsView): string {
  if (siteScope === 'all')
    return excludedSites.length
      ? 'Available on all websites except those you exclude.'
      : 'Available on all websites.';
  return selectedSites.length
    ? 'Available only on the websites listed below.'
    : 'AI Write is hidden on all websites.';
}

function SiteLists({
  settings: { siteScope, excludedSites, selectedSites },
  disabled,
  setSite,
}: {
  readonly settings: WritingSettingsView;
  readonly disabled: boolean;
  readonly setSite: (change: WritingSiteChange) => Promise<boolean>;
}) {
  const add = (list: WritingSiteChange['list']) => (site: string) => setSite({ list, site, present: true });
  const remove = (list: WritingSiteChange['list']) => (site: string) =>
    void setSite({ list, site, present: false });
  const excluded = {
    title: 'Excluded websites',
    sites: excludedSites,
    onRemove: remove('excluded'),
    disabled,
  };

  if (siteScope === 'all')
    return (
      <details>
        <summary>Exclude websites{excludedSites.length > 0 && ` (${excludedSites.length})`}</summary>
        <SiteForm label="Add a website to exclude" add={add('excluded')} disabled={disabled} />
        <WritingSiteList {...excluded} empty="No excluded websites." />
      </details>
    );
  return (
    <>
      <p>{selectedSites.length ? 'Add another website' : 'Add a website to enable AI Write there'}</p>
      <SiteForm label="Add a website to include" add={add('selected')} disabled={disabled} />
      <WritingSiteList
        title="Selected websites"
        sites={selectedSites}
        empty=""
        onRemove={remove('selected')}
        disabled={disabled}
      />
      {excludedSites.length > 0 && (
        <>
          <p>These saved exceptions stay blocked, even if added above. Remove an exception to allow it.</p>
          <WritingSiteList {...excluded} empty="" />
        </>
      )}
    </>
  );
}

function WritingAgentRow({
  title,
  description,
  children,
}: {
  readonly title: string;
  readonly description?: string;
  readonly children: ComponentChildren;
}) {
  return (
    <div className="writing-agent-row">
      <div>
        <h3>{title}</h3>
        {description && <p>{description}</p>}
      </div>
      {children}
    </div>
  );
}

function Choice<Value extends string>(props: {
  readonly label: string;
  readonly options: readonly (readonly [Value, string])[];
  readonly value: Value;
  readonly disabled: boolean;
  readonly choose: (value: Value) => unknown;
}) {
  return (
    <Select
      aria-label={props.label}
      value={props.value}
      disabled={props.disabled}
      onChange={(event) => props.choose(event.currentTarget.value as Value)}
    >
      {props.options.map(([value, label]) => (
        <option key={value} value={value}>
          {label}
        </option>
      ))}
    </Select>
  );
}

function WritingSiteList(props: {
  readonly title: string;
  readonly sites: readonly string[];
  readonly empty: string;
  readonly onRemove: (site: string) => void;
  readonly disabled: boolean;
}) {
  if (props.sites.length === 0) return props.empty ? <p>{props.empty}</p> : null;
  return (
    <ul className="writing-agent-sites" aria-label={props.title}>
      {props.sites.map((site) => (
        <li key={site}>
          <span>{site}</span>
          <Button
            size="compact"
            variant="quiet"
            aria-label={`Remove ${site}`}
            onClickCapture={dropSecondPress}
            disabled={props.disabled}
            onClick={() => props.onRemove(site)}
          >
            Remove
          </Button>
        </li>
      ))}
    </ul>
  );
}
