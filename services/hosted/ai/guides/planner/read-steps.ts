// The steps of a plan as the application calls what is in them, whatever small models call it.
import { type JsonRecord, listOf, membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import { referencedTaskPlanStepIds } from '#shared/tasks/task-plan-references.ts';
import { siteName } from '#shared/web/site-name.ts';
import { connectedProviders } from '../../../providers/contract.ts';
import { mostlyIn } from '../../model/bare-text.ts';
import { BROWSE, OPEN } from '../actions.ts';
import { UnfitReply } from '../guide.ts';
import { addsSomething, hasAllWork } from '../same-thing.ts';
import { type StepInput, withKnownNames, zoneOfCity } from '../step-inputs.ts';
import { connectSteps, refersToStep, stepId } from './connect-steps.ts';
import { appTools, namesConnectedApp } from './connected-apps.ts';
import type { Facts } from './facts.ts';
import { tasksGoneOnWith } from './gone-on-with.ts';
import type { Plan, Step } from './plan.ts';
import { planOf, waitingList } from './waiting.ts';

/** The steps as the application calls what is in them. */
export const stepsOf = (plan: Plan, facts: Facts): Step[] =>
  (plan.steps ?? []).map((written) => {
    const step = withWholeAddress(written, facts);
    const named = withKnownNames(
      inConnectedApp(withAppLabel(asWorkInApp(step, facts), facts), facts),
      textOf(facts.localNow),
    );
    const known = heldBack(inNamedPlace(withEffectOfWaiting(named, plan, facts), facts), facts);
    // What waits has its place, be it the app or its website.
    return inFolder(
      addingToFile(plan.relationship === 'continue_pending' ? known : withoutWebsite(known, facts), facts),
      facts,
    );
  });

/**
 * A step with the whole address of a page. "/shop" is a part of the open site, and no words to search the web
 * for.
 */
function withWholeAddress(step: Step, { currentUrl }: Facts): Step {
  const part = textOf(step.input?.url_or_query);
  const whole = part.startsWith('/') && URL.parse(part, textOf(currentUrl))?.href;
  return whole ? { ...step, input: { ...step.input, url_or_query: whole } } : step;
}

/**
 * A step with the zone of the place that was named. Asked for the time in Tokyo, small models leave that out
 * or give that of this place, whose time would be told.
 */
function inNamedPlace(step: Step, { message, schedulingContext }: Facts): Step {
  const given = textOf(step.input?.timeZone);
  const isHere = !given || given === membersOf(schedulingContext).timeZone;
  if (step.action !== 'get_current_time' || !isHere) return step;
  const [, place = ''] =
    /(?<!\p{L})in (?!(?:an?|the|my|words)(?!\p{L}))((?:[\p{L}.'’-]+ ?){1,4})/iu.exec(textOf(message)) ?? [];
  const words = place.trim().split(' ');
  const timeZone = words.flatMap((_, at) => zoneOfCity(words.slice(0, at + 1).join(' ')) ?? [])[0];
  if (place && !given && !timeZone) {
    throw new UnfitReply(`timeZone is missing: the person asks for the time in ${place.trim()}.`, {
      cannot: `I don’t know the time zone of ${place.trim()}. Ask me for a larger city that has the same time.`,
      standsByRefusal: true,
    } satisfies Plan);
  }
  return timeZone ? { ...step, input: { ...step.input, timeZone } } : step;
}

/**
 * A step that sends what the waiting one was to send. "My name is missing": what is corrected in a form is
 * still to be sent with it, though the model doesn't say so again.
 */
function withEffectOfWaiting(step: Step, plan: Plan, facts: Facts): Step {
  const { action, changes, input } = step;
  const waiting = tasksGoneOnWith(plan, facts).findLast((task) => task.action === BROWSE);
  const isTold = (changes ?? input?.changes ?? input?.sends) !== undefined;
  if (action !== BROWSE || !waiting || isTold || plan.steps?.length !== 1) return step;
  const { sends, enforcedRisk } = waiting;
  const isChange = sends === true || enforcedRisk === 'state_change';
  return isChange ? { ...step, changes: true, input: withoutAbsent({ ...input, sends }) } : step;
}

/**
 * A step that sends nothing when the person has said so. "Don't send it" is more than a model's word that it
 * does.
 */
function heldBack(step: Step, { message }: Facts): Step {
  const isHeld = step.action === BROWSE && step.input?.sends && NOT_YET.test(textOf(message));
  return isHeld ? { ...step, changes: true, input: { ...step.input, sends: false } } : step;
}

const SENDING = '(?:send|submit|book|order|post|publish|press)';

/** Words for not sending yet, but not "don't send it to Ana": the others are to get it. */
const NOT_YET = new RegExp(
  [
    `(?:n['’]?t|(?<!\\p{L})not) ${SENDING}(?!\\p{L})[^.,;:!?\\n]{0,20} yet(?!\\p{L})`,
    `(?<!\\p{L})(?:do(?:n['’]?t| not) ${SENDING}|without ${SENDING}t?ing)(?: (?:it|this|that|them|anything|the form))?(?=\\s*(?:[.,;!\\n]|$|(?:but|and|until)(?!\\p{L})))`,
    '(?<!\\p{L})(?:nicht (?:ab)?(?:schicken|senden)|ohne (?:es |sie )?ab(?:zuschicken|zusenden)|noch nicht (?:ab)?(?:schick|send|buch|bestell))',
  ].join('|'),
  'iu',
);

/**
 * A step that reads a file before it adds to it. "Add eggs to list.txt" makes small models write a file of
 * nothing but eggs, in place of the old one, which they don't know. Whoever works on local files reads it
 * first.
 */
function addingToFile(step: Step, facts: Facts): Step {
  const { action, input = {} } = step;
  const message = textOf(facts.message);
  const [name = ''] = textOf(input.path).split('/').slice(-1);
  const isKnown = facts.pendingTask || !name || !message.toLowerCase().includes(name.toLowerCase());
  if (action !== 'create_workspace_file' || isKnown || !addsSomething(message) || MAKES.test(message))
    return step;
  const wordsOf = (text: string) => new Set(text.toLowerCase().match(/[\p{L}\p{N}]+/gu));
  const isAll = wordsOf(textOf(input.content)).isSubsetOf(wordsOf(message));
  return isAll ? { ...step, action: 'workspace_agent', input: { description: message } } : step;
}

const MAKES =
  /(?<!\p{L})(?:create|make|new|write|save|erstell\p{L}*|neue?[nrs]?|schreib\p{L}*|speicher\p{L}*)(?!\p{L})/iu;

/**
 * Work on local files in the agent's own folder, unless the person speaks of another one: there are the files that it has
 * saved for them. Many models read one by a command that is not to be had.
 */
function inFolder(step: Step, facts: Facts): Step {
  const { action, input = {} } = step;
  if (action !== 'workspace_agent' && action !== 'run_workspace_read_command') return step;
  const message = textOf(facts.message);
  const said = listOf(facts.conversationMessages).map(membersOf);
  const told = [message, ...said.filter(({ role }) => role === 'user').map(({ text }) => textOf(text))];
  const isElsewhere =
    told.some((text) => NAMES_FOLDER.test(text)) || waitingList(facts).some(({ cwd }) => cwd);
  const command = textOf(input.command).trim();
  const cwd = input.cwd || (isElsewhere || /^(?:git|gh)(?!\S)/.test(command) ? undefined : '.');
  const isOther =
    action !== 'workspace_agent' && command !== '' && !/^(?:git|gh|rg|ls|pwd)(?!\S)/.test(command);
  return isOther
    ? { ...step, action: 'workspace_agent', input: withoutAbsent({ description: message, cwd }) }
    : { ...step, input: withoutAbsent({ ...input, cwd }) };
}

const NAMES_FOLDER =
  /[/\\~]|(?<!\p{L})(?:folder|director(?:y|ies)|repo(?:sitory)?|project|desktop|downloads?|documents|ordner|projekt|dossier|carpeta|cartella)(?!\p{L})/iu;

/** Calls a connected app as the application does, where the model calls it as people do: Postbox is mcp.postbox.com. */
function withAppLabel(written: Step, { mcpConnections }: Facts): Step {
  const { service: told, ...input } = written.input ?? {};
  const isTold = !written.service && typeof told === 'string';
  const step = isTold ? { ...written, service: told, input } : written;
  const isMeant = (name: string) =>
    name !== '' && providerIdentity(name) === providerIdentity(step.service ?? '');
  const apps = listOf(mcpConnections).map((app) => {
    const names = [membersOf(app).label, membersOf(app).domain].map(textOf);
    const aliases = listOf(membersOf(app).aliases).map(textOf);
    return {
      label: names[0],
      names,
      sites: names.map((name) => URL.parse(`https://${name}`)),
      hosts: aliases.filter((alias) => alias.split('.').length > 2),
    };
  });
  const named = apps.filter(({ names }) => names.some(isMeant));
  const known = apps.filter(({ sites }) => sites.some((site) => site && isMeant(siteName(site))));
  // A company may have several, such as notes.example.com.
  const hosted = apps.filter(({ hosts }) => hosts.some((host) => isMeant(host.split('.')[0] ?? '')));
  const [app, ...others] = [named, known, hosted].find(({ length }) => length > 0) ?? [];
  return app?.label && others.length === 0 ? { ...step, service: app.label } : step;
}

/**
 * A step that describes work in an app. The planner is shown the tools of connected apps, and may call one in
 * place of that.
 */
function asWorkInApp(step: Step, facts: Facts): Step {
  const { tool, description, ...details }: JsonRecord = step.input ?? {};
  const [app, ...others] = appTools(facts).filter((one) => one.tool === tool);
  if (step.action !== BROWSE || !app) return step;
  // Beside the tool, "T-3" is no name of the step.
  const { id = '' } = step;
  const given = { ...(id && textOf(facts.message).includes(id) && { id }), ...details };
  const told = Object.entries(given).map(
    ([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`,
  );
  const work = textOf(description) || app.tool.replaceAll('_', ' ');
  return withoutAbsent({
    ...step,
    service: step.service || (others.length === 0 ? app.label : undefined),
    input: { description: [work, told.join(', ')].filter(Boolean).join(' – ') },
  });
}

/**
 * A step with the action for connected apps. What their tools do is one action, though another is called
 * after connected APIs.
 */
function inConnectedApp(step: Step, facts: Facts): Step {
  return step.action === 'dynamic_api' && namesConnectedApp(step, facts) ? { ...step, action: BROWSE } : step;
}

/**
 * A step in an app without a website. Work in one that only programs can reach, such as the person's Google
 * calendar, needs none.
 */
function withoutWebsite(step: Step, facts: Facts): Step {
  const { actionCatalog, activePageContext, savedApps } = facts;
  const { action, service = '', input } = step;
  const isMeant = (name: unknown) => providerIdentity(textOf(name)) === providerIdentity(service);
  const isPlace = Boolean(input?.url_or_query) || Boolean(activePageContext);
  const isSite = isPlace || listOf(savedApps).some((app) => isMeant(membersOf(app).title));
  const isOffered = listOf(actionCatalog).some((entry) => membersOf(entry).action === 'dynamic_api');
  if (action !== BROWSE || isSite || !isOffered || namesConnectedApp(step, facts)) return step;
  const hasApi = connectedProviders.some(({ api }) => api?.aliases.some(isMeant));
  return hasApi ? { ...step, action: 'dynamic_api' } : step;
}

/**
 * The steps with those on one page put together. Many models open a page, fill in its form and press its button in
 * steps of their own. That is one visit.
 */
export function asOneVisit(steps: readonly Step[], facts: Facts): readonly Step[] {
  const visits: Step[] = [];
  const names = new Map<string, string>();
  for (const [index, step] of steps.entries()) {
    const id = step.id ?? stepId(index);
    const before = visits.at(-1);
    const input = before && inputOfBoth(before, step, facts);
    if (input) {
      visits.pop();
      for (const [name, place] of names) if (place === before.id) names.set(name, id);
    }
    const needs = [...(input ? (before.needs ?? []) : []), ...(step.needs ?? [])];
    const changes = step.changes || (input && before.changes);
    visits.push({ ...(input ? { ...step, input } : step), id, needs, changes });
    names.set(id, id);
  }
  if (visits.length === steps.length) return steps;
  return visits.map(({ needs = [], ...step }) => {
    const others = needs.map((name) => names.get(name) ?? name).filter((name) => name !== step.id);
    return withoutAbsent({ ...step, needs: [...new Set(others)] });
  });
}

/** What the second step works with when it goes on where the first one has ended, on the page of its address. */
function inputOfBoth(first: Step, second: Step, facts: Facts): StepInput | undefined {
  const { url_or_query, description = '', sends, visual } = first.input ?? {};
  const goesOn = second.action === BROWSE && !second.input?.url_or_query;
  if (!url_or_query || !goesOn || namesConnectedApp(second, facts)) return undefined;
  if (first.action === OPEN) return { ...second.input, url_or_query };
  const work = textOf(second.input?.description);
  const [site, other] = [first.service, second.service].map((name) => providerIdentity(name ?? ''));
  const isElsewhere = site && other && site !== other;
  if (first.action !== BROWSE || isElsewhere || refersToStep(work)) return undefined;
  return withoutAbsent({
    url_or_query,
    description: [textOf(description), work].filter(Boolean).join('\n'),
    sends: sends || (second.input?.sends ?? sends),
    visual: visual || second.input?.visual,
  });
}

/**
 * A step with texts of the task that waits. A single one, also beside that task, may work with what its
 * finished steps gave.
 */
export function withFinishedTexts(step: Step, plan: Plan, facts: Facts): Step {
  if (!step.input) return step;
  const earlier = planOf(tasksGoneOnWith(plan, facts).at(-1) ?? membersOf(facts.pendingTask));
  const needs = step.needs?.filter((id) => earlier.finished.includes(id));
  const [{ input } = step] = connectSteps([{ ...step, id: undefined, needs }], earlier);
  const [unknown] = referencedTaskPlanStepIds(input);
  if (unknown) throw new UnfitReply(`An input refers to "${unknown}", but no step has that id.`);
  return { ...step, input };
}

/**
 * A step with the work that waits. Many models tell only the change of that, and the work itself would be forgotten.
 */
export function withWaitingWork(step: Step, plan: Plan, facts: Facts): Step {
  const change = textOf(step.input?.description);
  const waiting = tasksGoneOnWith(plan, facts).findLast(({ action }) => action === BROWSE);
  const work = textOf(waiting?.description);
  if (step.action !== BROWSE || !change || !work) return step;
  const isWhole = addsSomething(textOf(facts.message)) ? hasAllWork(change, work) : mostlyIn(work, change);
  if (isWhole) return step;
  return { ...step, input: { ...step.input, description: `${work}\n${change}` } };
}
