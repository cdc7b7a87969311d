import type { ReplyData } from '#shared/ai/replies/replies.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { RecordedTarget, WorkflowRecording } from '#shared/workflows/recording.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { controlName, enterInText } from '../recording/recording-format.ts';
import type { ValidationRecords } from './validation-records.ts';

const MOST_REMEMBERED = 100;

export type Analysis =
  | { readonly ok: true; readonly data: ReplyData<'analyzeRecordedWorkflowWithAI'> }
  | { readonly ok: false; readonly error: string };

export type AnalyzeRecording = (goal: string, recording: WorkflowRecording) => Promise<Analysis>;

/**
 * Asks the AI how many of a recording's steps may run without approval, whether it reaches its goal, and by what
 * one sees that. A failure is a result, and is remembered nowhere.
 */
export function createSafetyAnalysis(
  ai: Pick<HostedAI, 'analyzeRecordedWorkflowWithAI'>,
  records: ValidationRecords,
): AnalyzeRecording {
  const memo = new Map<string, Promise<Analysis>>();

  async function ask(facts: ReturnType<typeof analysisFacts>): Promise<Analysis> {
    try {
      const { ok, data, error } = await ai.analyzeRecordedWorkflowWithAI(facts);
      return ok === true ? { ok, data: membersOf(data) } : { ok: false, error: textOf(error) };
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  }

  async function analyzeCachedRecording(facts: ReturnType<typeof analysisFacts>): Promise<Analysis> {
    const key = JSON.stringify(facts);
    const asked = memo.get(key) ?? ask(facts);
    memo.set(key, asked);
    const [oldest = ''] = memo.keys();
    if (memo.size > MOST_REMEMBERED) memo.delete(oldest);
    const analysis = await asked;
    if (!analysis.ok && memo.get(key) === asked) memo.delete(key);
    return structuredClone(analysis);
  }

  return async function analyzeRecordedWorkflowReplaySafety(goal, recording) {
    const known = (await records.read(goal, recording)).analysis;
    if (known?.ok) return { ok: true, data: membersOf(known.data) };
    const analysis = await analyzeCachedRecording(analysisFacts(goal, recording));
    if (analysis.ok) await records.add(goal, recording, { analysis });
    return analysis;
  };
}

/** The name of a key in a step's facts. A letter may be typed on a cell, too. */
const keyName = (key = 'Enter') => (/^(Shift\+)?.$/.test(key) ? 'a letter' : key);

/** What kind of control each step touches and what that is called: no selector, no site, no text that was typed. */
function analysisFacts(goal: string, { startUrl, endUrl = '', steps, leavesOutSecrets }: WorkflowRecording) {
  return {
    goal,
    steps: steps.map((step, index) => ({
      index,
      action: step.action,
      ...describe(step),
      ...(step.action === 'press' && {
        key: enterInText(steps, index) === 'new line' ? 'Enter for a new line' : keyName(step.key),
      }),
      ...(step.action === 'drag' && { destination: describe(step.destination ?? {}) }),
    })),
    context: {
      startRoute: recordedWorkflowRouteState(startUrl),
      endRoute: recordedWorkflowRouteState(endUrl),
      navigationCount: steps.filter(({ action }) => action === 'goto').length,
      ...(leavesOutSecrets && { leavesOutSecrets }),
    },
  };
}

function describe(target: RecordedTarget) {
  const { role, control } = target;
  const { tag = null, inputType = null, autocomplete = null, formMethod = null } = control ?? {};
  const facts = {
    tag,
    inputType,
    autocomplete,
    required: !!control?.required,
    submit: !!control?.submit,
    formMethod,
  };
  return { role: role ?? null, label: controlName(target) ?? null, control: control ? facts : null };
}

/** What tells one page of a site from another without telling what the user did there. */
function recordedWorkflowRouteState(address: string) {
  const url = URL.parse(address);
  if (!url) return null;
  const queryKeys = [...new Set(url.searchParams.keys())].sort();
  return { path: url.pathname || '/', queryKeys, hasFragment: url.hash !== '' };
}
