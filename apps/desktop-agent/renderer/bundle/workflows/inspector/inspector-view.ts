// What the inspector says of an automation: its heading, its context and its steps.
import { isRecord, matches, membersOf, textOf } from '#shared/checks.ts';
import type { WorkflowStep } from '#shared/workflows/contract.ts';
import type { InspectedWorkflow } from '../../../contracts/workflows/library.ts';
import { brandText } from '../../core/brand-text.ts';
import { workflowRiskLabel } from '../risk-label.ts';

export interface ContextRow {
  readonly label: string;
  readonly value: string;
  readonly editable?: boolean;
}

export interface StepView {
  readonly title: string;
  readonly detail: string;
  readonly inputs?: readonly { readonly name: string; readonly value: string }[];
}

const MOST_STAGES = 5;
const SOURCE_LABELS: { readonly [Source in NonNullable<InspectedWorkflow['source']>]?: string } = {
  new: 'New automation',
  user: 'Saved by you',
  task_plan: 'Task result',
};

/** A saved instruction, with neither steps nor a recording. */
export const isUnrecordedUserWorkflow = ({ source, recording, steps }: InspectedWorkflow) =>
  source === 'user' && !recording && !steps?.length;

export function workflowInstruction({ source, authoring, instructions, command, name }: InspectedWorkflow) {
  return source === 'new' ? '' : (authoring?.instructions || instructions || command || name || '').trim();
}

export const workflowSourceLabel = ({ source = 'internal' }: InspectedWorkflow) =>
  SOURCE_LABELS[source] ?? 'Built in';

export function workflowDescriptionLine(workflow: InspectedWorkflow): string {
  const { source, description, domain } = workflow;
  if (source === 'new') return 'Describe the outcome, rules, and output. Review the steps before running.';
  if (isUnrecordedUserWorkflow(workflow))
    return 'Uses this saved instruction whenever you run the automation.';
  if (source === 'task_plan') return brandText('The key stages {{BRAND_NAME}} followed for this task.');
  const keeper = source === 'user' ? 'Saved by you' : brandText('Managed by {{BRAND_NAME}}');
  return description || [domain, keeper].filter(Boolean).join(' · ');
}

export function workflowInspectorContext(workflow: InspectedWorkflow): ContextRow[] {
  const website = (workflow.contextUrl || workflow.recording?.startUrl || '').trim();
  const inWords = ({ name, skillId }: WorkflowStep) =>
    (name || skillId)
      .replace(/[._-]+/g, ' ')
      .replace(/(?<=^|\s)\p{Ll}/gu, (letter) => letter.toUpperCase())
      .trim();
  const actions = [...new Set(workflow.steps?.map(inWords))].filter(Boolean);
  return [
    /^https?:\/\//i.test(website) && {
      label: 'Website',
      value: website,
      editable: isUnrecordedUserWorkflow(workflow),
    },
    actions.length > 0 && { label: actions.length === 1 ? 'Action' : 'Actions', value: actions.join(' · ') },
  ].flatMap((row) => row || []);
}

export function draftContext({ apps, risk, authoring, inputs }: InspectedWorkflow): ContextRow[] {
  const asked = Object.entries(inputs?.properties ?? {}).map(([key, schema]) => {
    const { title, default: preset } = membersOf(schema);
    return `${title || key}${preset === undefined ? ' (ask when run)' : `: ${JSON.stringify(preset)}`}`;
  });
  return [
    { label: 'Apps', value: apps?.join(' · ') || 'Available actions' },
    { label: 'Access', value: workflowRiskLabel(risk) },
    { label: 'Version', value: String(authoring?.revision) },
    { label: 'Inputs', value: asked.join(' · ') || 'No additional inputs' },
  ];
}

export function workflowInspectorSteps(workflow: InspectedWorkflow): StepView[] {
  const { steps, stages, recording } = workflow;
  if (steps?.length) return steps.map((step, index) => skillStep(step, index, workflow));
  if (stages) {
    return stages.slice(0, MOST_STAGES).map(({ title, detail }) => ({
      title: title || 'Step',
      detail: detail || 'Completed as part of this task.',
    }));
  }
  if (!recording) return [];
  return [
    {
      title: 'Open the recorded starting point',
      detail: 'Return to the page where this automation was captured.',
    },
    {
      title: 'Replay verified steps',
      detail: `Follow ${recording.steps.length || 'the'} recorded browser steps in order.`,
    },
    { title: 'Verify the outcome', detail: 'Stop and report if the page no longer matches the recording.' },
  ];
}

function skillStep(step: WorkflowStep, index: number, workflow: InspectedWorkflow): StepView {
  return {
    title: step.name || `Stage ${index + 1}`,
    detail: textOf(membersOf<unknown>(step).description) || 'Complete this step using the connected app.',
    inputs: Object.entries(step.inputs ?? {}).map(([key, binding]) => ({
      name: step.inputLabels?.[key] || key.replace(/([a-z])([A-Z])/g, '$1 $2'),
      value: describeWorkflowInput(binding, workflow),
    })),
  };
}

/** Where an input of a step comes from, in words. */
export function describeWorkflowInput(binding: unknown, workflow: InspectedWorkflow): string {
  const describe = (value: unknown) => describeWorkflowInput(value, workflow);
  if (Array.isArray(binding)) return binding.map(describe).join(', ');
  if (isRecord(binding))
    return Object.entries(binding)
      .map(([key, value]) => `${key}: ${describe(value)}`)
      .join(' · ');
  if (binding === '$item') return 'Each item from the previous step';
  if (binding === '$index') return 'Current item number';
  if (!matches(binding, /^\$(inputs|steps)\./)) return String(binding ?? '');

  const [root, first = '', ...path] = binding.split('.');
  if (root === '$steps') {
    const name = workflow.steps?.find(({ id }) => id === first)?.name || first;
    return `Result from ${name}${path.length > 0 ? ` · ${path.join(' ')}` : ''}`;
  }
  const key = [first, ...path].join('.');
  const { title, default: preset } = membersOf(workflow.inputs?.properties[key]);
  return preset === undefined
    ? `${title || key} — supplied when run`
    : `${title || key}: ${JSON.stringify(preset)} (change when run)`;
}
