import type { AIOperation } from '#shared/ai/operations.ts';
import { anyRecord, choice, flag, list, record, text, told, whole } from './form.ts';
import { asData, asMember, asWritten, type OperationGuide } from './guide.ts';

const step = record({
  id: text,
  skillId: told(text, 'One of skills.'),
  name: text,
  inputs: told(
    anyRecord,
    'Values, or "$inputs.NAME" and "$steps.ID.MEMBER" for what the run was given and what a step gave.',
  ),
});

export const workflowGuides = {
  authorWorkflowWithAI: {
    purpose: `Turn the instructions into a workflow of at most twelve steps, each of them one of skills. When no skill fits, say
unsupported; when something is missing, say needs_input and ask in message.`,
    form: record({
      status: choice('ready', 'needs_input', 'unsupported'),
      message: text,
      'workflow?': record({
        name: text,
        'inputs?': told(anyRecord, 'A JSON schema of what each run needs to know.'),
        steps: list(step, 12),
        'apps?': list(text),
        risk: choice('read_only', 'navigation', 'state_change'),
        'executionPreference?': list(choice('api', 'mcp', 'browser')),
      }),
      'inputs?': told(anyRecord, 'Values to start from.'),
    }),
    finish: (written) => ({ result: { ...written, compilationVersion: 1 } }),
  },
  composeWorkflowWithAI: {
    purpose: 'Compose a workflow of skills that carries out the request now.',
    form: record({
      workflow: record({ id: text, steps: list(step, 12) }),
      inputs: anyRecord,
      assistant_message: text,
    }),
    finish: asData,
  },
  analyzeRecordedWorkflowWithAI: {
    purpose: `Judge the recorded steps: how many of them, from the first on, can be repeated without changing anything, whether
the recording reaches its goal, and by what one sees that it worked.`,
    form: record({
      safe_step_count: whole,
      recording_complete: flag,
      'missing_prerequisite?': text,
      risk: choice('read_only', 'navigation', 'form_fill', 'state_change'),
      success_criteria: text,
      reason: text,
    }),
    finish: asData,
  },
  matchEquivalentWorkflowWithAI: {
    purpose: 'Name the candidate that does exactly the same as the command, or none.',
    form: record({ id: told(text, 'The id of the candidate, or none.') }),
    finish: asMember('id'),
  },
  authorPersonalAgentWithAI: {
    purpose: `Help the person to describe an agent of their own. Propose the members of its profile that follow from what they
said, and ask for what is still unclear in message.`,
    form: record({
      status: choice('ready', 'needs_input'),
      message: text,
      profile: record({ 'name?': text, 'description?': text, 'instructions?': text, 'boundaries?': text }),
    }),
    finish: asWritten,
  },
  prepareTodoGroundworkWithAI: {
    purpose: 'Prepare a to-do: what it takes, in which order, and what the person should have at hand.',
    form: record({ summary: text, steps: list(text), questions: list(text) }),
    finish: (written) => ({
      result: {
        ok: true,
        source: 'model',
        model: null,
        data: written,
        billingCompletion: { eligible: true },
      },
    }),
  },
} satisfies Partial<Record<AIOperation, OperationGuide>>;
