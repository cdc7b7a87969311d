import type { WorkflowInputField } from '#shared/catalog/workflow-input-display.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { standInsIn } from '#shared/secrets/hide-secrets.ts';
import {
  anyRecord,
  choice,
  details,
  flag,
  list,
  membersNamed,
  record,
  recordWith,
  remark,
  text,
  told,
  type Written,
  whole,
} from './form.ts';
import { asData, asWritten, guide, type OperationGuides, UnfitReply } from './guide.ts';

const step = record({
  id: text,
  skillId: told(text, 'One of skills.'),
  name: text,
  inputs: told(
    details,
    'All that the skill requires: values, or "$inputs.NAME" and "$steps.ID.MEMBER" for what the run was given and what a step gave. Such a name is the whole value, never a part of a text.',
  ),
  'forEach?': told(
    text,
    'Such a name of a list, to repeat the step for. "$item" in inputs is then its entry.',
  ),
});

type AuthoredStep = Written<typeof step>;

const inputs = record({
  properties: told(
    recordWith<Readonly<Record<string, Partial<WorkflowInputField>>>>(),
    `By name the JSON schema of each, with its question as ${membersNamed<WorkflowInputField>('title')}.`,
  ),
  'required?': list(text),
  'type?': choice('object'),
});

const agent = record({
  status: choice('ready', 'needs_input'),
  message: text,
  profile: record({
    'name?': text,
    'description?': text,
    'instructions?': remark,
    'boundaries?': remark,
    'starters?': list(remark, 4),
  }),
});

interface AuthoredAgent extends Written<typeof agent> {
  /** Never asked for: the model insists that a secret is to go. */
  readonly standsByIt?: true;
}

