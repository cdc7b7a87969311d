import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { spaceColor } from '#shared/home/contract.ts';
import type { BrowsingInsightSummary, SiteTime, SpaceTotals } from '#shared/usage/browsing-insights.ts';
import { AgentEnabledControl } from '../core/controls/agent-enabled-control.tsx';
import { Button } from '../core/controls/button.tsx';
import { Segments } from '../core/controls/segments.tsx';
import { Select } from '../core/controls/select.tsx';
import { useObservableStore } from '../core/observable-store.ts';
import { PreferencesPageHeader } from '../settings/contract.ts';
import type { BrowsingInsightsController, BrowsingInsightsState, InsightSpace } from './insights-store.ts';
import { SHOWN_RANGES } from './insights-store.ts';
import {
  COMPARISONS,
  chartColumns,
  formatActiveDuration,
  periodHeading,
  RANGE_NAMES,
  spaceDisplayName,
} from './insights-texts.ts';
import './insights.css';

const FIRST_SITES = 8;

interface PartProps {
  readonly state: BrowsingInsightsState;
  readonly controller: BrowsingInsightsController;
}

/** Where the person's browsing time went. */
export function BrowsingInsightsPage({ controller }: { readonly controller: BrowsingInsightsController }) {
  const state = useObservableStore(controller);
  const { loading, status, summary, preferenceError } = state;
  return (
    <div className="insights-sheet" aria-busy={loading} data-range={summary?.range ?? ''}>
      <PreferencesPageHeader
        title="Browsing time"
        description="Active time on the tab in front. Stored only on this computer."
      />
      <Toolbar state={state} controller={controller} />
      {status === 'error' && summary && (
        <p role="status">
          Couldn't refresh browsing time. Showing the last loaded totals.{' '}
          <Button type="button" size="compact" onClick={() => controller.reload()}>
            Try again
          </Button>
        </p>
      )}
      {preferenceError && <p role="alert">Couldn't save the browsing time setting. Try again.</p>}
      <Body state={state} controller={controller} />
      <footer>
        Time counts only while a tab is in front and you're active. It pauses after 60 seconds without input,
        unless the tab is playing sound.
      </footer>
    </div>
  );
}

function Toolbar({ state, controller }: PartProps) {
  const { range, spaceKey, spaces, enabled } = state;
  return (
    <div className="insights-toolbar">
      <Segments
        label="Time range"
        choices={SHOWN_RANGES.map((one) => [one, RANGE_NAMES[one]])}
        value={range}
        onChoose={controller.setRange}
      />
      <Select
        aria-label="Space"
        value={spaceKey}
        onChange={(event) => controller.setSpace(event.currentTarget.value)}
      >
        <option value="">All Spaces</option>
        {spaces.map(({ key }) => (
          <option key={key} value={key}>
            {spaceDisplayName(spaces, key)}
          </option>
        ))}
      </Select>
      <AgentEnabledControl
        label="Record browsing time"
        onLabel="Recording"
        offLabel="Not recording"
        enabled={enabled}
        onChange={controller.setEnabled}
      />
    </div>
  );
}

function Body({ state, controller }: PartProps) {
  const { summary, status, loading, enabled, spaceKey, spaces, range } = state;
  if (!summary) {
    if (loading) return <Notice title="Loading browsing time…" />;
    if (status !== 'error') return null;
    return (
      <Notice title="Couldn't load browsing time" action="Try again" onAction={() => controller.reload()} />
    );
  }
  if (summary.totalMs > 0) {
    return (
      <>
        {!enabled && <p>Browsing time is off. These are your earlier totals.</p>}
        <UsageSection state={state} summary={summary} />
        <MostUsedSites key={`${range} ${spaceKey}`} summary={summary} comparison={COMPARISONS[range]} />
      </>
    );
  }
  if (!enabled) {
    return (
      <Notice
        title="Browsing time is off"
        text="Turn it on to see where your time goes."
        action="Turn on browsing time"
        onAction={() => controller.setEnabled(true)}
      />
    );
  }
  return spaceKey && spaces.length > 0 ? (
    <Notice title="No time in this Space yet" text="Try another Space or a longer time range." />
  ) : (
    <Notice title="No browsing time yet" text="Sites you actively use will appear here." />
  );
}

interface NoticeProps {
  readonly title: string;
  readonly text?: string;
  readonly action?: string;
  readonly onAction?: () => unknown;
}

function Notice({ title, text, action, onAction }: NoticeProps) {
  return (
    <section className="ui-card insights-notice">
      <strong>{title}</strong>
      {text && <p>{text}</p>}
      {action && (
        <Button type="button" onClick={() => void onAction?.()}>
          {action}
        </Button>
      )}
    </section>
  );
}

function UsageSection({ state, summary }: { state: BrowsingInsightsState; summary: BrowsingInsightSummary }) {
  const { range, spaces } = state;
  const { totalMs, changePercent, siteCount, dailyAverageMs, days } = summary;
  return (
    <section className="ui-card insights-usage" aria-label="Usage">
      <header>
        <small>Usage</small>
        <h2>{periodHeading(range, summary)}</h2>
      </header>
      <dl>
        <Figure term="Active time" value={formatActiveDuration(totalMs)}>
          <TrendBadge percent={changePercent} />{' '}
          {changePercent === null ? 'Nothing earlier to compare with' : COMPARISONS[range]}
        </Figure>
        {range === 'today' ? (
          <Figure term="Sites" value={String(siteCount)}>
            With active time today
          </Figure>
        ) : (
          <Figure term="Daily average" value={formatActiveDuration(dailyAverageMs)}>
            Across {days.length} {days.length === 1 ? 'day' : 'days'}
          </Figure>
        )}
        <div>
          <dt>By Space</dt>
          <dd>
            <SpaceSplit summary={summary} spaces={spaces} />
          </dd>
        </div>
      </dl>
      <UsageChart summary={summary} spaces={spaces} />
    </section>
  );
}

function Figure(props: { term: string; value: string; children: ComponentChildren }) {
  return (
    <div>
      <dt>{props.term}</dt>
      <dd>
        <strong>{props.value}</strong>
        <small>{props.children}</small>
      </dd>
    </div>
  );
}

function SpaceSplit({
  summary,
  spaces,
}: {
  summary: BrowsingInsightSummary;
  spaces: readonly InsightSpace[];
}) {
  const total = summary.spaces.reduce((sum, { ms }) => sum + ms, 0);
  return (
    <>
      <Stack
        className="insights-split"
        bySpace={Object.fromEntries(summary.spaces.map(({ spaceKey, ms }) => [spaceKey, ms]))}
        spaces={spaces}
      />
      <ul aria-label={`Time by Space, ${formatActiveDuration(total)} in total`}>
        {summary.spaces.map(({ spaceKey, ms }) => (
          <li key={spaceKey}>
            <i style={{ background: colorOf(spaces, spaceKey) }} />
            <span>{spaceDisplayName(spaces, spaceKey)}</span>
            <span>{formatActiveDuration(ms)}</span>
          </li>
        ))}
      </ul>
    </>
  );
}

/** One bar in the colours of its Spaces. */
function Stack(props: {
  className: string;
  bySpace: SpaceTotals;
  spaces: readonly InsightSpace[];
  size?: string;
  title?: string;
}) {
  return (
    <div className={props.className} style={{ blockSize: props.size }} title={props.title} aria-hidden="true">
      {Object.entries(props.bySpace).map(([key, ms]) => (
        <i key={key} style={{ flexGrow: ms, background: colorOf(props.spaces, key) }} />
      ))}
    </div>
  );
}

function UsageChart({
  summary,
  spaces,
}: {
  summary: BrowsingInsightSummary;
  spaces: readonly InsightSpace[];
}) {
  const columns = chartColumns(summary);
  const highest = Math.max(...columns.map(({ totalMs }) => totalMs));
  const share = (ms: number) => `${highest > 0 ? Math.min(100, (ms / highest) * 100) : 0}%`;
  const isHourly = summary.hours !== null;
  const used = columns
    .filter(({ totalMs }) => totalMs > 0)
    .map(({ name, totalMs }) => `${name} ${formatActiveDuration(totalMs)}`);
  const label = `Active time by ${isHourly ? 'hour' : 'day'}: ${used.join(', ') || 'no active time'}`;
  return (
    <>
      <div
        className={`insights-chart ${isHourly ? 'is-hourly' : `is-${summary.range}`}`}
        role="img"
        aria-label={label}
      >
        {columns.map(({ name, totalMs, bySpace }) => (
          <Stack
            key={name}
            className="insights-column"
            bySpace={bySpace}
            spaces={spaces}
            size={share(totalMs)}
            title={`${name} · ${formatActiveDuration(totalMs)}`}
          />
        ))}
        {!isHourly && highest > 0 && (
          <span className="insights-average" style={{ insetBlockEnd: share(summary.dailyAverageMs) }}>
            <span>avg</span>
          </span>
        )}
      </div>
      <div className="insights-axis" aria-hidden="true">
        {columns.map(({ name, label: text }) => (
          <span key={name}>{text}</span>
        ))}
      </div>
      {isHourly && highest === 0 && (
        <p>Hourly detail starts from the latest update. Earlier time is in the totals above.</p>
      )}
    </>
  );
}

function MostUsedSites({ summary, comparison }: { summary: BrowsingInsightSummary; comparison: string }) {
  const [isExpanded, setExpanded] = useState(false);
  const { sites, siteCount, previousTotalMs } = summary;
  const hasTrend = previousTotalMs > 0;
  const held = siteCount - sites.length;
  return (
    <section className="ui-card insights-sites" aria-label="Most used">
      <header>
        <h2>Most used</h2>
        {hasTrend && <small>Trend {comparison}</small>}
      </header>
      <ol>
        {(isExpanded ? sites : sites.slice(0, FIRST_SITES)).map((site) => (
          <li key={site.siteKey}>
            <SiteIcon {...site} />
            <span className="insights-site">
              <strong>{site.siteKey}</strong>
              <i style={{ inlineSize: `${(site.ms / (sites[0]?.ms || 1)) * 100}%` }} />
            </span>
            <span>{formatActiveDuration(site.ms)}</span>
            {hasTrend && <TrendBadge percent={site.changePercent} isNew />}
          </li>
        ))}
      </ol>
      {sites.length > FIRST_SITES && (
        <Button type="button" aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? 'Show fewer sites' : `Show ${held > 0 ? 'top' : 'all'} ${sites.length} sites`}
        </Button>
      )}
      {isExpanded && held > 0 && (
        <p>
          {held} less-used {held === 1 ? "site isn't" : "sites aren't"} listed.
        </p>
      )}
    </section>
  );
}

function SiteIcon({ siteKey, iconUrl }: SiteTime) {
  const [hasFailed, setFailed] = useState(false);
  return (
    <span className="insights-icon" aria-hidden="true">
      {iconUrl && !hasFailed ? (
        <img
          src={iconUrl}
          alt=""
          loading="lazy"
          referrerPolicy="no-referrer"
          onError={() => setFailed(true)}
        />
      ) : (
        siteKey.charAt(0).toUpperCase()
      )}
    </span>
  );
}

function TrendBadge({ percent, isNew }: { readonly percent: number | null; readonly isNew?: boolean }) {
  if (percent === null && !isNew) return null;
  const [tone, text] =
    percent === null
      ? ['new', 'New']
      : percent > 0
        ? ['up', `↑ ${percent}%`]
        : percent < 0
          ? ['down', `↓ ${-percent}%`]
          : ['flat', '→ 0%'];
  return <span className={`browsing-insights-trend is-${tone}`}>{text}</span>;
}

function colorOf(spaces: readonly InsightSpace[], key: string): string {
  return spaceColor(spaces.find((space) => space.key === key)?.color ?? 'neutral');
}
