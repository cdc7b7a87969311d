import type { ReplyData } from '#shared/ai/replies/replies.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { Observation } from '../../../contracts/tasks/answers/debug-timings.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { formatMs } from '../../../page/utilities/format-utils.ts';
import { feature } from '../../feature.ts';

type Extras = Pick<Observation, 'kind' | 'children'>;

export function renderObservations(result: TaskResult): void {
  const timings = feature('debugTimings');
  if (timings.isEnabled())
    timings.render({ items: resultObservations(result), preview: result.execution?.preview });
}

/**
 * Where the time of a result went, and a few facts about it, for the drawer of debug timings. Nothing writes an
 * execution's own `timings` yet.
 */
function resultObservations(result: TaskResult): Observation[] {
  const execution = membersOf<unknown>(result.execution ?? result);
  const request = membersOf(membersOf(result.details).requestTimings ?? execution.requestTimings);
  const steps = records(execution.trace).flatMap(({ op, durationMs }, index) =>
    measured(`Playwright step ${index + 1} · ${textOf(op) || 'browser action'}`, durationMs),
  );
  return [
    ...timed('Request total', request.totalMs, { kind: 'summary' }),
    ...requestItems(request, membersOf(execution.timings)),
    ...timed('Client request + response', result.clientTimings?.requestMs, { kind: 'outer' }),
    ...item('Sandbox steps', completion(execution.trace), { children: steps }),
    ...Object.entries(metadata(execution, result)).flatMap(([label, value]) =>
      item(label, textOf(value), { kind: 'metadata' }),
    ),
  ];
}

function requestItems(request: JsonRecord, timings: JsonRecord): Observation[] {
  const ai = records(request.aiCapabilities).flatMap(({ capability, status, durationMs }) => {
    const label = ['OpenAI', capability || 'AI call', status !== 'ok' && status].filter(Boolean).join(' · ');
    return timed(label, durationMs);
  });
  const local = [
    ...timed('Browser runtime startup', timings.browserBootstrapMs),
    ...ai,
    ...browserItem(timings),
  ];
  const phases = records(request.phases);
  if (phases.length > 0) {
    return phases.flatMap(({ name, durationMs }) =>
      measured(textOf(name), durationMs, {
        kind: 'phase',
        children: name === 'Local orchestration' ? local : [],
      }),
    );
  }
  return [
    ...timed('Browser runtime startup', request.runtimeMs),
    ...timed('Automation matching', request.workflowMatchMs),
    ...timed('Recorded automation replay', request.replayMs),
    ...timed('Local orchestration', request.localExecutionMs, { children: local }),
    ...timed('Backend automation', request.backendMs),
    ...ai,
  ];
}

function browserItem(timings: JsonRecord): Observation[] {
  const waits = [
    ...timed('Stripe balance readiness', timings.balanceReadyMs),
    ...timed('Page body text wait', timings.bodyTextMs),
  ];
  const children = [
    ...timed('Browser navigation', timings.navigationMs),
    ...timed('Page render wait', timings.renderWaitMs, { children: waits }),
    ...timed('Page snapshot', timings.snapshotMs),
    ...timed('Browser extraction', timings.extractionMs),
    ...timed('Browser preview', timings.previewMs),
  ];
  return timed('Playwright / browser execution', timings.playwrightMs || timings.totalMs, { children });
}

function metadata(execution: JsonRecord, result: TaskResult): JsonRecord {
  const cache = membersOf(execution.skillCache);
  const issue = membersOf(
    actionFrom(execution.action) === 'jira_issue_lookup' && membersOf(execution.extraction).data,
  ) as ReplyData<'extractJiraIssueLookupWithAI'>;
  const { started, engaged } = membersOf(execution.playback);
  return {
    Command: execution.executableCommand || result.executableCommand,
    URL: execution.url,
    Page: execution.title,
    'Skill cache': cache.hit ? cache.id : '',
    'Extraction route': execution.extractionSource,
    'Jira steps': completion(membersOf(execution.jira).trace),
    Issue: issue.issue_key,
    Assignee: issue.assignee,
    Status: issue.status,
    Playback: execution.playback && (started || engaged ? 'Started' : 'Needs attention'),
  };
}

function completion(trace: unknown): string {
  if (!Array.isArray(trace)) return '';
  return `${records(trace).filter(({ ok }) => ok).length}/${trace.length} completed`;
}

function records(list: unknown): JsonRecord[] {
  return listOf(list).map(membersOf);
}

/** An entry for what took some time, or nothing. */
function timed(label: string, ms: unknown, extras?: Extras): Observation[] {
  return ms ? measured(label, ms, extras) : [];
}

function measured(label: string, ms: unknown, extras?: Extras): Observation[] {
  return Number.isFinite(ms) ? item(label, formatMs(Number(ms)), extras) : [];
}

function item(label: string, value: string, extras?: Extras): Observation[] {
  return label && value ? [{ label, value, ...extras }] : [];
}
