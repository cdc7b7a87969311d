import { useEffect, useState } from 'preact/hooks';
import type { BrowserStage, BrowserTaskProgress } from '#shared/tasks/browser-progress.ts';
import {
  formatElapsed,
  normalizePageProgress,
  PAGE_PROGRESS_STAGES,
  TERMINAL_PAGE_PROGRESS_STAGES,
} from '../../conversation/progress-labels.ts';
import { ownerKey, type ProgressOwner, useExecutionProgress } from './use-execution-progress.ts';
import './ui-action-plan.css';

const TICK_MS = 1000;
const SLOW_MS = 30_000;
const WAITING_FOR_AI: readonly BrowserStage[] = ['plan', 'review', 'verify'];

export interface TaskProgressCardProps {
  readonly owner: ProgressOwner;
  /** What the page last told. Of a task that has ended or waits it says nothing of this one. */
  readonly initialProgress?: unknown;
  /** Milliseconds since the epoch. */
  readonly requestStartedAt?: number;
}

/** What the agent is doing in a page right now, and for how long it has been at it. */
export function TaskProgressCard(props: TaskProgressCardProps) {
  return <Card key={ownerKey(props.owner)} {...props} />;
}

function Card({ owner, initialProgress, requestStartedAt }: TaskProgressCardProps) {
  const [drawnAt] = useState(() => Date.now());
  const [now, setNow] = useState(drawnAt);
  const [live, setLive] = useState<BrowserTaskProgress | null>(null);
  useExecutionProgress(owner, ({ browserProgress }) => {
    const told = normalizePageProgress(browserProgress);
    if (told) setLive((shown) => (Number(shown?.updatedAt) > Number(told.updatedAt) ? shown : told));
  });

  const before = normalizePageProgress(initialProgress);
  const isAtWork = before && !TERMINAL_PAGE_PROGRESS_STAGES.has(before.stage);
  const progress: Partial<BrowserTaskProgress> = live ?? (isAtWork ? before : {});
  const {
    stage,
    startedAt = drawnAt,
    stageStartedAt = drawnAt,
    updatedAt,
    step,
    completed,
    total,
  } = progress;
  const isSettled = stage !== undefined && TERMINAL_PAGE_PROGRESS_STAGES.has(stage);
  useEffect(() => {
    if (isSettled) return undefined;
    const clock = setInterval(() => setNow(Date.now()), TICK_MS);
    return () => clearInterval(clock);
  }, [isSettled]);

  const elapsed =
    ((isSettled && updatedAt) || now) - Math.min(drawnAt, startedAt, requestStartedAt ?? drawnAt);
  const waiting = elapsed >= TICK_MS ? 'Waiting for a response' : 'Preparing your request';
  const isCounted = stage === 'fill' && completed !== undefined && Boolean(total);
  const waitsForAi = !stage || WAITING_FOR_AI.includes(stage);
  return (
    <section className="browser-task-progress" aria-label="Task progress">
      <p role="status">
        {stage ? PAGE_PROGRESS_STAGES[stage] : waiting}
        {isCounted && ` · ${completed} of ${total} inputs`}
      </p>
      {isCounted && <progress aria-label="Canvas inputs executed" value={completed} max={total} />}
      <small>
        {formatElapsed(elapsed)} elapsed{step ? ` · Step ${step}` : ''}
      </small>
      {!isSettled && now - stageStartedAt >= SLOW_MS && (
        <small>{waitsForAi ? 'Still waiting for the AI response.' : 'This stage is taking longer.'}</small>
      )}
    </section>
  );
}
