// Asks for what an automation needs before it runs: in one sentence, in one form, or one question at a time.
import type { ChoiceInput, TextInput } from '#shared/catalog/workflow-input-display.ts';
import { isRecord, type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import { isEmailAddress } from '#shared/text/email-address.ts';
import { inputLabel } from '#shared/workflows/input-labels.ts';
import type { WebsiteSuggestion } from '../../../contracts/core/orvan-dialog.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { ResumeInputGlobal } from '../../../contracts/jobs/contract.ts';
import type { TaskInputAnswer, TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import type { AskingWorkflow, InputSettings } from '../../../contracts/workflows/operations.ts';
import { brandText } from '../../../page/utilities/brand-text.ts';
import { normalizedHttpsPageUrl } from '../../../page/utilities/url-utils.ts';

export interface InputSources {
  readonly api: Pick<ApiGlobal, 'json'>;
  ask(question: TaskInputOptions): Promise<TaskInputAnswer>;
  getAddressSuggestions(text: string): Promise<readonly WebsiteSuggestion[]>;
  resumeInput(): Pick<ResumeInputGlobal, 'collect' | 'collectExperience' | 'configureSchedule'>;
}

/** An input, with what its schema says of how it is asked for. */
interface Field
  extends Omit<TextInput, 'type' | 'default'>,
    Partial<Pick<ChoiceInput, 'options' | 'minItems'>> {
  readonly name: string;
  readonly label: string;
  readonly type?: unknown;
  readonly default?: unknown;
  readonly isRequired: boolean;
}

/** Null when the user dismisses it. */
type Prompt = (question: TaskInputOptions, key?: string) => Promise<TaskInputAnswer | null>;

/** Inputs that take more than a line. A second one of a name has its step's name before it. */
const LONG_TEXT = /^(?:\w+_)?(?:body|content|description)(?:_\d+)?$/;
const SPECIAL_FORMATS = ['job-search-schedule', 'local-resume', 'publishing-connection'];

/** How a value that is no text is typed into a text field. `read` gives null for what doesn't fit. */
const TYPED: Readonly<Record<string, { readonly hint: string; read(text: string): unknown }>> = {
  integer: { hint: 'Enter a whole number.', read: (text) => (Number.isInteger(+text) ? +text : null) },
  number: { hint: 'Enter a number.', read: (text) => (Number.isFinite(+text) ? +text : null) },
  boolean: {
    hint: 'Enter yes or no.',
    read: (text) => (/^(yes|true|no|false)$/i.test(text) ? /^[yt]/i.test(text) : null),
  },
  array: {
    hint: 'Separate the entries with commas.',
    read: (text) =>
      text.startsWith('[')
        ? readJson(text, Array.isArray)
        : text.split(',').flatMap((entry) => entry.trim() || []),
  },
  object: { hint: 'Enter a JSON object.', read: (text) => readJson(text, isRecord) },
};

function readJson(text: string, fits: (value: unknown) => boolean): unknown {
  try {
    const value: unknown = JSON.parse(text);
    return fits(value) ? value : null;
  } catch {
    return null;
  }
}

const typingOf = ({ type }: Field) => TYPED[String(type)];
const isChoice = ({ type, options }: Field) => type === 'array' && Array.isArray(options);
const isPlain = (field: Field) => !isChoice(field) && !SPECIAL_FORMATS.includes(field.format ?? '');
/** Whether an input may be left blank. An optional one without a default has no other way to stay unset. */
const mayBeBlank = (field: Field) => !field.isRequired && field.default === undefined;

function fieldsOf({ inputs }: AskingWorkflow): Field[] {
  return Object.entries(inputs?.properties ?? {}).map(([name, schema]) => ({
    ...membersOf(schema),
    name,
    label: inputLabel(name, schema),
    isRequired: listOf(inputs?.required).includes(name),
  }));
}

const neededFields = (workflow: AskingWorkflow) =>
  fieldsOf(workflow).filter(({ isRequired, collect }) => isRequired || collect === true);

function usablePresets(workflow: AskingWorkflow, presets: JsonRecord = {}): JsonRecord {
  const values = fieldsOf(workflow).map(({ name, format }) => {
    const given = presets[name];
    const value = typeof given === 'string' ? given.trim() : (given ?? '');
    return [name, format === 'uri' ? normalizedHttpsPageUrl(value) : value] as const;
  });
  return Object.fromEntries(values.filter(([, value]) => value !== ''));
}

export function needsInputs(workflow: AskingWorkflow, presets: JsonRecord): boolean {
  const values = usablePresets(workflow, presets);
  return neededFields(workflow).some(({ name }) => !Object.hasOwn(values, name));
}

/** The values for a run; null when the user dismissed a question. */
export async function collectWorkflowInputs(
  sources: InputSources,
  workflow: AskingWorkflow,
  { resumeInput, inputs: presets }: InputSettings = {},
): Promise<JsonRecord | null> {
  const prompt = createPrompt(sources, workflow, resumeInput);
  const values = usablePresets(workflow, presets);
  const needed = neededFields(workflow);
  const open = needed.filter(({ name }) => !Object.hasOwn(values, name));
  if (open.length > 0 && workflow.inputCollection?.mode === 'natural_language')
    return askInOwnWords(prompt, workflow.name, workflow.inputCollection);

  if (open.length >= 2 && open.length === needed.length && open.every(isPlain)) {
    const answers = await askInOneForm(prompt, workflow, open);
    return answers && { ...values, ...answers };
  }

  async function askFor(field: Field): Promise<unknown> {
    const { format } = field;
    if (format === 'publishing-connection') return askForBlog(prompt, sources, field);
    if (format === 'job-search-schedule') return sources.resumeInput().configureSchedule(prompt, values);
    if (format === 'local-resume') return (await sources.resumeInput().collect(prompt)) || null;
    if (isChoice(field)) return askForApps(prompt, field);
    const confirmLabel = (field === needed.at(-1) && field.confirmLabel) || 'Continue';
    return askAlone(prompt, field, { ...cardOf(workflow), ...suggestionsFor(field, sources), confirmLabel });
  }

  for (const field of open) {
    // The résumé's question may have answered it.
    if (Object.hasOwn(values, field.name)) continue;
    const value = await askFor(field);
    if (value === null) return null;
    if (value !== '') values[field.name] = value;
    if (field.format !== 'local-resume' || value !== 'none') continue;
    values.experience = await sources.resumeInput().collectExperience(prompt);
    if (values.experience === null) return null;
  }
  return values;
}

/**
 * Makes what asks for inputs. Each question carries its key, so that its answer finds it again after a
 * reload.
 */
function createPrompt(
  { ask }: InputSources,
  { id }: AskingWorkflow,
  given: InputSettings['resumeInput'],
): Prompt {
  let saved = given;
  let unnamed = 0;
  return async (question, promptKey = `auxiliary:${unnamed++}`) => {
    const known = saved?.promptKey === promptKey ? saved.result : undefined;
    if (known) saved = undefined;
    const continuation = id ? ({ kind: 'workflow_inputs', workflowId: id, promptKey } as const) : undefined;
    const answer = known ?? (await ask({ ...question, ...(continuation && { continuation }) }));
    return answer.confirmed ? answer : null;
  };
}

async function askInOwnWords(
  prompt: Prompt,
  name: string | undefined,
  { field, title, detail, label, placeholder, confirmLabel }: NonNullable<AskingWorkflow['inputCollection']>,
): Promise<JsonRecord | null> {
  const question = {
    title: title || `Run ${name || 'workflow'}`,
    detail,
    confirmLabel,
    useComposer: true,
    composerPlaceholder: placeholder,
    inputFields: [{ name: field, label, placeholder, required: true, multiline: true, rows: 4 }],
  };
  const answer = await prompt(question, `collection:${field}`);
  return answer && { [field]: (answer.values[field] ?? answer.value).trim() };
}

function cardOf({ name, hideComposer, compactForm }: AskingWorkflow): TaskInputOptions {
  return {
    title: name || 'Workflow',
    hideComposer: hideComposer === true,
    compactForm: compactForm === true,
  };
}

function entryOf(field: Field, entered: string | undefined) {
  const { name, label, format, inputPlaceholder } = field;
  const isFreeText = !format && !typingOf(field);
  return {
    name,
    label,
    // Whoever pastes notes means all of their lines.
    type: format === 'email' ? 'email' : isFreeText ? 'lines' : 'text',
    ...(LONG_TEXT.test(name) && !typingOf(field) && { multiline: true }),
    required: !mayBeBlank(field),
    placeholder:
      inputPlaceholder || (format === 'uri' ? 'https://example.com/page' : (typingOf(field)?.hint ?? '')),
    value: entered ?? asTyped(field.default),
  };
}

const asTyped = (value: unknown) =>
  value && typeof value === 'object' ? JSON.stringify(value) : String(value ?? '');

/** What is stored for an answer; null when it isn't valid. */
function readAnswer(field: Field, entered = ''): unknown {
  const text = entered.trim();
  if (!text) return mayBeBlank(field) ? '' : null;
  if (field.format === 'uri') return normalizedHttpsPageUrl(text) || null;
  if (field.format === 'email') return isEmailAddress(text) ? text : null;
  const typing = typingOf(field);
  return typing ? typing.read(text) : text;
}

async function askInOneForm(prompt: Prompt, workflow: AskingWorkflow, fields: readonly Field[]) {
  const key = `plain:${fields.map(({ name }) => name).join(',')}`;
  let detail = 'Fill in the details below to continue.';
  let entered: TaskInputAnswer['values'] = {};
  for (;;) {
    const inputFields = fields.map((field) => entryOf(field, entered[field.name]));
    const answer = await prompt({ ...cardOf(workflow), detail, inputFields, confirmLabel: 'Continue' }, key);
    if (!answer) return null;
    entered = answer.values;
    const read = fields.map((field) => [field, readAnswer(field, entered[field.name])] as const);
    const [wrong] = read.find(([, value]) => value === null) ?? [];
    if (!wrong)
      return Object.fromEntries(read.flatMap(([{ name }, value]) => (value === '' ? [] : [[name, value]])));
    const hint = wrong.format === 'uri' ? ` ${correctionFor(wrong)}` : '';
    detail = `Please check the ${wrong.label} field and try again.${hint}`;
  }
}

async function askAlone(prompt: Prompt, field: Field, card: TaskInputOptions) {
  let detail = field.description || requestFor(field);
  let entered: string | undefined;
  for (;;) {
    const { label, type, required, placeholder, value } = entryOf(field, entered);
    const input = {
      inputLabel: label,
      inputType: type,
      inputRequired: required,
      inputPlaceholder: placeholder,
    };
    const answer = await prompt({ ...card, ...input, inputValue: value, detail }, `field:${field.name}`);
    if (!answer) return null;
    entered = answer.value.trim();
    const valid = readAnswer(field, entered);
    if (valid !== null) return valid;
    detail = field.invalidDescription || correctionFor(field) || detail;
  }
}

function requestFor({ label }: Field): string {
  if (label.endsWith('?')) return label;
  // Such as "What to find out".
  return /^(how|what|when|where|which|who)\b/i.test(label) ? `${label}?` : `Enter the ${label} to continue.`;
}

function correctionFor(field: Field): string | undefined {
  const { format } = field;
  if (format === 'uri') return 'Enter a domain or HTTPS page URL, such as example.com/page.';
  return format === 'email' ? 'Enter a valid employee email address to continue.' : typingOf(field)?.hint;
}

function suggestionsFor(field: Field, { getAddressSuggestions }: InputSources): TaskInputOptions {
  if (field.format !== 'uri' || field.enableSuggestions === false) return {};
  const isWanted = ({ source }: WebsiteSuggestion) =>
    source !== 'search' || field.allowSearchSuggestions !== false;
  return { inputSuggestionProvider: async (text) => (await getAddressSuggestions(text)).filter(isWanted) };
}

async function askForApps(prompt: Prompt, field: Field) {
  const question = {
    title: field.title || `Choose ${field.name}`,
    detail: brandText('Tick every app {{BRAND_NAME}} should include in this automation run.'),
    choices: field.options,
    selectedChoices: listOf(field.default),
    choicesRequired: Number(field.minItems) > 0,
    confirmLabel: 'Continue',
  };
  const answer = await prompt(question, `array:${field.name}`);
  return answer && (answer.choices ?? []);
}

async function askForBlog(prompt: Prompt, { api }: InputSources, { name, title, connectionProvider }: Field) {
  const { connections } = await api.json('/api/publishing/connections').catch(() => {
    throw new Error('Could not load publishing connections.');
  });
  const blogs = connections.filter(({ provider }) => !connectionProvider || provider === connectionProvider);
  if (blogs.length === 0)
    throw new Error('Connect your blog in Connections, then run this automation again.');
  const question = {
    title: title || 'Choose a blog',
    detail: 'Choose where to upload this content.',
    singleChoice: true,
    choiceButtons: true,
    choicesRequired: true,
    choices: blogs.map(({ id, label, destination }) => ({ value: id, label, description: destination })),
    confirmLabel: 'Continue',
  };
  const answer = await prompt(question, `publishing:${name}`);
  if (!answer) return null;
  const chosen = blogs.find(({ id }) => id === answer.choices?.[0]);
  if (!chosen) throw new Error('Choose an available publishing connection.');
  return chosen.id;
}
