/*
 * Infers from the facts in a result what was done for it and puts that into rows of title, status
 * and one sentence. `buildPerformedSteps` hands the execution facts and the details to one small
 * function per row; a function that returns null leaves its row out, and the order of the array is
 * the order on screen. Nothing is recorded along the way, so a row is only as good as the facts it
 * reads. Rows marked `internal` are held back by `performedSteps.renderResult`.
 */
import { isRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type {
  PerformedStep,
  PerformedStepsBuilderFeature,
} from '../../../contracts/tasks/answers/result-features.ts';

/** The members of a result. Many are agreed on and not written yet: "Not called yet" in ARCHITECTURE.md names them. */
type Facts = Readonly<Record<string, unknown>>;

/**
 * Fills the sentence when the result names no model.
 */
const MODEL = 'configured model';
/** Ways to find a value without asking a model. */
const LOCAL_EXTRACTION: Readonly<Record<string, string>> = Object.freeze({
  heuristic: 'Local heuristic/regex',
  recipe_regex: 'Cached extraction recipe',
  recipe_cached_value: 'Recent cached value',
});

/** Tells from a result what was done for it, step by step. */
export const performedStepsBuilder: PerformedStepsBuilderFeature = {
  init: ({ formatMs }) => ({
    buildPerformedSteps(result) {
      // A result without `execution` is read as if it were the execution itself, so facts at its
      // top level count too. Only null or undefined falls back: an empty `execution` object is
      // used as it is.
      const execution: Facts = result.execution ?? (result as Facts);
      const details: Facts = membersOf(result.details);
      return [
        evidenceStep(execution, details),
        workflowStep(execution),
        plannerStep(execution, details),
        executionStep(execution),
        extractionStep(execution),
        recipeStep(execution),
        screenshotStep(execution),
        suggestionsStep(execution),
        timingStep(execution, formatMs),
      ].filter((step) => step !== null);
    },
  }),
};

function evidenceStep({ evidenceCache }: Facts, { data, cachedAnswer }: Facts): PerformedStep {
  const evidence = membersOf(evidenceCache);
  // Only a literal true counts as answered; other truthy values leave the row skipped.
  const isAnswered = membersOf(cachedAnswer).canAnswer === true;
  const source = evidence.title || evidence.url || 'cached result';
  const noEvidence =
    membersOf(data as Unread<PlannedTurn>).use_evidence_cache === false
      ? 'Skipped reuse because this is a new task.'
      : 'No previous evidence cache was available.';
  // The reasons are ranked: a cache record or a cached answer means that a check took place,
  // whatever the planner said. Only without both does `use_evidence_cache` decide, where false
  // means a new task and anything else means that there was no cache.
  const notReused =
    isRecord(evidenceCache) || cachedAnswer
      ? 'Checked previous page evidence but did not reuse it.'
      : noEvidence;
  return {
    title: 'Evidence cache',
    internal: true,
    status: isAnswered ? 'done' : 'skipped',
    detail: isAnswered ? `Answered from previous page evidence: ${source}` : notReused,
  };
}

function workflowStep({ skillCache }: Facts): PerformedStep {
  const { hit, id } = membersOf(skillCache);
  return {
    title: 'Cached workflow lookup',
    internal: true,
    status: hit ? 'done' : 'skipped',
    detail: hit ? `Matched ${id || 'saved automation'}.` : 'No cached automation was used for this request.',
  };
}

function plannerStep({ skillCache }: Facts, { source, model, data }: Facts): PerformedStep {
  const isCached = membersOf(skillCache).hit === true;
  // A cached automation outranks the planner's own traces: with `hit` true the row is skipped even
  // if `source` is "openai". Otherwise that source or any `data` is proof enough of a planner
  // call, and a result with neither is put down to a local command.
  const isPlanned = !isCached && (source === 'openai' || Boolean(data));
  const skipped = isCached
    ? 'Skipped because a cached automation matched before planner routing.'
    : 'Skipped because a direct local command route matched.';
  return {
    title: 'OpenAI planner',
    internal: true,
    status: isPlanned ? 'done' : 'skipped',
    detail: isPlanned
      ? `Called ${model || MODEL} to classify the task and build an executable command.`
      : skipped,
  };
}

function executionStep({ ok, action, source, url }: Facts): PerformedStep {
  // Only an explicit false blocks; a result that says nothing of `ok` counts as done.
  const status = ok === false ? 'blocked' : 'done';
  // The action is compared through `actionFrom`, but the sentence shows its text as the result
  // holds it. With a `url`, the two are joined by "at".
  if (actionFrom(action) !== 'direct_answer') {
    const detail = `${textOf(action)}${url ? ` at ${url}` : ''}`;
    return { title: 'Browser/API execution', status, detail };
  }
  const route = source === 'openai_web' ? 'OpenAI web/knowledge route' : 'OpenAI';
  const detail = `Answered directly with ${route}; no browser automation was needed.`;
  return { title: 'OpenAI direct answer', status, detail };
}

function extractionStep({ extractionSource, extractionModel }: Facts): PerformedStep | null {
  // Without a source no extraction is known of, so the row is left out rather than shown as
  // skipped.
  const source = textOf(extractionSource);
  if (!source) return null;
  // The check for an own member keeps a source such as "constructor" from finding something
  // inherited from `Object.prototype`.
  const local = Object.hasOwn(LOCAL_EXTRACTION, source) && LOCAL_EXTRACTION[source];
  // Drops the "openai_" prefix, so "openai_text" reads "text"; the HTML source has wording of its
  // own.
  const evidence = source === 'openai_html' ? 'HTML/text' : source.replace(/^openai_/, '');
  return {
    title: 'OpenAI extraction',
    status: source.startsWith('openai') ? 'done' : 'skipped',
    detail: local
      ? `Skipped. ${local} was sufficient.`
      : `Called ${extractionModel || 'the configured OpenAI model'} using ${evidence} evidence.`,
  };
}

function recipeStep({ extractionRecipe, extractionSource }: Facts): PerformedStep | null {
  if (!isRecord(extractionRecipe)) return null;
  const { key, regexes, selectors } = extractionRecipe;
  // Only "recipe_regex" says that the recipe itself found the value. With any other source the row
  // tells how many regexes and selectors the recipe holds, for example "3 regexes and 1
  // selectors".
  const isUsed = extractionSource === 'recipe_regex';
  return {
    title: 'Extraction recipe cache',
    status: isUsed ? 'done' : 'skipped',
    detail: isUsed
      ? `Used cached recipe ${textOf(key)}.`
      : `Saved/updated recipe ${textOf(key)} with ${listOf(regexes).length} regexes and ${listOf(selectors).length} selectors.`,
  };
}

function screenshotStep({ screenshotUsed }: Facts): PerformedStep | null {
  // Undefined means that the result says nothing of screenshots, and gives no row. False is a
  // statement, and gives a skipped one.
  if (screenshotUsed === undefined) return null;
  return {
    title: 'Screenshot extraction',
    status: screenshotUsed ? 'done' : 'skipped',
    detail: screenshotUsed
      ? 'Captured screenshot and used visual extraction fallback.'
      : 'Skipped because text extraction found the needed value first.',
  };
}

function suggestionsStep({ nextActionsSource }: Facts): PerformedStep | null {
  if (!nextActionsSource) return null;
  // The fact may be an object with a `source` or the bare source itself; the default makes both
  // pass through the same comparisons below.
  const { source = nextActionsSource, model, error } = membersOf(nextActionsSource);
  const title = 'Suggested actions';
  if (source === 'openai') {
    const detail = `Generated once with ${model || MODEL} and cached with the extraction recipe when possible.`;
    return { title, status: 'done', detail };
  }
  if (source === 'extraction_recipe_cache') {
    return { title, status: 'done', detail: 'Used cached actions from the extraction recipe.' };
  }
  // Any other source ends here as skipped, with its error as the explanation if it has one.
  return { title, status: 'skipped', detail: textOf(error || 'No follow-up suggestions were generated.') };
}

function timingStep({ timings }: Facts, formatMs: (ms: number) => string): PerformedStep | null {
  const { totalMs, navigationMs, extractionMs } = membersOf(timings);
  // The total is the condition for the row: navigation or extraction times alone do not show.
  if (!totalMs) return null;
  // Parts that are missing or zero are dropped. A total of 5000, a navigation of 0 and an
  // extraction of 1200 leave two entries, the total first.
  const times = [
    ['total', totalMs],
    ['navigation', navigationMs],
    ['extraction', extractionMs],
  ].filter(([, time]) => time);
  const detail = times.map(([name, time]) => `${name} ${formatMs(Number(time))}`).join(', ');
  return { title: 'Timing captured', status: 'done', detail };
}