export const workflowGuides = {
  authorWorkflowWithAI: guide({
    purpose: `Turn the instructions into a workflow of at most twelve steps, each of them one of skills. When no skill fits, say
unsupported, and in message that the person can record the steps in the browser instead. recordedSteps are what they showed
there: words can't change them, so say what to show anew. When something is missing, say needs_input and ask in message. It runs only when the person presses Run: when they want it to start by itself, at a
time or on an occasion, plan what it does then, and say in message that they have to press Run.`,
    form: record({
      status: choice('ready', 'needs_input', 'unsupported'),
      message: text,
      'workflow?': record({
        name: text,
        'inputs?': told(inputs, 'What each run asks the person for.'),
        steps: list(step, 12),
        'apps?': told(list(text), 'The apps that it works in, by the names that people know.'),
        risk: choice('read_only', 'navigation', 'state_change'),
        'executionPreference?': list(choice('api', 'mcp', 'browser')),
      }),
      'inputs?': told(anyRecord, 'Values to start from.'),
    }),
    examples: [
      {
        given: 'Read the balance every Monday at 9; one skill is bank.balance.',
        reply: {
          status: 'ready',
          message: 'It reads your balance. It can’t start by itself: press Run on Mondays.',
          workflow: {
            name: 'Balance',
            steps: [{ id: 'read', skillId: 'bank.balance', name: 'Read the balance', inputs: {} }],
            risk: 'read_only',
          },
        },
      },
      {
        given: 'Find news about a company, and ask me each time which; one skill is news.search.',
        reply: {
          status: 'ready',
          message: 'It asks for the company, and then finds its news.',
          workflow: {
            name: 'Company news',
            inputs: { properties: { company: { type: 'string', title: 'Company' } }, required: ['company'] },
            steps: [
              {
                id: 'find',
                skillId: 'news.search',
                name: 'Find the news',
                inputs: { query: '$inputs.company' },
              },
            ],
            risk: 'read_only',
          },
        },
      },
      {
        given: 'Send the report, and nothing says to whom.',
        reply: { status: 'needs_input', message: 'Who should get the report?' },
      },
    ],
    finish(written, { skills }) {
      const { workflow } = written;
      if (!workflow) return { result: { ...written, compilationVersion: 1 } };
      const schema = {
        ...workflow.inputs,
        type: 'object' as const,
        properties: workflow.inputs?.properties ?? {},
      };
      refuseFaults([
        ...unknownNames(workflow.steps, Object.keys(schema.properties)),
        ...namesWithinTexts(workflow.steps),
        ...unfitInputs(workflow.steps, skills),
      ]);
      return { result: { ...written, workflow: { ...workflow, inputs: schema }, compilationVersion: 1 } };
    },
  }),
  composeWorkflowWithAI: guide({
    purpose: 'Compose a workflow of skills that carries out the request now.',
    form: record({
      workflow: record({ id: text, 'name?': text, steps: list(step, 12) }),
      inputs: anyRecord,
      assistant_message: text,
    }),
    examples: [
      {
        given: 'Read the balance; one skill is bank.balance.',
        reply: {
          workflow: {
            id: 'balance',
            steps: [{ id: 'read', skillId: 'bank.balance', name: 'Read the balance', inputs: {} }],
          },
          inputs: {},
          assistant_message: 'I’ll read your balance.',
        },
      },
    ],
    finish(written) {
      refuseFaults(namesWithinTexts(written.workflow.steps));
      return asData(written);
    },
  }),
  analyzeRecordedWorkflowWithAI: guide({
    purpose: `Judge the recorded steps: how many of them, from the first on, can be repeated without changing anything, whether
the recording reaches its goal, and by what one sees that it worked. Opening pages and filling in a draft change nothing. A
step that sends, publishes, pays, saves or deletes does, and so as a rule does one whose control submits a form by post. So do
Enter and a click on something without a name, when a message was typed before. What
was typed is never shown to you, and its absence does not make a recording incomplete. Nor does that of the last step, which
sends, pays or publishes: people are told to leave it out, and do it themselves after each run. With leavesOutSecrets they
filled in passwords, codes or a card, or chose a file, too: those steps are never kept, and the recording is complete without them.`,
    form: record({
      reason: text,
      safe_step_count: whole,
      recording_complete: flag,
      'missing_prerequisite?': remark,
      risk: choice('read_only', 'navigation', 'form_fill', 'state_change'),
      success_criteria: text,
    }),
    examples: [
      {
        given: 'Three steps open the orders, and the fourth cancels one.',
        reply: {
          reason: 'The fourth step cancels an order.',
          safe_step_count: 3,
          recording_complete: true,
          risk: 'state_change',
          success_criteria: 'The order is shown as cancelled.',
        },
      },
      {
        given: 'The goal is to apply for leave. Two steps fill in the form, and none sends it.',
        reply: {
          reason: 'All is filled in, and the person sends it themselves.',
          safe_step_count: 2,
          recording_complete: true,
          risk: 'form_fill',
          success_criteria: 'The form is filled in and ready to be sent.',
        },
      },
    ],
    finish: asData,
  }),
  matchEquivalentWorkflowWithAI: guide({
    purpose: 'Name the candidate that does exactly the same as the command, or none.',
    form: record({ id: told(text, 'The id of the candidate, or none.') }),
    examples: [
      { given: 'The command is: what is my balance? Candidate w3 reads the balance.', reply: { id: 'w3' } },
      { given: 'The command reads the balance; the only candidate reads payouts.', reply: { id: 'none' } },
    ],
    finish: ({ id }) => ({ result: id }),
  }),
  authorPersonalAgentWithAI: guide({
    purpose: `Help the person to describe an agent of their own. Propose the members of its profile that follow from what they
said, and ask for what is still unclear in message. What profile holds already may be the person's own words: it stays, so
leave those members out, except where the latest message changes what they should say. starters are what a
person might say to the agent to begin with, such as "Explain the subjunctive with three examples.". ready needs all five
members, with those that profile holds.`,
    form: agent,
    examples: [
      {
        given: 'I want an agent that helps me with Spanish.',
        reply: {
          status: 'needs_input',
          message: 'How much Spanish do you speak already?',
          profile: { name: 'Spanish tutor', description: 'Practises Spanish with you.' },
        },
      },
      {
        given: 'profile has the name Casa. It should help me with Spanish.',
        reply: {
          status: 'needs_input',
          message: 'How much Spanish do you speak already?',
          profile: { description: 'Practises Spanish with you.' },
        },
      },
    ],
    finish({ standsByIt, ...written }: AuthoredAgent, { message, profile }) {
      const before = membersOf(profile);
      const lost = Object.entries(written.profile).flatMap(([name, now]) => {
        const kept = standInsIn(JSON.stringify([now, message]));
        return [...standInsIn(JSON.stringify(before[name] ?? ''))].filter((standIn) => !kept.has(standIn));
      });
      if (lost.length > 0 && !standsByIt) {
        throw new UnfitReply(
          `profile loses ${lost.join(', ')}, which the person has there. Write it where it stood, exactly so. When the latest message wants it gone, give the same again.`,
          { ...written, standsByIt: true } satisfies AuthoredAgent,
        );
      }
      return asWritten(written);
    },
  }),
  prepareTodoGroundworkWithAI: guide({
    purpose: 'Prepare a to-do: what it takes, in which order, and what the person should have at hand.',
    form: record({ summary: text, steps: list(text), questions: list(text) }),
    examples: [
      {
        given: 'The to-do is: renew passport.',
        reply: {
          summary: 'It takes a photo and an appointment.',
          steps: ['Have a photo taken', 'Book an appointment'],
          questions: ['When do you travel next?'],
        },
      },
    ],
    orders: ['title', 'notes'],
    finish: (written) => ({
      result: {
        ok: true,
        source: 'model',
        model: null,
        data: written,
        billingCompletion: { eligible: true },
      },
    }),
  }),
} satisfies OperationGuides;

