import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import {
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { compactWorkspaceHistory } from '#shared/policy/context/compact-history.ts';
import type { EvidenceCache } from '#shared/turns/execution.ts';
import { reasonFrom } from '#shared/turns/reasons.ts';
import { throwIfRequestCancelled } from '../execution/request-cancellation.ts';
import { executionProgress } from '../execution/scope.ts';
import { requireFeatureContext } from '../hosted/ai/context-budgets.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { approvedStepIsDone } from '../turns/approvals/approved-run.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';
import { runWorkspaceCommand } from './commands/commands.ts';
import { hasSandbox, type System } from './commands/run-program.ts';
import { fetchGitHubPullRequest } from './github-pull-request.ts';
import { listWorkspaceDirectory, readWorkspaceFile, searchWorkspaceFiles } from './read-files.ts';
import { type OpenPages, savePageScreenshot } from './screenshot.ts';
import { failed, type ToolInputs, type ToolResult, type Workspace } from './tool-results.ts';
import { resolveWorkspacePath } from './workspace-path.ts';
import { applyWorkspacePatch, writeWorkspaceFile } from './write-files.ts';

const MAX_TOOL_STEPS = 16;
const MAX_TRANSCRIPT_TEXT = 24_000;
const MOST_PAUSED_RUNS = 20;

const action = 'workspace_agent' as const;

const [TEXT, MAYBE_TEXT, MAYBE_FLAG] = ['string', 'string|null', 'boolean|null'];

interface Tool {
  readonly effect: 'read' | 'state_change' | 'dynamic';
  readonly input: { readonly [Name in keyof ToolInputs]?: string };
  run(workspace: Workspace & OpenPages, parameters: ToolInputs): Promise<ToolResult>;
  /** Arguments of which the transcript only keeps the size. */
  readonly redacted?: readonly (keyof ToolInputs)[];
}

const TOOLS = new Map(
  Object.entries<Tool>({
    read_file: { effect: 'read', input: { path: TEXT }, run: readWorkspaceFile },
    list_directory: {
      effect: 'read',
      input: { path: TEXT, recursive: MAYBE_FLAG },
      run: listWorkspaceDirectory,
    },
    search_files: {
      effect: 'read',
      input: { query: TEXT, path: MAYBE_TEXT, glob: MAYBE_TEXT },
      run: searchWorkspaceFiles,
    },
    write_file: {
      effect: 'state_change',
      input: { path: TEXT, content: TEXT, overwrite: MAYBE_FLAG },
      run: writeWorkspaceFile,
      redacted: ['content'],
    },
    apply_patch: {
      effect: 'state_change',
      input: { path: TEXT, expected: TEXT, replacement: TEXT, replace_all: MAYBE_FLAG },
      run: applyWorkspacePatch,
      redacted: ['expected', 'replacement'],
    },
    run_command: {
      effect: 'dynamic',
      input: { program: TEXT, args: 'string[]', cwd: MAYBE_TEXT },
      run: runWorkspaceCommand,
    },
    save_screenshot: {
      effect: 'state_change',
      input: { path: MAYBE_TEXT, url: MAYBE_TEXT, overwrite: MAYBE_FLAG },
      run: savePageScreenshot,
    },
    get_github_pull_request: {
      effect: 'read',
      input: { pr: TEXT, repository: MAYBE_TEXT, cwd: MAYBE_TEXT },
      run: fetchGitHubPullRequest,
    },
  }),
);

interface Step {
  readonly tool: string;
  readonly arguments: JsonRecord;
}

type TranscriptEntry = Step & { readonly step: number; readonly result: ReturnType<typeof transcriptResult> };

/** A run that waits for the user. It holds what files say, so pages get only its token. */
interface PausedRun {
  readonly goal: string;
  readonly cwd: string;
  readonly transcript: readonly TranscriptEntry[];
  /** What the user had said last. */
  readonly said?: string;
  /** The step that was shown for approval. Once that is given, this very step runs. */
  readonly shown?: Step;
}

/** The agent for local folders: the hosted planner chooses one tool at a time, and has no leave but the user's. */
export function createWorkspaceAgent({ ai, productPolicy }: Pick<RuntimeServices, 'ai' | 'productPolicy'>) {
  const pausedRuns = new Map<unknown, PausedRun>();

  /** `reply` is what the user has said last. */
  return async function runWorkspaceAgent(
    given: Workspace & OpenPages & System,
    parameters: ActionRequest['parameters'],
    reply = '',
  ): Promise<ToolResult> {
    const budgets = productPolicy.getDesktopProductPolicy()?.executionBudgets;
    if (!budgets) return failed('product_policy_unavailable', 'Refresh product settings and try again.');
    const budget = Math.min(MAX_TOOL_STEPS, budgets.workspaceSteps);
    const asked = textOf(parameters.description || parameters.goal || parameters.command).trim();
    if (!asked) return failed('workspace_goal_required', 'Describe the workspace outcome to complete.', true);
    let cwd: string;
    try {
      cwd = (await resolveWorkspacePath(textOf(parameters.cwd), given)).path;
    } catch (error) {
      return failed(reasonFrom(errorCode(error)) ?? 'workspace_path_invalid', errorMessage(error), true);
    }

    const { source } = parameters;
    const { workspaceRun } = parameters;
    const earlier = isRecord(workspaceRun) ? heldRun(workspaceRun) : pausedRuns.get(workspaceRun);
    pausedRuns.delete(workspaceRun);
    const resumed = earlier?.cwd === cwd ? earlier : undefined;
    // Who tries again only repeats what they had asked for.
    const isAnswer = resumed && !resumed.shown && reply && reply !== resumed.said;
    const goal = isAnswer ? `${asked}\n\nThe user answered: ${reply}` : asked;
    const workspace = { ...given, confinedTo: cwd };
    const { kept, changed } = await readChangedFiles(resumed?.transcript ?? [], workspace);
    const transcript = [...kept, ...changed].map((entry, at) => ({ ...entry, step: at + 1 }));
    const token = randomUUID();
    let approved = resumed?.goal === goal ? resumed.shown : undefined;

    while (transcript.length < budget) {
      const isApproved = approved !== undefined;
      const step =
        approved ?? (await planStep({ goal, sourceMaterial: source ?? null, cwd }, transcript, given));
      approved = undefined;
      if ('ok' in step) return step.needsUserInput ? pause(step) : toldWithChanges(step);
      executionProgress('workspace_tool');
      const result = await (TOOLS.get(step.tool)?.run(workspace, step.arguments) ??
        failed('workspace_tool_not_allowed', `Unknown workspace tool: ${step.tool}`));
      if (result.reason === 'permission_required') {
        const { path } = membersOf(result.pendingTask);
        // A whole text that was made from the old one would undo what has come into the file since.
        const isOutdated = step.tool === 'write_file' && changed.some((read) => read.result.path === path);
        if (isApproved && isOutdated) continue;
        return pause(result, { ...step, arguments: { ...result.pendingTask } });
      }
      transcript.push({ step: transcript.length + 1, ...redacted(step), result: transcriptResult(result) });
      // Who stops the run here goes on from here.
      if (isApproved && result.ok) approvedStepIsDone(keep().pendingTask);
      if (result.needsUserInput) return pause(result);
    }
    const message = `The workspace task reached the ${budget}-step safety limit before it could verify completion.`;
    return toldWithChanges(failed('workspace_step_limit', message));

    /**
     * A result that tells what was changed. The planner may say "I changed it" without having done so, and "I could
     * not" behind a change that was approved.
     */
    function toldWithChanges(result: ToolResult): ToolResult {
      const names = changedFiles().join(', ');
      // What a command in the sandbox has changed is not known here.
      const mayHaveMore =
        hasSandbox(given) && transcript.some(({ tool, result: { ok } }) => ok && tool === 'run_command');
      const hasNone = names === '' && !mayHaveMore && parameters.enforcedRisk === 'state_change';
      const fact = hasNone ? 'No file was changed.' : !result.ok && names && `Saved before that: ${names}.`;
      return fact ? { ...result, message: `${result.message}\n\n${fact}` } : result;
    }

    function changedFiles(): readonly string[] {
      return [...new Set(changesIn(transcript).map(({ path }) => basename(textOf(path))))];
    }

    function pause(result: ToolResult, shown?: Step): ToolResult {
      const { pendingTask, run } = keep(shown);
      // What is approved goes on from here, also after a restart.
      const approvedStep = { action, parameters: { ...pendingTask, workspaceRun: run } };
      // A correction goes on with the run in a turn of its own, which knows of no approval.
      const hasEarlierSteps = changedFiles().length > 0;
      return { ...result, pendingTask, ...(shown && { approvedStep, hasEarlierSteps }) };
    }

    function keep(shown?: Step) {
      const run: PausedRun = { goal, cwd, transcript, said: reply, shown };
      pausedRuns.set(token, run);
      for (const oldest of [...pausedRuns.keys()].slice(0, -MOST_PAUSED_RUNS)) pausedRuns.delete(oldest);
      const originalCommand = textOf(parameters.originalCommand || parameters.command || (shown && goal));
      const task = { action, description: goal, cwd, workspaceRun: token };
      const given = {
        ...(Boolean(source) && { source }),
        ...(originalCommand && { originalCommand }),
        // Whoever asks what would be written means the very words.
        ...(shown && { proposedStep: shown }),
      };
      return { run, pendingTask: { ...task, ...given } };
    }
  };

  /** The next step, or the result with which the run ends. */
  async function planStep(
    facts: { readonly goal: string; readonly sourceMaterial: unknown; readonly cwd: string },
    transcript: readonly TranscriptEntry[],
    system: System,
  ): Promise<Step | ToolResult> {
    const ask = async () =>
      ai.planWorkspaceToolStepWithAI({
        ...facts,
        transcript: compactWorkspaceHistory(transcript, requireFeatureContext(productPolicy, 'workspace')),
        tools: Array.from(TOOLS, ([name, { effect, input }]) => ({
          name,
          // Without a sandbox only commands that read can run.
          effect: effect === 'dynamic' && !hasSandbox(system) ? 'read' : effect,
          input,
          contractVersion: 1,
        })),
      });
    const reply = await ask().catch(
      (error): AIReply<'planWorkspaceToolStepWithAI'> => ({ reason: errorMessage(error) }),
    );
    throwIfRequestCancelled();
    const { ok, status, tool, reason, assistant_message: message } = reply;
    const said = (otherwise: string) => textOf(message || reason || otherwise);
    if (ok !== true) {
      return failed(
        'workspace_planner_unavailable',
        textOf(reason || reply.error || 'The workspace planner is unavailable.'),
      );
    }
    if (status === 'completed') return completed(facts.cwd, transcript, textOf(message).trim());
    if (status === 'needs_input')
      return failed('workspace_input_required', said('More information is required.'), true);
    if (status === 'blocked')
      return failed('workspace_task_blocked', said('The workspace task could not continue.'));
    if (status !== 'tool_call' || !tool) {
      return failed('workspace_plan_invalid', 'The workspace planner returned an invalid tool step.');
    }
    // Only the user can approve, never a plan.
    const chosen = Object.entries(membersOf(reply.arguments)).filter(
      ([name, value]) => value !== null && name !== 'approvedStateChange',
    );
    return { tool: textOf(tool), arguments: { cwd: facts.cwd, ...Object.fromEntries(chosen) } };
  }
}

/** A run as it was kept with its proposal, which only the runtime can write. */
function heldRun({ goal, cwd, transcript, shown }: UnreadMembers<PausedRun>): PausedRun | undefined {
  if (!isRecord(shown)) return undefined;
  const { tool, arguments: given } = membersOf(shown as Unread<Step>);
  const step = { tool: textOf(tool), arguments: membersOf(given) };
  return {
    goal: textOf(goal),
    cwd: textOf(cwd),
    transcript: listOf<unknown>(transcript) as TranscriptEntry[],
    shown: step,
  };
}

/**
 * What a run that goes on has done so far, and apart from that the files it has read which hold something else by now, as
 * they are: it would build on their old text.
 */
async function readChangedFiles(transcript: readonly TranscriptEntry[], workspace: Workspace) {
  const kept: TranscriptEntry[] = [];
  const changed: TranscriptEntry[] = [];
  for (const entry of transcript) {
    const wasRead = entry.tool === 'read_file' && entry.result.ok;
    const now = wasRead && transcriptResult(await readWorkspaceFile(workspace, entry.arguments));
    if (!now || (now.text === entry.result.text && now.bytes === entry.result.bytes)) kept.push(entry);
    else changed.push({ ...entry, result: { ...now, path: entry.result.path } });
  }
  return { kept, changed };
}

/** What came of each change that was made, in their order. */
function changesIn(transcript: readonly TranscriptEntry[]) {
  return transcript.flatMap(({ tool, result }) =>
    result.ok && TOOLS.get(tool)?.effect === 'state_change' ? [result] : [],
  );
}

function redacted({ tool, arguments: given }: Step): Step {
  const sizes = TOOLS.get(tool)?.redacted?.map((name) => [
    name,
    `[${Buffer.byteLength(textOf(given[name]))} bytes]`,
  ]);
  return { tool, arguments: { ...given, ...Object.fromEntries(sizes ?? []) } };
}

function transcriptResult({
  ok,
  reason = null,
  path,
  bytes,
  content,
  output,
  message,
  pullRequest,
  entries,
}: ToolResult) {
  const text = textOf(content ?? output ?? message ?? reason).slice(0, MAX_TRANSCRIPT_TEXT);
  return {
    ok,
    reason,
    path: path ?? null,
    ...(bytes !== undefined && { bytes }),
    text,
    ...(pullRequest && { pullRequest }),
    ...(entries && { entries }),
  };
}

function completed(cwd: string, transcript: readonly TranscriptEntry[], said: string): ToolResult {
  const message = said || 'Workspace task completed.';
  const run = { cwd, steps: transcript.length };
  const toolTrace = transcript.map(({ result: { ok, reason, path }, ...step }) => ({
    ...step,
    ok,
    reason,
    path,
  }));
  const evidenceCache: EvidenceCache = {
    action: 'workspace_agent',
    path: cwd,
    title: basename(cwd),
    summary: message,
    extractedData: run,
  };
  // The last one, as a run's own file: the answer has the buttons that open it.
  const { path, bytes } = changesIn(transcript).at(-1) ?? {};
  const written = path && bytes !== undefined && { path, bytes };
  return { ok: true, ...run, ...written, toolTrace, message, presentation: 'conversation', evidenceCache };
}