/** Says all that is wrong with the steps at once: the model has one more try. */
function refuseFaults(faults: readonly string[]): void {
  if (faults.length > 0) throw new UnfitReply(faults.join(' '));
}

/**
 * Finds names that a step can't use. It can use what the person is asked for, and what a step before it gave.
 */
function unknownNames(steps: readonly AuthoredStep[], asked: readonly string[]): string[] {
  return steps.flatMap(({ inputs, forEach = '' }, place) => {
    const earlier = steps.slice(0, place).map(({ id }) => id);
    const used = `${JSON.stringify(inputs)} "${forEach}"`.matchAll(/(?<!\\)"\$(inputs|steps)\.([^."]+)/g);
    return [...used].flatMap(([, from, name = '']) => {
      if ((from === 'inputs' ? asked : earlier).includes(name)) return [];
      const where = from === 'inputs' ? 'workflow.inputs.properties has no' : 'no earlier step is called';
      return `A step uses "$${from}.${name}", but ${where} ${name}.`;
    });
  });
}

/** Finds names that stand within a text, where nothing takes their place. */
function namesWithinTexts(steps: readonly AuthoredStep[]): string[] {
  return steps.flatMap(({ id, inputs }) => {
    const [name] = JSON.stringify(inputs).match(/(?<!(?<!\\)")\$(?:inputs|steps)\.[\w.-]*\w/) ?? [];
    return name
      ? `Step ${id} has "${name}" within a text, where it stays as it is. Give it alone, as the whole value of another input, and let the text speak of that: "Write about what the title names."`
      : [];
  });
}

/**
 * Finds inputs that don't fit their skill. The application takes up no step that lacks what that requires, or
 * gives it what it doesn't know.
 */
function unfitInputs(steps: readonly AuthoredStep[], skills: unknown): string[] {
  return steps.flatMap(({ id, skillId, inputs }) => {
    const skill = listOf(skills)
      .map(membersOf)
      .find((one) => one.id === skillId);
    if (!skill) return [];
    const { required, properties } = membersOf(skill.inputSchema);
    const known = Object.keys(membersOf(properties));
    const lacks = (name: string) =>
      !Object.hasOwn(inputs, name) && membersOf(membersOf(properties)[name]).default === undefined;
    const missing = listOf(required).map(textOf).filter(lacks);
    const unknown = Object.keys(inputs).filter((name) => !known.includes(name));
    const faults: string[] = [];
    if (missing.length > 0) faults.push(`Step ${id} lacks what ${skillId} requires: ${missing.join(', ')}.`);
    if (unknown.length > 0)
      faults.push(
        `Step ${id} gives ${skillId} what it doesn't take: ${unknown.join(', ')}. It takes: ${known.join(', ') || 'nothing'}.`,
      );
    return faults;
  });
}
