import type { AIOperationFacts, AnyFacts } from '#shared/ai/operations.ts';
import {
  isOneOf,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
  withoutAbsent,
} from '#shared/checks.ts';
import { tellsOfAttachment } from '#shared/integrations/told-attachment.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import { labelWithoutAddress } from '#shared/providers/namesakes.ts';
import { readStepOutput } from '#shared/tasks/step-output.ts';
import {
  MAX_TASK_PLAN_STEPS,
  TASK_PLAN_SCHEMA_VERSION,
  type TaskPlan,
  type TaskPlanStep,
  validateTaskPlan,
} from '#shared/tasks/task-plan.ts';
import { referencedTaskPlanStepIds } from '#shared/tasks/task-plan-references.ts';
import { ACTION_DEFINITIONS, type ActionId, isReadByOthers } from '#shared/turns/action-definitions.ts';
import { isPlainNo } from '#shared/turns/plain-no.ts';
import { isPlainYes } from '#shared/turns/plain-yes.ts';
import type { PlannedTask, TaskInputs } from '#shared/turns/plan.ts';
import { STILL_AS_SHOWN, TOLD_AS_DONE } from '#shared/turns/proposal.ts';
import { siteName } from '#shared/web/site-name.ts';
import { connectedProviders } from '../../providers/contract.ts';
import {
  answeredPlan,
  conversationPlan,
  type PlanMembers,
  type PlanResult,
  refusedPlan,
} from '../conversation-plan.ts';
import { mostlyIn } from '../model/bare-text.ts';
import { saysNothing } from '../model/fit-form.ts';
import type { OperationQuestion } from '../operation.ts';
import { ACTION_GUIDES, type Effect, type GuidedAction, isGuided } from './actions.ts';
import {
  copiesInNoStep,
  isNamed,
  leavesOut,
  lettersToAll,
  namesIn,
  ONLY_ADDRESS,
  peopleIn,
  peopleOf,
  speaksOfPeople,
  strangerIn,
  withoutStranger,
  withPeople,
} from './addresses.ts';
import {
  claimsDeed,
  onlyReads,
  onlyRemarksOnOrder,
  seemsToChangeWaiting,
  tellsUnseen,
  wantsOnlyWords,
  wantsSentence,
  wantsToKnow,
} from './claims.ts';
import {
  choice,
  choiceAmong,
  details,
  type Form,
  flag,
  list,
  record,
  remark,
  text,
  told,
  type Written,
  withSynonyms,
} from './form.ts';
import { type Example, guide, type OperationGuide, UnfitReply } from './guide.ts';
import { withDuration, withPlace, withTimeAsTold, withWholeStart } from './invitations.ts';
import { joinedSteps, leftOutOf } from './left-out.ts';
import { PRODUCT } from './product.ts';
import { NOTHING_INSTEAD, ONLY_WRITTEN } from './remarks.ts';
import {
  adds,
  addsSomething,
  asOne,
  compare,
  correctsWaiting,
  hasAllWork,
  isOtherText,
  isSameKind,
  likeness,
  saysNo,
  takesAway,
  toldAs,
} from './same-thing.ts';
import {
  connectSteps,
  type EarlierPlan,
  isGuessedMember,
  type StepInput,
  stepId,
  unreadIn,
  withKnownNames,
  zoneOfCity,
} from './step-inputs.ts';
import { otherDayThanTold } from './told-day.ts';

type Plan = Written<ReturnType<typeof planForm>> & {
  /** Never asked for: the model insists on one step of a longer task, which then changes the one that waits. */
  readonly keepsRest?: boolean;
  /** Never asked for either: the model insists on a service that is none of the connected apps. */
  readonly namesSite?: boolean;
  /** Nor this: the model insists that what waits is no longer for one of those who were to get it. */
  readonly dropsPeople?: boolean;
  /** Nor this: the model insists on words alone where the person agrees to what waits. */
  readonly keepsWaiting?: boolean;
  /** Nor this: the model insists on words about what nobody has looked at. */
  readonly looksNowhere?: boolean;
  /** Nor this: the model insists on words alone for what may be an order to a connected app. */
  readonly keepsWords?: boolean;
  /** Nor this: the model insists that nothing here can tell what the person wants to know. */
  readonly standsByRefusal?: boolean;
  /** Nor this: the model insists on a text that seems to lack something. */
  readonly keepsText?: boolean;
  /** Nor this: the model insists on a detail that its action doesn't have. */
  readonly keepsDetails?: boolean;
  /** Nor this: the model insists on one more meeting beside one that was sent. */
  readonly isSecondMeeting?: boolean;
  /** Nor this: the model was asked whether the steps take the place of what waits. */
  readonly isSettled?: boolean;
  /** Nor this: the model was asked that, and doesn't say. */
  readonly isGuessed?: boolean;
};
type Step = NonNullable<Plan['steps']>[number];
type Facts = Pick<AnyFacts, keyof AIOperationFacts<'planConversationTurn'>>;

const ANSWER = 'direct_answer' satisfies ActionId;
const BROWSE = 'sandboxed_browser_steps' satisfies ActionId;
const INVITE = 'send_calendar_invite' satisfies ActionId;
const PROGRAM = 'dynamic_api' satisfies ActionId;
const OPEN = 'open_url' satisfies ActionId;
const READ_PAGE = 'read_page_content' satisfies ActionId;
/** The person's own mail and calendar, unless they name another app: the one whose page is open is not meant. */
const OF_OWN_ACCOUNT: readonly GuidedAction[] = ['send_email', 'send_email_batch', 'get_calendar_meetings'];

/** They take an API token, and know less than the tools of the connected app. */
const OF_JIRA_TOKEN: readonly GuidedAction[] = ['create_jira_issue', 'jira_issue_lookup'];

/** Plans with the actions that the application offers this time. */
export function planningGuide(question: OperationQuestion): OperationGuide<'planConversationTurn'> {
  const facts: Facts = membersOf(question.facts);
  const offered = listOf(facts.actionCatalog).map((entry) => textOf(membersOf(entry).action));
  const isByApp = hasJiraApp(facts);
  const actions = [...new Set([ANSWER, ...offered])]
    .filter(isGuided)
    .filter((action) => !isByApp || !OF_JIRA_TOKEN.includes(action));
  const isPossible = ({ reply }: Example<Plan>) =>
    (mayAnswer(facts) || !reply.answer) &&
    (reply.steps ?? []).every(({ action }) => actions.includes(action));
  return guide({
    purpose: purpose(actions, facts),
    form: planForm(actions, facts),
    examples: [
      LONG_ANSWER,
      ...EXAMPLES.filter(isPossible),
      ...(listOf(facts.mcpConnections).length > 0 ? IN_APPS.filter(isPossible) : []),
      ...(isOneOfSeveral(facts) ? OF_SEVERAL.filter(isPossible) : []),
    ],
    show: ({ actionCatalog: _, threadId: _thread, savedApps, mcpConnections, ...shown }) => ({
      ...withWaitingList(shown),
      mcpConnections: listOf(mcpConnections).map(withBriefTools),
      // Those that come with the application were saved by nobody, and have actions of their own.
      savedApps: listOf(savedApps).filter((app) => membersOf(app).source !== 'built_in_workflow'),
    }),
    mayQuote: true,
    withoutJson: (words) => {
      // Beside a page an answer is no member, and would be dropped with what it claims.
      if (claimsDeed(words, facts)) throw new UnfitReply(NOTHING_DONE, LONG_ANSWER.reply);
      const app = appOrderedInVain(words, facts);
      if (app) throw new UnfitReply(onlyWordsFor(app), withCorrection(words, facts));
      return LONG_ANSWER.reply;
    },
    finish: (plan) => finishPlan(plan, facts, actions, question.personalAgentProfile),
  });
}

const TOOL_CHARS = 100;

/**
 * A connected app with a line for each tool and no more than the beginning of what its maker says of it. Some have dozens,
 * which would fill a small context at every question. One text can also be shortened to the tools that are meant.
 */
function withBriefTools(app: unknown): JsonRecord {
  const { tools, ...others }: JsonRecord = membersOf(app);
  const lines = listOf(tools).map((tool) => {
    const { name, description }: JsonRecord = membersOf(tool);
    const [about = ''] = textOf(description)
      .trim()
      .split(/(?<=[.!?])\s|\n/, 1);
    const brief = about.length > TOOL_CHARS ? `${about.slice(0, TOOL_CHARS).toWellFormed()}…` : about;
    return `${textOf(name)}${brief && `: ${brief}`}`;
  });
  return { ...others, tools: lines.join('\n') };
}

function hasJiraApp({ mcpConnections }: Facts): boolean {
  return listOf(mcpConnections).some((app) => {
    const { aliases, signedIn }: JsonRecord = membersOf(app);
    return signedIn !== false && listOf(aliases).includes('Jira');
  });
}

/**
 * Whether the planner may answer by itself. It sees neither page, screen nor files, so with one of them at hand it can
 * only answer a no to what waits.
 */
function mayAnswer(facts: Facts): boolean {
  const { activePageContext, screenContext, availableAttachments, pendingTask, message } = facts;
  const isSeen = Boolean(activePageContext || screenContext) || listOf(availableAttachments).length > 0;
  return !isSeen || (Boolean(pendingTask) && isPlainNo(textOf(message)));
}

function purpose(actions: readonly GuidedAction[], facts: Facts): string {
  const rules = [
    mayAnswer(facts)
      ? `When one or two plain sentences from general knowledge or the conversation are the whole answer, give only answer. For anything longer, and for lists, code or formulas, plan ${ANSWER}: the text is written afterwards.`
      : `For whatever takes only words, plan ${ANSWER}: the text is written afterwards, with the open page, the screen and attached files at hand.`,
    'Plan as few steps as will do, and everything that was asked. A new text of more than a few lines that an action needs is written by a direct_answer step before it.',
    `The person is not shown the result of a step that a later step uses. When they ask to be told it too, end with a ${ANSWER} step that needs it and tells it.`,
    actions.includes(BROWSE)
      ? `You cannot look anything up. For current facts such as news, prices or weather plan ${BROWSE}, from a page that will tell.`
      : 'Nothing here can look up current facts such as news, prices or weather: say so in cannot.',
    listOf(facts.availableAttachments).length > 0 &&
      actions.includes(BROWSE) &&
      `A step on a website or in an app does not see attached files. When it works with what one says, a ${ANSWER} step before it gives that, word for word, and it needs that step.`,
    'The person is asked for approval before anything is sent, bought, deleted or changed. Plan it all the same, and never say that something is done.',
    'Ask a question only for what the person alone can tell. When the actions cannot do all that is asked, give only cannot, and say there which part they could do.',
    'Nothing here reminds or wakes the person, or does anything later. When they ask for that, say so in cannot, and that an appointment in their own calendar or a task in a connected app can stand in for it.',
    'You cannot connect an app or a tool server, the person can: in Connections, under "Connect an app". When they ask you to, tell them so in cannot.',
    actions.includes('send_email') &&
      'Emails and invitations go out from the Google account that is connected, which the person is shown before they approve: no input can choose it. Only when they say then that it must be another one, plan nothing, and say in cannot that they change it in Connections, under "Google Workspace", with "Update access".',
    PRODUCT,
    listOf(facts.mcpConnections).length > 0 &&
      actions.includes(BROWSE) &&
      `mcpConnections are apps that the person has connected, aliases their other names. One with signedIn false is not connected until the person signs in: plan its step all the same, which asks them to. For what their tools can do, plan one ${BROWSE} step with the app's label as service and without url_or_query. It makes as many calls as it needs. Only what the person wants to know besides a change is a step of its own, before it: they read the answer before they approve. Their tools may not all be listed: when the person names an app, leave it to that step to find out whether it can.`,
    ...namesakesAmong(facts).map(
      (name) =>
        `Several of mcpConnections are called ${name}. Unless the person has said which of them is meant, ask it in question.`,
    ),
    isOneOfSeveral(facts) &&
      'waiting lists what waits for the person, the newest last. When the message changes some of it, tells what it lacks or agrees to it, plan the actions of exactly that again, with all their input, and name its ids in replaces. One more beside them is a new step and replaces nothing. When they refuse some of it or call it off, name its ids in refuses and answer them. A bare "no" means the last one (all steps of the same automation), "neither" all. When you cannot tell which they mean, ask it in question.',
    Boolean(facts.pendingTask) &&
      !isOneOfSeveral(facts) &&
      'pendingTask waits for the person. When the message tells what it lacks, changes it or agrees to it, plan its action with the new input and set relationship to "continue_pending": that takes the place of pendingTask. One more beside it ("send it to Eva, too") is a "new_task". When they refuse it or call it off, set refuses_pending and answer them.',
    waitingList(facts).some(hasRest) &&
      'A taskPlan that waits has more steps than the one that the person is asked about. When the message changes, answers or calls off one of them, give all that are still to be done and wanted again, also the unchanged ones. They may need and refer to its finished steps, which are in outputs.',
  ];
  return [
    "Plan what to do with the person's latest message. Keep the plan short.",
    ...rules.filter(Boolean).map((rule) => `- ${rule}`),
    '\nActions, each with the members of its input:',
    ...actions.map((action) => `- ${action}: ${ACTION_GUIDES.get(action)?.told}`),
  ].join('\n');
}

/** Has only the members that can apply to this turn. */
function planForm(actions: readonly GuidedAction[], facts: Facts) {
  const open = actions.filter((action) => ACTION_GUIDES.get(action)?.effect === 'depends');
  const step = record({
    'id?': told(remark, 'A short name, when a later step needs this one.'),
    action: withSynonyms(
      choiceAmong('one of the actions', actions),
      actions.includes(BROWSE) ? { [BROWSE]: appTools(facts).map(({ tool }) => tool) } : {},
    ),
    'input?': told(
      details as Form<StepInput>,
      '"$steps.ID.output.message" in it stands for the text that step ID gave.',
    ),
    'needs?': told(list(remark), 'Ids of earlier steps whose results this one works with.'),
    'service?': told(
      remark,
      'The website or app that the person names for it. Of mcpConnections, the label.',
    ),
    ...(open.length > 0 && {
      'changes?': told(
        flag,
        `For ${open.join(', ')}: true when it fills in, chooses, adds, sends, buys, deletes or saves something, also when it is not to be sent yet, and when the person says to go ahead with what you were only allowed to read. Otherwise it may only read.`,
      ),
    }),
  });
  // Servers that enforce the form have it written in this order, and what comes first is written most readily.
  return record({
    'steps?': told(list(step, MAX_TASK_PLAN_STEPS), 'In the order in which they are done.'),
    ...(mayAnswer(facts) && {
      'answer?': told(text, 'The whole answer, in at most 300 characters. Never with steps.'),
    }),
    'question?': told(remark, 'What you must know first. Give the step too, with the input that you have.'),
    'cannot?': told(remark, 'Why it cannot be done, said to the person.'),
    'requires_private_data?': told(
      flag,
      "It needs something from the person's mail, calendar or other accounts.",
    ),
    'workflow_required?': told(flag, 'The same is to be done in connected apps for each of several things.'),
    ...(isOneOfSeveral(facts) && {
      'replaces?': told(list(waitingId(facts)), 'Ids in waiting of what these steps take the place of.'),
      'refuses?': told(list(waitingId(facts)), 'Ids in waiting of what the person no longer wants.'),
    }),
    ...(Boolean(facts.pendingTask) &&
      !isOneOfSeveral(facts) && {
        'relationship?': told(
          choice('continue_pending', 'related_request', 'new_task'),
          '"related_request" is a side request, after which pendingTask goes on waiting.',
        ),
        'refuses_pending?': told(flag, 'The person no longer wants pendingTask: it is given up for good.'),
      }),
    ...(waitingList(facts).some(hasRest) && {
      'drops_rest?': told(
        flag,
        'For a taskPlan that waits: the person no longer wants those of its steps that are not in steps.',
      ),
    }),
    ...(listOf(facts.savedWorkflows).length > 0 && {
      'saved_workflow_id?': told(
        remark,
        'One of savedWorkflows that does exactly this. It can only repeat the words and values of its recording: leave it out when the person gives others, and let the steps begin at its domain. What else was entered in it is not shown to you: ask for what neither its name nor the message says. Give the steps all the same.',
      ),
    }),
  });
}

/** All that waits, in the order in which the person was asked. The application tells of it with the newest. */
function waitingList({ pendingTask }: Facts): TaskInputs[] {
  const { alsoWaiting, ...newest } = membersOf(pendingTask as Unread<PlannedTask>);
  const waiting = [...listOf(alsoWaiting).map(membersOf), newest];
  return waiting.toSorted((one, other) => Number(one.waitingId) - Number(other.waitingId));
}

const isOneOfSeveral = (facts: Facts) => waitingList(facts).length > 1;
const waitingId = (facts: Facts) =>
  choiceAmong(
    'an id in waiting',
    waitingList(facts).map(({ waitingId }) => textOf(waitingId)),
  );

/** What only the application itself needs of a task that waits. */
const KEPT_FOR_LATER = new Set(['goal', 'aiTaskId', 'approvedStateChange', 'enforcedRisk']);

function withWaitingList(facts: Facts): JsonRecord {
  if (!isOneOfSeveral(facts)) return facts;
  const { pendingTask: _, pendingMissingFields: _missing, ...others } = facts;
  return {
    ...others,
    waiting: waitingList(facts).map(({ waitingId: id, ...task }) => {
      const said = Object.entries(task).filter(
        ([name, value]) => value !== null && !KEPT_FOR_LATER.has(name),
      );
      return { id, ...Object.fromEntries(said) };
    }),
  };
}

/** The steps of a longer task that have yet to change something. What only tells of them goes on with them. */
function openSteps({ taskPlan, outputs }: TaskInputs): UnreadMembers<TaskPlanStep>[] {
  const steps = listOf(membersOf(taskPlan as Unread<TaskPlan>).steps).map(membersOf);
  return steps.filter(
    ({ id, capability }) => !Object.hasOwn(membersOf(outputs), textOf(id)) && capability !== ANSWER,
  );
}

const hasRest = (task: TaskInputs) => openSteps(task).length > 1;

const LONG_ANSWER: Example<Plan> = {
  given: '"Explain how tides work."',
  reply: { steps: [{ action: ANSWER }] },
};

const NOTHING_DONE = `answer says that something was done or will be, but nothing was. Give the steps that do it, or only a ${ANSWER} step when words are all that is wanted. What was sent or done before stays so: tell them, when they want it undone.`;

const PLAN_ANEW = 'If they want it changed, plan its action with the new input.';

const EXAMPLES: readonly Example<Plan>[] = [
  { given: '"What is the capital of Peru?"', reply: { answer: 'The capital of Peru is Lima.' } },
  {
    given: '"What time is it in Oslo?"',
    reply: { steps: [{ action: 'get_current_time', input: { timeZone: 'Europe/Oslo' } }] },
  },
  {
    given: '"Put a blue kettle into my basket at shop.example."',
    reply: {
      steps: [
        {
          action: BROWSE,
          input: { url_or_query: 'https://shop.example', description: 'Put a blue kettle into the basket.' },
          service: 'shop.example',
          changes: true,
        },
      ],
    },
  },
  {
    given: '"Fill in this form for Ana Ruiz, but don’t send it." A page is open.',
    reply: {
      steps: [
        {
          action: BROWSE,
          input: { description: 'Fill in the form for Ana Ruiz. Do not send it.' },
          changes: true,
        },
      ],
    },
  },
  {
    given: '"What do kettles cost at shop.example?"',
    reply: {
      steps: [
        {
          action: BROWSE,
          input: { url_or_query: 'https://shop.example', description: 'Find out what kettles cost.' },
          service: 'shop.example',
          changes: false,
        },
      ],
    },
  },
  {
    given: '"Write a poem about rain and save it as rain.txt."',
    reply: {
      steps: [
        {
          id: 'poem',
          action: ANSWER,
          input: { description: 'Write a poem about rain. Give only the poem.' },
        },
        {
          action: 'create_workspace_file',
          input: { path: 'rain.txt', content: '$steps.poem.output.message' },
        },
      ],
    },
  },
  {
    given: '"Make a file todo.txt."',
    reply: {
      steps: [{ action: 'create_workspace_file', input: { path: 'todo.txt' } }],
      question: 'What should todo.txt say?',
    },
  },
  { given: '"Water my plants."', reply: { cannot: 'I can’t water plants: I only work on this computer.' } },
];

const IN_APPS: readonly Example<Plan>[] = [
  {
    given: '"What is on my list in Basket? And add eggs."',
    reply: {
      steps: [
        {
          action: BROWSE,
          input: { description: 'Tell what is on the list.' },
          service: 'Basket',
          changes: false,
        },
        { action: BROWSE, input: { description: 'Add eggs to the list.' }, service: 'Basket', changes: true },
      ],
    },
  },
];

const OF_SEVERAL: readonly Example<Plan>[] = [
  {
    given: '"No, not the first one." Its id in waiting is 1.',
    reply: { answer: 'All right, I leave that one.', refuses: ['1'] },
  },
  {
    given: '"Say 5 pm in both files." Their ids in waiting are 1 and 2.',
    reply: {
      steps: [
        { action: 'create_workspace_file', input: { path: 'ana.txt', content: 'Tea at 5 pm' } },
        { action: 'create_workspace_file', input: { path: 'ben.txt', content: 'Cake at 5 pm' } },
      ],
      replaces: ['1', '2'],
    },
  },
];

/** What the plan says to the person. Many models fill in each of these, whatever it is for. */
function wordsOf({ steps = [], answer = '', question = '', cannot = '' }: Plan) {
  if (steps.length > 1 || (steps[0] && steps[0].action !== ANSWER)) return { answer: '', question, cannot };
  if (steps.length > 0) {
    // Beside the step that writes the answer, "Sure, I will explain it." only announces it.
    return { answer: '', question: asks(question) && saysNothing(answer) ? question : '', cannot: '' };
  }
  // Alone, "No." may be the answer.
  const isAlone = !question.trim() && !cannot.trim();
  if (!answer.trim() || (!isAlone && saysNothing(answer))) return { answer: '', question, cannot };
  return { answer: asks(question) ? `${answer.trim()} ${question}` : answer, question: '', cannot: '' };
}

const asks = (question: string) => /[?？؟;]/.test(question);

function finishPlan(
  written: Plan,
  facts: Facts,
  actions: readonly GuidedAction[],
  person: unknown,
): PlanResult {
  const meant = asAgreedTo(isOneOfSeveral(facts) ? asOfSeveral(written) : written, facts);
  const told = withoutNeedlessQuestion(withAnswerFromPage(meant), facts);
  const plan = inPlaceOfCorrected(told, facts);
  const { answer, question, cannot } = wordsOf(plan);
  const visits = asOneVisit(
    stepsOf(plan, facts).map((step) => asAddressed(step, plan, facts)),
    facts,
  );
  const saving = withLastResultSaved(visits, plan, facts);
  const planned = withUnreadWritten(withPartOfPage(saving, facts), plan, facts);
  // The hour that a question asks for is not the old one.
  const steps = question.trim() ? planned : planned.map((step) => withStartKept(step, plan, facts));
  const { refuses_pending, refuses } = plan;
  const refusal = withoutAbsent({ refuses_pending, refuses } satisfies PlanMembers);
  const isOnlyWritten = isWords(steps);
  if (!question.trim() && isOnlyWritten && mayRefuse(written, answer, facts)) {
    // Taken for a no by mistake, it can be asked for again.
    const isNo = saysNo(textOf(facts.message));
    if (isOneOfSeveral(facts)) {
      const all = waitingList(facts).map(({ waitingId }) => textOf(waitingId));
      throw new UnfitReply(
        `refuses is missing. Which ids in waiting does the person no longer want? [] when they refuse none. ${PLAN_ANEW}`,
        { ...written, refuses: isNo ? all : [] } satisfies Plan,
      );
    }
    throw new UnfitReply(
      `refuses_pending is missing. Does the person no longer want pendingTask? Otherwise it is false. ${PLAN_ANEW}`,
      { ...written, refuses_pending: isNo } satisfies Plan,
    );
  }
  const isWordsOnly = !question.trim() && !cannot.trim() && isOnlyWritten;
  if (isWordsOnly && !refuses_pending && !plan.keepsWaiting && agreesToPending(facts)) {
    throw new UnfitReply(
      'The person agrees to what waits for them, and it has not been done. Plan its action again, with all its input.',
      { answer: STILL_WAITS, keepsWaiting: true } satisfies Plan,
    );
  }
  if (
    isWordsOnly &&
    !refuses_pending &&
    tasksGoneOnWith(plan, facts).some((task) => partsOf(task).length > 0)
  ) {
    throw new UnfitReply(
      'Words alone change nothing that waits. When the person wants it changed, plan its action again, with the whole new text in its input.',
      {
        ...written,
        ...(isOneOfSeveral(facts) ? { replaces: [] } : { relationship: 'related_request' }),
      } satisfies Plan,
    );
  }
  // Many models say "I can't read web pages" of themselves, with the page open.
  const looker = mayAnswer(facts) ? actions.find((action) => action === BROWSE) : ANSWER;
  if (
    cannot.trim() &&
    looker &&
    !refuses_pending &&
    !plan.standsByRefusal &&
    wantsToKnow(textOf(facts.message))
  ) {
    throw new UnfitReply(
      `${mayAnswer(facts) ? `You see no website, but a ${BROWSE} step does, and finds current facts` : `You see neither the open page nor the screen or attached files, but a ${ANSWER} step does`}. When that can tell what the person wants to know, plan it. Otherwise give the same again.`,
      // Whoever answers sees what is open, and can still say that it doesn't tell.
      mayAnswer(facts)
        ? ({ ...written, standsByRefusal: true } satisfies Plan)
        : ({ steps: [{ action: ANSWER }] } satisfies Plan),
    );
  }
  const claims = (words: string) => claimsDeed(words, facts, refuses_pending === true);
  if (isOnlyWritten && !question.trim() && !plan.requires_private_data && claims(answer || cannot)) {
    const { answer: _, cannot: _cannot, ...others } = written;
    throw new UnfitReply(
      refuses_pending ? `${NOTHING_DONE} ${PLAN_ANEW}` : NOTHING_DONE,
      // It may be what the person wants to read. If not, they are told behind it that nothing was done.
      { ...others, steps: [{ action: ANSWER }], dropsPeople: true } satisfies Plan,
    );
  }
  // "All right, I won't send it." tells of nothing that cannot be done.
  if (cannot.trim()) return plan.refuses_pending ? answeredPlan(facts, cannot, refusal) : refusedPlan(cannot);
  // Beside a page, a refusal may be all that the plan says: the answer to it is written afterwards.
  if (steps.length === 0 && !answer.trim() && !question.trim() && !plan.refuses_pending) {
    throw new UnfitReply('It has neither steps nor any other member that says what to do.');
  }
  const isQuestion = question.trim() !== '';
  // "Insurance removed. Shall I place the order?"
  const promise = isOnlyWritten ? question.replace(/[^.!?\n]*[?？؟]\s*$/, '').trim() : '';
  const isUnchanged = !refuses_pending && seemsToChange(promise, facts);
  const remark = isUnchanged ? STILL_AS_SHOWN : refuses_pending ? NOTHING_INSTEAD : ONLY_WRITTEN;
  const asked = promise && (isUnchanged || claims(promise)) ? `${question}\n\n${remark}` : question;
  const doubt = plan.isSettled ? undefined : doubtAbout(plan, planned, facts);
  if (doubt) throw doubt;
  const unknown = plan.namesSite || isQuestion ? undefined : steps.find((step) => isNowhere(step, facts));
  if (unknown) {
    const labels = listOf(facts.mcpConnections).map((app) => textOf(membersOf(app).label));
    throw new UnfitReply(
      `No connected app is called ${unknown.service}. When its tools are those of ${labels.join(' or ')}, give that label as service, or else the address of the website as url_or_query. When it is no website but an app that has to be connected first, say so in cannot: the person does that in Connections.`,
      { ...written, namesSite: true } satisfies Plan,
    );
  }
  const known = [facts, person];
  const stranger = isQuestion ? undefined : steps.flatMap((step) => strangerIn(step, known) ?? [])[0];
  if (stranger) {
    const [called = ''] = stranger.split('@');
    // As the person has written it.
    const name = textOf(facts.message)
      .split(/[^\p{L}\p{N}-]+/u)
      .find((word) => word.toLowerCase() === called.toLowerCase());
    throw new UnfitReply(
      `"${stranger}" is no email address that was told, and none may be made up. Ask for it in question.`,
      {
        ...plan,
        steps: steps.map((step) => withoutStranger(step, known)),
        question: /^(?:me|myself|user)$/i.test(called)
          ? 'Which email address is it?'
          : `What is the email address of ${name ?? called}?`,
      } satisfies Plan,
    );
  }
  const wrongDay = isQuestion
    ? undefined
    : steps.flatMap((step) => otherDayThanTold(dayOf(step, steps, facts), facts) ?? [])[0];
  if (wrongDay) {
    throw new UnfitReply(wrongDay.fault, {
      ...plan,
      // The hour is read from the conversation once more.
      steps: steps.map((step) =>
        step.action === INVITE ? { ...step, input: { ...step.input, startsAt: undefined } } : step,
      ),
      question: wrongDay.question,
    } satisfies Plan);
  }
  // Of a single mail the application asks for it. A longer task would run up to the mail and fail there.
  const unwritten = isQuestion ? undefined : steps.find((step) => lacksText(step, steps, plan, facts));
  if (unwritten) {
    const { recipient, subject } = unwritten.input ?? {};
    const [member, question] = textOf(subject).trim()
      ? ['body', `What should the email to ${textOf(recipient) || 'them'} say?`]
      : ['subject', 'What should the subject be?'];
    throw new UnfitReply(`The mail ${toldAs(unwritten)} has no ${member}. Write it in ${member}.`, {
      ...plan,
      question,
    } satisfies Plan);
  }
  const unread = steps.flatMap((step) =>
    unreadIn(step, waitingOfKind(step.action, plan, facts)).map((name) => `${name} of ${step.action}`),
  );
  if (unread.length > 0 && !isQuestion && !plan.keepsDetails) {
    throw new UnfitReply(
      `Nobody would read ${unread.join(', ')}. Where the person asks for it, say it in a member that the action has. When it has none for that, say so in cannot. Otherwise leave it out.`,
      { ...written, keepsDetails: true } satisfies Plan,
    );
  }
  // Who plans such a program beside it changes the one that was sent already.
  const maySendAgain =
    plan.isSecondMeeting || !actions.includes(PROGRAM) || steps.some(({ action }) => action === PROGRAM);
  const sent = isQuestion || maySendAgain ? undefined : steps.find((step) => isSentBefore(step, plan, facts));
  if (sent) {
    throw new UnfitReply(
      `“${textOf(sent.input?.title)}” was sent already, and ${INVITE} would make a second meeting beside it. When the person wants the one that was sent changed, plan ${PROGRAM} with the service Google Calendar in its place, and describe the change. When they want one more, give the same again.`,
      { ...written, isSecondMeeting: true } satisfies Plan,
    );
  }
  // As the model wrote it: one of them may be known by that name alone, for it runs at the site that is called so.
  const namesake = namesakesAmong(facts).find((name) =>
    plan.steps?.some(({ service = '' }) => providerIdentity(service) === providerIdentity(name)),
  );
  if (namesake && !isQuestion) {
    throw new UnfitReply(
      `Several of mcpConnections are called ${namesake}. Give the label of the one that the person means as service, or ask it in question.`,
      {
        ...written,
        question: `Which one do you mean, ${labelsOf(namesake, facts).join(' or ')}?`,
      } satisfies Plan,
    );
  }
  // Only one action can wait for the person. A longer task is planned anew when they have answered.
  const [only = { action: ANSWER }] = steps.length === 1 ? steps : [];
  const open = isQuestion ? 0 : openStepsGoneOnWith(plan, facts).length;
  const dropsRest = plan.drops_rest || plan.refuses_pending;
  // As a single action it would only take the place of the step that waits, and the rest would follow it.
  const isAllThatIsLeft = open > 1 && dropsRest === true && only.action !== ANSWER;
  const isCompound = (steps.length > 1 || isAllThatIsLeft) && !isQuestion;
  const { input } = isCompound ? only : withWaitingWork(withFinishedTexts(only, plan, facts), plan, facts);
  const isAnswered = !isCompound && !isQuestion && only.action === ANSWER && !plan.requires_private_data;
  const app = isAnswered && !refuses_pending && !plan.keepsWords && appOrderedInVain(answer, facts);
  if (app) throw new UnfitReply(onlyWordsFor(app), { ...written, ...withCorrection(answer, facts) });
  const isBlind = isWordsOnly && !refuses_pending && !plan.looksNowhere && mayAnswer(facts);
  if (isBlind && tellsUnseen(answer, textOf(facts.message))) {
    const { answer: _, ...others } = written;
    throw new UnfitReply(
      'Nobody has looked, so this would be a guess. Plan the step that reads it. When no action can, give only cannot, and say there that you can’t see it.',
      { ...others, steps: [{ action: ANSWER }], looksNowhere: true } satisfies Plan,
    );
  }
  if (!isQuestion && !plan.keepsText && steps.some((step) => promisesFile(step, facts))) {
    throw new UnfitReply(
      `No file goes with a mail. Write in body what the file says, and plan a step before it that reads it. Or else say in cannot that a file can't be mailed.`,
      // Its review says that no file is attached.
      { ...written, keepsText: true } satisfies Plan,
    );
  }
  const gap =
    isQuestion || plan.keepsText ? undefined : steps.flatMap((step) => gapIn(step, steps, facts) ?? [])[0];
  if (gap) {
    throw new UnfitReply(
      `"${gap}" would stand in the text as it is, or as a whole page. Write there what it stands for. When that has to be read or written first, plan a ${ANSWER} step before it, and refer to that.`,
      { ...written, steps: withLettersWritten(written, gap), keepsText: true } satisfies Plan,
    );
  }
  if (!isQuestion && !plan.keepsText && steps.some((step) => isFragment(step, plan, facts))) {
    throw new UnfitReply(
      'The text that waits says more than yours, which takes the place of all of it. Give the whole new text, unless the rest is to go.',
      { ...written, steps: withTextsAdded(written, plan, facts), keepsText: true } satisfies Plan,
    );
  }
  if (!isQuestion && !plan.keepsText && isFileAsItWaits(only, plan, facts)) {
    const { content } = waitingOfKind(only.action, plan, facts) ?? {};
    const description = `Give this text with what the person wants changed, and nothing else. They said: ${textOf(facts.message)}\n\n${textOf(content)}`;
    const input = { ...only.input, content: '$steps.changed.output.message' };
    throw new UnfitReply(
      'That is the text as it waits, without the change. Write the whole new text in content.',
      {
        ...written,
        steps: [
          { id: 'changed', action: ANSWER, input: { description } },
          { ...only, input, needs: ['changed'] },
        ],
        keepsText: true,
      } satisfies Plan,
    );
  }
  const { waitingId: dropped } = isQuestion ? {} : (droppedStep(plan, steps, facts) ?? {});
  if (dropped) {
    throw new UnfitReply(
      `No step takes the place of ${textOf(dropped)}, so it would stay as it is. When the person no longer wants it, name it in refuses. Otherwise leave it out of replaces.`,
      { ...written, replaces: plan.replaces?.filter((id) => id !== dropped) } satisfies Plan,
    );
  }
  const unsure = isQuestion ? undefined : steps.find((step) => mayChange(step, facts));
  if (unsure) {
    const place = unsure.service || 'it';
    throw new UnfitReply(
      `changes is missing. Give the step "changes": true when anything in ${place} is to be added, changed, sent or deleted, and "changes": false when it is only read.`,
      // The person approves every change, but can't know of tools that were kept from the model.
      {
        ...plan,
        steps: steps.map((step) => (mayChange(step, facts) ? { ...step, changes: true } : step)),
      } satisfies Plan,
    );
  }
  const isPart = steps.filter(({ action }) => action !== ANSWER).length < open;
  if (isPart && !dropsRest && !plan.keepsRest) {
    const given = steps.flatMap(({ input = {} }) => peopleOf(input));
    const left = openStepsGoneOnWith(plan, facts)
      .flatMap(({ input }) => peopleOf(membersOf(input)))
      .filter((one) => !given.includes(one));
    const unchanged = left.length > 0 ? ` What goes to ${left.join(', ')} would stay as it is.` : '';
    throw new UnfitReply(
      `${open} steps of the taskPlan that waits are still to be done, and not all of them are in steps.${unchanged} Give all that the person still wants. If they no longer want the others, set drops_rest to true.`,
      { ...written, keepsRest: true } satisfies Plan,
    );
  }
  // A control character is what JSON has left of a formula: such an answer is written again, as prose.
  if (isAnswered && answer.trim() && !/[^\P{Cc}\n]/u.test(answer)) {
    const isToldSo = !plan.refuses_pending && !plan.keepsWaiting && seemsToChange(answer, facts);
    return answeredPlan(facts, isToldSo ? `${answer}\n\n${STILL_AS_SHOWN}` : answer, refusal);
  }

  // "To Eva instead" is no addition to what the first reply had.
  const isAddition = !facts.pendingTask || !takesAway(textOf(facts.message));
  const completedBy = (later: Plan): Plan => ({
    ...written,
    ...later,
    steps: joinedSteps(written.steps ?? [], later.steps ?? []),
  });
  const withRest = isAddition ? { completedBy } : {};
  const forgotten = plan.dropsPeople || isQuestion ? [] : peopleLeftOut(steps, plan, facts);
  if (forgotten.length > 0) {
    throw new UnfitReply(
      `What waits is for ${forgotten.join(', ')}, too. Give them as well, unless the person no longer wants them.`,
      { ...written, steps: withPeopleKept(steps, plan, facts), dropsPeople: true } satisfies Plan,
      withRest,
    );
  }
  const unnamed = plan.dropsPeople || isQuestion ? [] : copiesInNoStep(steps, facts);
  if (unnamed.length > 0) {
    throw new UnfitReply(
      `${unnamed.join(', ')} is to get a copy, and no step says so. Make them a recipient, too, unless the person wants nothing sent to them.`,
      { ...written, dropsPeople: true } satisfies Plan,
      withRest,
    );
  }

  const left = plan.dropsPeople || isQuestion ? [] : leftOutOf(steps, facts);
  if (left.length > 0) {
    throw new UnfitReply(
      `No step has anything to do with this: ${left.join(', ')}. Plan all that the person asks for. When they only write about it, give the same again.`,
      { ...written, dropsPeople: true } satisfies Plan,
      withRest,
    );
  }

  const message = textOf(facts.message);
  const effect = isCompound ? strongestEffect(steps) : effectOf(only);
  const isContinued = plan.relationship === 'continue_pending';
  // "Yes, do" is no description of the task that it goes on with.
  const described = textOf(input?.description);
  // What others are to read is not what the person wants.
  const outcome = (!isReadByOthers(only.action) && described) || (isContinued ? '' : message);
  const isPrivate = plan.requires_private_data === true || namesConnectedApp(only, facts);
  // A question about several steps holds none of them, which could be done in place of what waits.
  const isBeside = isQuestion && steps.length > 1;
  const { relationship, replaces } = isBeside ? inPlaceOf([], plan, facts) : plan;
  const isLeftAsShown =
    isBeside &&
    tasksGoneOnWith(plan, facts).some(
      (task: JsonRecord) => task.isShown !== false && partsOf(task).length > 0,
    );
  const isExternal = effect === 'state_change' || (Boolean(plan.saved_workflow_id) && !isPrivate);
  const data = conversationPlan({
    status: isQuestion ? 'needs_input' : 'ready',
    action: isCompound ? 'task_plan' : only.action,
    task: input,
    service: only.service,
    effect,
    outcome,
    details: withoutAbsent({
      task_plan: isCompound ? taskPlan(steps, message, actions, earlierPlan(plan, facts)) : undefined,
      assistant_message: isLeftAsShown ? `${STILL_AS_SHOWN}\n\n${asked}` : asked,
      // With one guest known, the application would take the invitation for complete and ask nothing.
      missing_fields: isQuestion && asksForGuest(only, plan, facts) ? ['recipient'] : [],
      relationship,
      // What is not named goes on waiting.
      replaces: isOneOfSeveral(facts) ? (replaces ?? []) : undefined,
      relationship_unknown: plan.isGuessed || undefined,
      ...refusal,
      saved_workflow_id: plan.saved_workflow_id,
      workflow_required: plan.workflow_required,
      provider_selection: selectionOf(),
      request_kind: isExternal ? 'external_action' : isPrivate ? 'private_data' : 'information',
      requires_private_data: isPrivate,
      source_requests: isPrivate ? { private_read: outcome || described } : {},
    } satisfies PlanMembers),
  });
  return { result: { ok: true, data } };

  function selectionOf(): PlanMembers['provider_selection'] {
    const isNamed = (name: string) => message.toLowerCase().includes(name.toLowerCase());
    // Else a read would not wait for the answer, but take one of them.
    if (isQuestion && (namesake || (!only.service && namesakesAmong(facts).some(isNamed))))
      return { confidence: 'ambiguous' };
    return !only.service && isOneOf(only.action, OF_OWN_ACCOUNT) ? { confidence: 'exact' } : undefined;
  }
}

/** The steps as the application calls what is in them. */
const stepsOf = (plan: Plan, facts: Facts): Step[] =>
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

/** The day that a step is for. Without one, the meetings of today would be told as those of Friday. */
function dayOf({ action, input = {} }: Step, { length }: readonly Step[], { localNow }: Facts): unknown {
  if (action === INVITE) return input.startsAt;
  const today = Date.parse(textOf(localNow).slice(0, 10));
  if (action !== 'get_calendar_meetings' || length > 1 || Number.isNaN(today)) return undefined;
  return new Date(today + Number(input.dayOffset ?? 0) * 24 * 60 * 60 * 1000).toISOString().slice(0, 10);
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

const NAMES_FOLDER =
  /[/\\~]|(?<!\p{L})(?:folder|director(?:y|ies)|repo(?:sitory)?|project|desktop|downloads?|documents|ordner|projekt|dossier|carpeta|cartella)(?!\p{L})/iu;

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

/** What waits of the kind of a step. Of a longer task, the step that the person is asked about has its whole text. */
const waitingOfKind = (action: string, plan: Plan, facts: Facts): TaskInputs | undefined =>
  tasksGoneOnWith(plan, facts)
    .flatMap((task) => [task, ...stepsLeftOf(task)])
    .findLast((task) => task.action === action);

/** What is still to be done of a longer task, each as a task of its own. Last the step that the person is asked about. */
function stepsLeftOf(task: TaskInputs): TaskInputs[] {
  const { id: asked, task: shown } = membersOf(task.pendingStep);
  const later = openSteps(task).filter(({ id }) => !asked || id !== asked);
  return [
    ...later.map(({ capability, input }) => ({
      ...membersOf(input as Unread<TaskInputs>),
      action: capability,
    })),
    ...(shown ? [membersOf(shown as Unread<TaskInputs>)] : []),
  ];
}

const textMemberOf = (action: string) => (action === 'send_email' ? 'body' : 'content');

/** The steps with what is only to be added to a file or a mail behind the text that waits. */
function withTextsAdded({ steps = [] }: Plan, plan: Plan, facts: Facts): Step[] {
  return steps.map((written) => {
    const step = withKnownNames(written);
    const member = textMemberOf(step.action);
    const before = textOf(waitingOfKind(step.action, plan, facts)?.[member]);
    const isAdded = addsSomething(textOf(facts.message)) && isFragment(step, plan, facts);
    if (!before || !isAdded) return written;
    return {
      ...step,
      input: { ...step.input, [member]: `${before.trimEnd()}\n${textOf(step.input?.[member])}` },
    };
  });
}

/**
 * Whether a step has only a part of the text. "Add sunscreen" makes small models write only that, in place of
 * the whole list.
 */
function isFragment({ action, input = {} }: Step, plan: Plan, facts: Facts): boolean {
  const member = textMemberOf(action);
  const waiting = waitingOfKind(action, plan, facts) ?? {};
  const [before, now] = [textOf(waiting[member]).trim(), textOf(input[member]).trim()];
  if (!before || !now || /\$steps?\.|\{\{/.test(before + now)) return false;
  // Beside the whole text, or for somebody else, it is one of its own.
  const isOneOfSome = (plan.steps ?? []).filter((step) => step.action === action).length > 1;
  const [people, earlier] = [peopleOf(input), peopleOf(waiting)];
  if (isOneOfSome || (people.length > 0 && !people.some((one) => earlier.includes(one)))) return false;
  const linesOf = (text: string) => text.split(/\n+/).length;
  const [lines, own] = [linesOf(before), linesOf(now)];
  // Asked whether both are wanted, the model may have said that one takes the place of the other.
  const isLess = !plan.isSettled && (own < lines || addsSomething(textOf(facts.message)));
  return (lines > 3 && own <= lines / 3) || (isLess && isOtherText(now, before));
}

/**
 * Whether a file would be written as it waits already. "Leave out the last line" makes small models refer
 * once more to the step that wrote the text.
 */
function isFileAsItWaits({ action, input = {} }: Step, plan: Plan, facts: Facts): boolean {
  const waiting = action === 'create_workspace_file' ? waitingOfKind(action, plan, facts) : undefined;
  // What waits has the whole path.
  const [own = '', known = ''] = [input.path, waiting?.path].map((path) =>
    textOf(path).replaceAll('\\', '/'),
  );
  const isSameFile = `/${known}`.endsWith(`/${own.replace(/^[~.]?\/+/, '')}`);
  if (!waiting?.content || !isSameFile || agreesToReplace(waiting, facts)) return false;
  const { finished } = planOf(tasksGoneOnWith(plan, facts).at(-1) ?? {});
  const content = textOf(input.content).trim();
  const isStep = finished.some((id) =>
    new RegExp(`^\\W*(?:steps?\\.)?${id}(?:\\.output\\b[\\w.]*)?\\W*$`).test(content),
  );
  return isStep || content === textOf(waiting.content).trim();
}

const NAMES_FILE =
  /(?<!\p{L})(?:files?|attach\p{L}*|documents?|photos?|pictures?|datei\p{L}*|anhang|dokument\p{L}*|fotos?|bild\p{L}*|fichiers?|archivos?)(?!\p{L})|\w\.[a-z]\w{1,3}(?![\w.@])/iu;

/**
 * Whether a mail promises a file that doesn't go with it. "Mail Bob my file rice.txt" makes small models
 * write that it is attached, or name it in a member of their own.
 */
function promisesFile({ action, input = {} }: Step, { message }: Facts): boolean {
  if (asOne(action) !== 'send_email') return false;
  const isMember = Object.entries(input).some(
    ([name, value]) => /attach|anhang/i.test(name) && (Array.isArray(value) ? value.length > 0 : value),
  );
  const letters = [input, ...listOf(input.messages)].map((one) => textOf(membersOf(one).body));
  const request = textOf(message).replace(/\S+@\S+/g, '');
  return isMember || (NAMES_FILE.test(request) && letters.some(tellsOfAttachment));
}

/** A gap that small models leave in a text for what they should have read: "[Opening hours]", "{{price}}". */
function gapIn({ action, input = {} }: Step, steps: readonly Step[], facts: Facts): string | undefined {
  const message = textOf(facts.message);
  const ids = [...steps.map(({ id }) => id), ...waitingList(facts).flatMap((task) => planOf(task).finished)];
  const isStep = (name: string) => /^(?:steps?|\d+)/.test(name) || ids.includes(name);
  const whole = textOf(action === 'send_email' ? input.body : input.content).trim();
  const [, variable] = VARIABLE.exec(whole) ?? [];
  if (variable && !isStep(variable) && !message.includes(whole)) return whole;
  if (action === 'send_email') {
    const body = textOf(input.body);
    const open = [...body.matchAll(/\{\{\s*\$?([\w-]+)[^}\n]*\}\}/g)].find(([, name = '']) => !isStep(name));
    if (open && !message.includes(open[0])) return open[0];
    const part = pageWithin(body, steps) ?? detailWithin(`${textOf(input.subject)}\n${body}`, steps);
    if (part) return part;
  }
  // A file may have lines such as "[Chorus]". Beside a step that reads something, "[price]" is one, too.
  const form =
    action === 'create_workspace_file'
      ? /^\s*\[[^\]\n]{4,}\]\s*$/
      : steps.length > 1
        ? /\[\p{L}[^\]\n]{3,}\](?![(:[])/gu
        : /\[\p{Lu}[^\]\n]{3,}\](?![(:[])/gu;
  const gaps = textOf(action === 'send_email' ? input.body : input.content).match(form) ?? [];
  // The name under a letter is taken off later.
  return gaps.find((gap) => !/name|nom/i.test(gap) && !message.includes(gap));
}

/** "$previous_answer", for what the conversation has. */
const VARIABLE = /^(?:\$|\$\{|\{\{\s*\$?)([a-z][\w-]*)\s*\}{0,2}$/i;

/** "They are open $steps.page.output.message": what stands for a page that is read, amid a sentence. */
function pageWithin(body: string, steps: readonly Step[]): string | undefined {
  const names = pagesAmong(steps).flatMap(([id, at]) => [RegExp.escape(id), stepId(at), String(at + 1)]);
  if (names.length === 0) return undefined;
  const page = new RegExp(
    `(?:\\$|\\{\\{\\s*)\\$?(?:steps?\\.)?(?:${names.join('|')})\\.output\\b(?:\\.\\w+)*(?:\\s*\\}\\})?`,
  );
  const line = body.split('\n').find((one) => page.test(one) && /\p{L}/u.test(one.replace(page, '')));
  return line && page.exec(line)?.[0];
}

/** "I filed {{bug.key}}": the step before it tells that only in its message, which would stand there as a whole. */
function detailWithin(body: string, steps: readonly Step[]): string | undefined {
  const form =
    /(?:\{\{\s*\$?|\$\{\s*|\$(?=steps?\.))(?:steps?\.)?([\w-]+)(?:\.output)?((?:\.[\w-]+|\[\d+\])+)(?:\s*\}\}?)?/g;
  const isFound = (name: string) =>
    steps.some(({ action, id }, at) => action !== ANSWER && name === (id ?? stepId(at)));
  return [...body.matchAll(form)].find(
    ([, name = '', path = '']) => isFound(name) && isGuessedMember(path),
  )?.[0];
}

const pagesAmong = (steps: readonly Step[]) =>
  steps.flatMap(({ action, id }, at) => (action === READ_PAGE ? [[id ?? stepId(at), at] as const] : []));

/** The steps with the letter that has the gap written once the steps before it have read what belongs there. */
function withLettersWritten({ steps = [] }: Plan, gap: string): Step[] {
  return steps.flatMap((step, index) => {
    const known = withKnownNames(step).input ?? {};
    const whole = Object.entries(known).find(([, value]) => textOf(value).trim() === gap);
    if (whole && VARIABLE.test(gap)) {
      const description = `Give the text that the person means, word for word, and nothing else. It was called "${gap.replace(/\W+/g, ' ').trim()}".`;
      const id = `text${index}`;
      const input = { ...known, [whole[0]]: `$steps.${id}.output.message` };
      return [
        { id, action: ANSWER, input: { description } },
        { ...step, input, needs: [...(step.needs ?? []), id] },
      ];
    }
    if (index === 0 || step.action !== 'send_email') return step;
    const { subject, ...texts } = withKnownNames(step).input ?? {};
    // "New bug: {{bug.key}}": its letter tells which.
    const bare = textOf(subject)
      .replaceAll(gap, '')
      .replace(/[\s:–—-]+$/, '');
    const input = { ...texts, subject: bare || subject };
    const text = Object.entries(texts).find(([, value]) => textOf(value).includes(gap));
    if (!text) return { ...step, input };
    const [name, letter] = text;
    const [, detail = '…'] = /\.output\.(?!message)([\w-]+)/.exec(gap) ?? [];
    const told = gap.includes('.output') ? textOf(letter).replaceAll(gap, `[${detail}]`) : textOf(letter);
    const description = `Write this letter with its gaps filled in. Give only the letter.\n\n${told.replace(/\{\{|\}\}/g, '"')}`;
    const before = steps.slice(0, index);
    const pages = pagesAmong(before).map(([id]) => id);
    // Who refers to a step often leaves out that it is needed.
    const needs = [...new Set([...(step.needs ?? before.map(({ id }, at) => id ?? stepId(at))), ...pages])];
    const writer: Step = { id: 'letter', action: ANSWER, input: { description }, needs };
    return [
      writer,
      { ...step, input: { ...input, [name]: '$steps.letter.output.message' }, needs: ['letter'] },
    ];
  });
}

/**
 * "Write a card and save it": small models plan both, and forget to say that the file holds what was written. One that
 * waits keeps its text.
 */
function withLastResultSaved(steps: readonly Step[], plan: Plan, facts: Facts): readonly Step[] {
  if (tasksGoneOnWith(plan, facts).length > 0) return steps;
  return steps.map((step, at) => {
    const before = steps[at - 1];
    const isLeftOut =
      step.action === 'create_workspace_file' && !step.input?.content && (step.needs ?? []).length === 0;
    if (!isLeftOut || !before || !['none', 'read'].includes(effectOf(before))) return step;
    const content = `$steps.${before.id ?? stepId(at - 1)}.output.message`;
    return { ...step, input: { ...step.input, content } };
  });
}

/**
 * The steps with what the person wants of a page written out of it. "Save the prices from this page in prices.csv" makes
 * small models put the whole page there.
 */
function withPartOfPage(steps: readonly Step[], { message }: Facts): readonly Step[] {
  const file = steps.at(-1);
  const { path, content } = file?.input ?? {};
  const words = textOf(message);
  const isPart = /\.[ct]sv$/i.test(textOf(path)) || (PART_OF_PAGE.test(words) && !WHOLE_PAGE.test(words));
  if (file?.action !== 'create_workspace_file' || !isPart) return steps;
  const page = pagesAmong(steps).find(([id, at]) => {
    const names = [RegExp.escape(id), stepId(at), String(at + 1)].join('|');
    return new RegExp(`^\\W*(?:steps?\\.)?(?:${names})(?:\\.output\\b[\\w.]*)?\\W*$`).test(textOf(content));
  });
  if (!page) return steps;
  const description = `Write what ${textOf(path)} is to hold, and nothing else. The person said: ${words}`;
  const writer: Step = { id: 'part', action: ANSWER, input: { description }, needs: [page[0]] };
  const input = { ...file.input, content: '$steps.part.output.message' };
  return [...steps.slice(0, -1), writer, { ...file, input, needs: ['part'] }];
}

/**
 * The steps with each text written by who has read what it is about. Small models write "Opening hours: 9:00 - 17:00" out
 * of a page before anybody has looked at it: no plan ever sees the page.
 */
function withUnreadWritten(steps: readonly Step[], plan: Plan, facts: Facts): readonly Step[] {
  const message = textOf(facts.message);
  const isOfWhatIsOpen = !mayAnswer(facts) && NAMES_WHAT_IS_OPEN.test(message);
  const needed = steps.flatMap(({ needs = [] }) => needs);
  // Others may need a step by its place, which changes.
  const nameOf = ({ id }: Step, at: number) =>
    id ?? (needed.includes(String(at + 1)) ? String(at + 1) : stepId(at));
  const written = steps.flatMap((step, at): Step[] => {
    const id = nameOf(step, at);
    const member = step.action === 'create_workspace_file' ? 'content' : 'body';
    const text = member === 'content' || step.action === 'send_email' ? textOf(step.input?.[member]) : '';
    const readers = steps
      .slice(0, at)
      .filter(({ action, changes }) => action === READ_PAGE || (action === BROWSE && !changes));
    const mostWords = member === 'content' ? 0 : WORDS_OF_COURTESY;
    if (!(isOfWhatIsOpen || readers.length > 0) || !isMadeUp(text, mostWords, facts))
      return [{ ...step, id }];
    const waiting = textOf(waitingOfKind(step.action, plan, facts)?.[member]);
    const what = member === 'content' ? `what ${textOf(step.input?.path)} is to hold` : 'the letter';
    const order = `Write ${what}, and nothing else. The person said: ${message}`;
    const writer = `${id}-text`;
    return [
      {
        id: writer,
        action: ANSWER,
        input: { description: waiting ? `${order}\n\nSo far it is:\n${waiting}` : order },
        needs: readers.map((reader) => nameOf(reader, steps.indexOf(reader))),
      },
      {
        ...step,
        id,
        input: { ...step.input, [member]: `$steps.${writer}.output.message` },
        needs: [...(step.needs ?? []), writer],
      },
    ];
  });
  return written.length > steps.length ? written : steps;
}

/** Whether a text says what nobody has told: a number, or more words than these. */
function isMadeUp(text: string, mostWords: number, facts: Facts): boolean {
  if (/\$steps?\.|\{\{|\$\{/.test(text)) return false;
  const { actionCatalog: _, ...others } = facts;
  const told = JSON.stringify(others).toLowerCase();
  const isNew = (word: string) => !told.includes(word.toLowerCase());
  const numbers = text.match(/\d+(?:[.,:]\d+)*/g) ?? [];
  return numbers.some(isNew) || (text.match(/\p{L}{3,}/gu) ?? []).filter(isNew).length > mostWords;
}

/** "Hi Ana, here is the page that I told you about. Best wishes" */
const WORDS_OF_COURTESY = 12;
const NAMES_WHAT_IS_OPEN =
  /(?<!\p{L})(?:this|the|that|open|current|attached|dies\p{L}*|de[rmn]|das|die|angehängt\p{L}*) (?:web ?)?(?:page|site|article|screen|attachment|document|pdf|photo|picture|image|(?:web)?seite|artikel|bild(?:schirm)?|anhang|dokument)(?!\p{L})/iu;

const PART_OF_PAGE =
  /(?<!\p{L})(?:from|on|off|of|von|aus|auf) (?:this|the|that|dies\p{L}*|der) (?:web ?)?(?:page|site|seite)(?!\p{L})/iu;
const WHOLE_PAGE =
  /(?<!\p{L})(?:all|complete|contents?|copy|entire|everything|full|text|whole|alles|ganze[ns]?|inhalt|kopie)(?!\p{L})/iu;

/**
 * A plan that answers from a page. Nothing else works with what this one reads, so it is read to answer: of a long one,
 * the parts that matter.
 */
function withAnswerFromPage(plan: Plan): Plan {
  const [first, ...others] = plan.steps ?? [];
  const isRead = first?.action === READ_PAGE && others.length < 2;
  return isRead && others.every(({ action }) => action === ANSWER)
    ? { ...plan, steps: [{ action: ANSWER }] }
    : plan;
}

/**
 * The steps with those on one page put together. Many models open a page, fill in its form and press its button in
 * steps of their own. That is one visit.
 */
function asOneVisit(steps: readonly Step[], facts: Facts): readonly Step[] {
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
  if (first.action !== BROWSE || isElsewhere || /\$steps?\.|\{\{|\$\{/.test(work)) return undefined;
  return withoutAbsent({
    url_or_query,
    description: [textOf(description), work].filter(Boolean).join('\n'),
    sends: sends || (second.input?.sends ?? sends),
    visual: visual || second.input?.visual,
  });
}

/** What a plan says by names, as it says it of a single task that waits. */
function asOfSeveral(plan: Plan): Plan {
  const { replaces, refuses = [] } = plan;
  return {
    ...plan,
    relationship: replaces ? (replaces.length > 0 ? 'continue_pending' : 'new_task') : plan.relationship,
    refuses_pending: refuses.length > 0 || plan.refuses_pending,
  };
}

/**
 * Whether an answer may mean that the waiting task is refused. Whoever answers a no with "All right, I won't"
 * and ends nothing leaves it to be approved all the same.
 */
function mayRefuse({ refuses_pending, refuses }: Plan, answer: string, facts: Facts): boolean {
  const isTold = refuses_pending !== undefined || Boolean(refuses);
  return (
    Boolean(facts.pendingTask) && !isTold && (saysNo(textOf(facts.message)) || seemsToChange(answer, facts))
  );
}

/**
 * Whether an answer seems to change what waits. Of what only asks something, or has expired, nothing is shown
 * that could stay as it is. A plain yes wants it as it is.
 */
function seemsToChange(answer: string, { message, pendingTask, ...facts }: Facts): boolean {
  const said = textOf(message);
  const isShown = Boolean(pendingTask) && membersOf(pendingTask).isShown !== false && !isAskedLast(facts);
  return isShown && !isPlainYes(said) && seemsToChangeWaiting(answer, said, JSON.stringify(pendingTask));
}

const isAskedLast = (facts: Facts): boolean => /[?？؟]\s*$/.test(lastSaid(facts));

function lastSaid({ conversationMessages }: Facts): string {
  const said = listOf(conversationMessages).map(membersOf);
  return textOf(said.findLast(({ role }) => role === 'assistant')?.text);
}

/** What the person wants. An address that was asked for says nothing of that, but the message before the question does. */
function wishIn(facts: Facts): string {
  const message = textOf(facts.message);
  const said = listOf(facts.conversationMessages).map(membersOf);
  const asked = said.findLastIndex(({ role }) => role === 'assistant');
  const before = said.slice(0, Math.max(asked, 0)).findLast(({ role }) => role === 'user');
  return ONLY_ADDRESS.test(message) && isAskedLast(facts) ? textOf(before?.text) : message;
}

const STILL_WAITS = 'This still waits for you. Press its button to go ahead.';

/**
 * Whether the person agrees to what waits. Many models answer a yes with "Sent!", though words never begin
 * that. One to a question may mean that.
 */
const agreesToPending = (facts: Facts): boolean =>
  Boolean(facts.pendingTask) && isPlainYes(textOf(facts.message)) && !isAskedLast(facts);

/**
 * The plan with what a plain yes agrees to as the person was shown it, which the application knows. Many models plan the
 * first version of it again. In apps and on websites the work itself is shown, and no input.
 */
function asAgreedTo(plan: Plan, facts: Facts): Plan {
  const { steps = [] } = plan;
  if (!agreesToPending(facts) || plan.refuses_pending || isWords(steps)) return plan;
  const named = tasksGoneOnWith(plan, facts);
  const [task = {}, ...others] = named.length > 0 ? named : waitingList(facts).slice(-1);
  const step: TaskInputs = membersOf(membersOf(task.pendingStep).task as Unread<TaskInputs>);
  const action = textOf(step.action ?? task.action);
  const isMeant = (one: Step) => one.action === ANSWER || partsOf(task).some((part) => isSameKind(one, part));
  if (others.length > 0 || !steps.every(isMeant)) return plan;
  if (!isGuided(action) || ACTION_GUIDES.get(action)?.effect === 'depends') return plan;
  const whole = { ...plan, steps: [{ action }], drops_rest: false, keepsRest: true, isSettled: true };
  return inPlaceOf([task], whole, facts);
}

/**
 * Whether the person agrees to replace a file. "Yes, replace it", said when one is there already, wants no
 * other text in it.
 */
const agreesToReplace = ({ overwrite }: TaskInputs, facts: Facts): boolean =>
  overwrite === true &&
  isAskedLast(facts) &&
  isPlainYes(textOf(facts.message).replace(/\b(?:replace|overwrite)\b/gi, 'do'));

/**
 * The plan in place of what a plain no corrects, whatever the model says. Words take the place of nothing; those that may
 * be meant to change something are asked for as a step first.
 */
function inPlaceOfCorrected(plan: Plan, facts: Facts): Plan {
  const steps = stepsOf(plan, facts);
  const message = textOf(facts.message);
  const isContinued = plan.relationship === 'continue_pending';
  if (plan.refuses_pending || isContinued !== isWords(steps)) return plan;
  if (!isContinued) {
    if (completesWaiting(steps, plan, facts)) return inPlaceOf(waitingList(facts).slice(-1), plan, facts);
    const isAnew = (task: TaskInputs) =>
      signsOf(steps, task, facts).some((signs) => signs.includes('same') || !signs.includes('other'));
    const anew = correctsWaiting(message) ? waitingList(facts).filter(isAnew) : [];
    const corrected = mostAlike(steps, anew, facts).at(-1);
    return corrected ? inPlaceOf([corrected], plan, facts) : plan;
  }
  const mayBeAbout = plan.question?.trim()
    ? listOf(facts.pendingMissingFields).length > 0
    : !wantsOnlyWords(message);
  const meant = tasksGoneOnWith(plan, facts);
  const left = meant.filter((task) => task.automation || partsOf(task).length === 0);
  return mayBeAbout || left.length === meant.length ? plan : inPlaceOf(left, plan, facts);
}

/**
 * Whether a step can't stand alone: it gives nothing but what was asked for, such as a subject, or is a mail to nobody
 * beside one that waits.
 */
function completesWaiting(steps: readonly Step[], { relationship, question }: Plan, facts: Facts): boolean {
  const [step, ...others] = steps;
  const [waiting, ...more] = waitingList(facts);
  if (!step?.input || !waiting || others.length + more.length > 0) return false;
  if (!isSameKind(step, { action: waiting.action, input: waiting })) return false;
  const given = Object.keys(withoutAbsent(step.input));
  const missing = listOf(facts.pendingMissingFields);
  const isAnswer = given.length > 0 && given.every((name) => missing.includes(name));
  // "Also write one that …" is one more, and so may be one for which the model asks who gets it.
  const isOneMore = adds(textOf(facts.message)) || Boolean(question?.trim());
  const isToNobody = step.action === 'send_email' && peopleOf(step.input).length === 0 && !isOneMore;
  return isAnswer || (isToNobody && relationship === 'related_request' && peopleOf(waiting).length > 0);
}

function inPlaceOf(tasks: readonly TaskInputs[], plan: Plan, facts: Facts): Plan {
  return isOneOfSeveral(facts)
    ? asOfSeveral({ ...plan, replaces: tasks.map(({ waitingId }) => textOf(waitingId)) })
    : { ...plan, relationship: tasks.length > 0 ? 'continue_pending' : 'related_request' };
}

const signsOf = (steps: readonly Step[], task: TaskInputs, { message }: Facts) =>
  partsOf(task).flatMap((part) => steps.map((step) => compare(step, part, textOf(message))));

/**
 * What to ask the model when it doesn't say whether the steps take the place of what waits, or says what can't be so, and
 * what holds when it stands by that. Without a word of its own nothing goes: the person sees both.
 */
function doubtAbout(plan: Plan, steps: readonly Step[], facts: Facts): UnfitReply | undefined {
  const { relationship } = plan;
  if (plan.refuses_pending || isWords(steps)) return undefined;
  const isContinued = relationship === 'continue_pending';
  const isCorrected = correctsWaiting(textOf(facts.message));
  // Beside what waits, one of its kind for the same people is no side request.
  const isForPeople = steps.some(({ input = {} }) => peopleOf(input).length > 0);
  const isTold = Boolean(relationship) && !(relationship === 'related_request' && isForPeople);
  const isDoubtful = (task: TaskInputs) => {
    const signs = signsOf(steps, task, facts);
    // An automation is asked about as a whole: there a step may go for another one.
    if (isContinued) return !isCorrected && !task.automation && signs.every((one) => one.includes('other'));
    const isOfKind = partsOf(task).some((part) => steps.some((step) => isSameKind(step, part)));
    return isCorrected || (isTold ? signs.some((one) => one.includes('same')) : isOfKind);
  };
  const asked = isContinued ? tasksGoneOnWith(plan, facts) : waitingList(facts);
  // Of a question that waits nobody can tell.
  const doubtful = mostAlike(steps, asked.filter((one) => partsOf(one).length > 0).filter(isDoubtful), facts);
  if (doubtful.length === 0) return undefined;
  const told = doubtful.map((task) => {
    const id = isOneOfSeveral(facts) ? ` with the id ${textOf(task.waitingId)}` : '';
    return `${partsOf(task).slice(0, 1).map(toldAs).join()}${id}`;
  });
  const question = `Does ${steps.map(toldAs).join(' and ')} take the place of ${told.join(' or of ')}, or are both wanted?`;
  const fault = isTold ? 'does not tell it for sure' : relationship ? 'does not tell it' : 'is missing';
  const how = isOneOfSeveral(facts)
    ? 'Name in it the ids in waiting whose place is taken, [] when all are still wanted.'
    : 'It is "continue_pending" when it takes its place, "new_task" when both are wanted.';
  const beside: Plan = {
    ...plan,
    ...(isOneOfSeveral(facts) ? { replaces: [] } : { relationship: 'new_task' }),
    isSettled: true,
    isGuessed: !isTold,
  };
  return new UnfitReply(
    `${isOneOfSeveral(facts) ? 'replaces' : 'relationship'} ${fault}. ${question} ${how}`,
    isContinued ? { ...plan, isSettled: true } : beside,
    {
      // Of which of several, such words don't tell.
      unanswered: (words) =>
        doubtful.length === 1 && TAKES_PLACE.test(words)
          ? { ...inPlaceOf(doubtful, plan, facts), isSettled: true }
          : beside,
    },
  );
}

/** Those of the tasks that the steps may most likely correct. Asked about another one, a model truly says that both are wanted. */
function mostAlike(steps: readonly Step[], tasks: readonly TaskInputs[], { message }: Facts): TaskInputs[] {
  const ranks = tasks.map((task) =>
    Math.max(...partsOf(task).flatMap((part) => steps.map((step) => likeness(step, part, textOf(message))))),
  );
  return tasks.filter((_, at) => ranks[at] === Math.max(...ranks));
}

/** "The new email takes the place of the old one.", and not "It doesn’t replace it" or "Both are wanted" */
const TAKES_PLACE =
  /^(?![\s\S]*(?:(?<!\p{L})(?:both|not|neither|beide|nicht)(?!\p{L})|n['’]t(?!\p{L})))[\s\S]*(?<!\p{L})(?:continue_pending|takes? (?:the|its|their) place|replaces?|ersetzt)(?!\p{L})/iu;

const isWords = (steps: readonly Step[]) => steps.every(({ action }) => action === ANSWER);

/** What is to be done of a task that waits, as steps. */
function partsOf(task: TaskInputs) {
  const steps = openSteps(task).map(({ capability, input }) => ({
    action: capability,
    input: membersOf(input),
  }));
  return [{ action: task.action, input: task }, ...steps].filter(
    ({ action }) => action !== ANSWER && isGuided(textOf(asOne(action))),
  );
}

/**
 * The waiting step that the person has dropped. "Just the mail, no invitation": beside a step that is planned
 * again, another of the automation only goes when refused.
 */
function droppedStep({ replaces = [] }: Plan, steps: readonly Step[], facts: Facts): TaskInputs | undefined {
  const planned = steps.map((step) => asOne(step.action));
  const isPlanned = ({ action }: TaskInputs) => planned.includes(asOne(action));
  const replaced = waitingList(facts).filter(({ waitingId: id }) => replaces.includes(textOf(id)));
  return replaced.some(isPlanned) ? replaced.find((task) => task.automation && !isPlanned(task)) : undefined;
}

/** What is still to be done of the longer task that the plan takes the place of. */
function openStepsGoneOnWith(plan: Plan, facts: Facts) {
  return openSteps(tasksGoneOnWith(plan, facts).find(hasRest) ?? {});
}

function tasksGoneOnWith({ relationship, replaces }: Plan, facts: Facts): TaskInputs[] {
  if (relationship !== 'continue_pending') return [];
  return waitingList(facts).filter(
    ({ waitingId: id }) => !isOneOfSeveral(facts) || replaces?.includes(textOf(id)),
  );
}

/** The plan that this one takes the place of. Of several tasks the application goes on with the newest. */
function earlierPlan(plan: Plan, facts: Facts): EarlierPlan {
  return planOf(tasksGoneOnWith(plan, facts).at(-1) ?? {});
}

/**
 * A step with texts of the task that waits. A single one, also beside that task, may work with what its
 * finished steps gave.
 */
function withFinishedTexts(step: Step, plan: Plan, facts: Facts): Step {
  if (!step.input) return step;
  const earlier = planOf(tasksGoneOnWith(plan, facts).at(-1) ?? membersOf(facts.pendingTask));
  const needs = step.needs?.filter((id) => earlier.finished.includes(id));
  const [{ input } = step] = connectSteps([{ ...step, id: undefined, needs }], earlier);
  const [unknown] = referencedTaskPlanStepIds(input);
  if (unknown) throw new UnfitReply(`An input refers to "${unknown}", but no step has that id.`);
  return { ...step, input };
}

/** Whether a mail among other steps could not be sent. */
function lacksText(
  { action, input = {}, needs = [] }: Step,
  steps: readonly Step[],
  plan: Plan,
  facts: Facts,
): boolean {
  const isOnly = steps.filter((step) => step.action === action).length === 1;
  // The application completes the only mail from the one that waits, and those of a longer task from its steps.
  const isCompleted = tasksGoneOnWith(plan, facts).some(
    (task) => task.taskPlan || (isOnly && task.action === action),
  );
  if (action !== 'send_email' || steps.length === 1 || isCompleted) return false;
  // What it needs may be its text.
  return !textOf(input.subject).trim() || (!textOf(input.body).trim() && needs.length === 0);
}

/** What waits of this kind and is for people. Of a longer task it is a step, if that is the only one of its kind. */
function addressedBefore(kind: unknown, plan: Plan, facts: Facts): TaskInputs | undefined {
  const isOfKind = ({ action }: TaskInputs) => asOne(action) === asOne(kind);
  const tasks = tasksGoneOnWith(plan, facts);
  const [step, ...others] = tasks.flatMap(stepsLeftOf).filter(isOfKind);
  return tasks.findLast(isOfKind) ?? (others.length === 0 ? step : undefined);
}

/** An invitation or a mail as the person meant it, with what it keeps of the one that waits. */
function asAddressed(step: Step, plan: Plan, facts: Facts): Step {
  const { action, input } = step;
  if (!input) return step;
  const waiting = addressedBefore(action, plan, facts);
  const known = peopleOf(waiting ?? {});
  // "Bob" is whoever has bob@example.com, of those for whom it is already.
  const addressOf = (name: string) => {
    const [address, ...others] = known.filter((one) =>
      one.toLowerCase().startsWith(`${name.toLowerCase()}@`),
    );
    return others.length === 0 ? (address ?? name) : name;
  };
  if (action === INVITE) {
    const invitation = withPlace(withTimeAsTold(withDuration(input, waiting), facts), waiting);
    const message = wishIn(facts);
    const own = peopleIn(input).filter(Boolean).map(addressOf);
    // "Also tom@a.test" and "Tom, too" make small models name only Tom, and so does his address once it was asked for.
    const isOneMore = addsSomething(message) || (namesIn(waiting ?? {}).length > 0 && !takesAway(message));
    const isGuestMore = isOneMore && own.length > 0 && !own.some((one) => known.includes(one));
    const attendees = [...known.filter((one) => !isNamed(message, one)), ...own].join(', ');
    return { ...step, input: isGuestMore ? { ...invitation, attendees } : invitation };
  }
  if (action !== 'send_email' || !waiting) return step;
  const isCopy = !input.recipient && Boolean(input.cc || input.bcc);
  if (!isCopy && !input.recipient) return step;
  const people = new Set(isCopy ? [...known, ...peopleOf(input)] : peopleIn(input).map(addressOf));
  // "The rest as before": a single step gets it from the application.
  const letters = plan.steps?.length === 1 ? [] : [waiting, ...listOf(waiting.messages).map(membersOf)];
  const letter: TaskInputs = letters.findLast((one) => people.isSubsetOf(new Set(peopleOf(one)))) ?? input;
  return {
    ...step,
    input: {
      ...input,
      subject: input.subject || letter.subject,
      body: input.body || letter.body,
      recipient: [...people].join(', '),
      cc: undefined,
      bcc: undefined,
    },
  };
}

function withStartKept(step: Step, plan: Plan, facts: Facts): Step {
  const { startsAt } = waitingOfKind(step.action, plan, facts) ?? {};
  if (step.action !== INVITE || !step.input) return step;
  return { ...step, input: withWholeStart(step.input, textOf(startsAt), textOf(facts.message)) };
}

/** "Which Eva?", "At what time?", "Do you know his address?", "Today or on Monday?": no yes or no tells that. */
const ASKS_FOR_MORE =
  /(?:^|[.!?,;:–—]\s*|(?<!\p{L})(?:and|to|at|for|from|in|on|by|with|und|an|für|um|mit|et|à|de|y|a|e|con) )(?:what|which|who\p{L}*|when|where|why|how|was|welche\p{L}*|we[rnm]|wann|wo(?:hin|her|für|mit|r\p{L}+)?|wie|quel\p{L}*|qui|quand|où|comment|combien|¿?(?:qué|cuál\p{L}*|quién\p{L}*|cuándo|dónde|cómo)|quale|chi|quando|dove|come)(?!\p{L})|(?<!\p{L})(?:do you (?:know|have)|(?:tell|give) me|or(?! (?:do|would|should|shall|is|are|not|no|change|later)(?!\p{L}))|oder(?= \p{L})(?! (?:nicht|nein|später)(?!\p{L}))|ou|o)(?!\p{L})|[何誰谁哪]|什么|いつ|どこ|どの/iu;

/**
 * The plan without a question that only asks for leave. What changes something is put before the person before it is
 * done, and that asks them: behind a question they would not see it, and what it corrects could still be approved.
 */
function withoutNeedlessQuestion(plan: Plan, facts: Facts): Plan {
  const { question = '', ...others } = plan;
  const steps = stepsOf(plan, facts);
  if (!question.trim() || isWords(steps) || !steps.every((step) => isWhole(step, facts))) return plan;
  // Small models repeat their own last reply.
  if (isPlainYes(textOf(facts.message)) && lastSaid(facts).includes(question.trim())) return others;
  const asksForMore = ASKS_FOR_MORE.test(question) || ASKS_FOR_ADDRESS.test(question);
  const isShown = steps.some((step) => effectOf(step) === 'state_change' || mayChange(step, facts));
  return isShown && !asksForMore ? others : plan;
}

/** Whether a step has all that its action needs, with what it keeps of the one that waits. */
function isWhole({ action, input = {} }: Step, facts: Facts): boolean {
  // Work on a page or in a connected app needs no address.
  if (action === BROWSE) return Boolean(input.description);
  const waiting = waitingList(facts).findLast((task) => asOne(task.action) === asOne(action));
  const known: JsonRecord = { ...waiting, ...withoutAbsent(input) };
  return (ACTION_DEFINITIONS.get(action)?.requiredFields ?? []).every((name) => Boolean(known[name]));
}

const ASKS_FOR_ADDRESS =
  /\baddress\b|adresse?\b|direcci[oó]n|indirizzo|endereço|アドレス|(?<!\bsend(?: \w+)? )\be-?mail\s*[?？]/i;

/** "What is Joe's email?", when others are invited already. */
function asksForGuest({ action, input = {} }: Step, plan: Plan, facts: Facts): boolean {
  const isInvited = [input, ...tasksGoneOnWith(plan, facts)].some((one) => peopleOf(one).length > 0);
  return action === INVITE && isInvited && ASKS_FOR_ADDRESS.test(plan.question ?? '');
}

/** "Oh no, make it Tuesday", when the invitation has gone out: small models invite once more. */
function isSentBefore({ action, input }: Step, plan: Plan, facts: Facts): boolean {
  const title = textOf(input?.title);
  const isChanged = tasksGoneOnWith(plan, facts).some((task) => task.action === INVITE);
  if (action !== INVITE || !title || isChanged) return false;
  const lines = listOf(facts.conversationMessages).flatMap((one) => textOf(membersOf(one).text).split('\n'));
  const guests = peopleOf(input ?? {});
  return lines.some(
    (line) =>
      line.startsWith(TOLD_AS_DONE) &&
      line.includes(`“${title}”`) &&
      // Lunch with somebody else is another one.
      (guests.length === 0 || guests.some((one) => line.includes(one))),
  );
}

/** The people whom a plan has left out. "Invite Eva, too" makes many models name only Eva. */
function peopleLeftOut(steps: readonly Step[], plan: Plan, facts: Facts): string[] {
  const kinds = new Set(steps.map(({ action }) => asOne(action)));
  return [...new Set([...kinds].flatMap((kind) => leftOutOfKind(kind, steps, plan, facts)))];
}

function leftOutOfKind(kind: unknown, steps: readonly Step[], plan: Plan, facts: Facts): string[] {
  const waiting = addressedBefore(kind, plan, facts);
  const sheet = waiting?.action === 'send_email_batch' && waiting.url_or_query;
  const isKept = Boolean(sheet) && steps.some(({ input }) => input?.url_or_query === sheet);
  // A step that names nobody keeps its people, whoever a step of another kind is for.
  const ownSteps = steps.filter(({ action }) => asOne(action) === kind);
  const now = ownSteps.flatMap(({ input = {} }) => peopleOf(input));
  const namesSomebody = ({ input = {} }: Step) => peopleOf(input).length + namesIn(input).length > 0;
  if (!waiting || isKept || !ownSteps.some(namesSomebody)) return [];
  const people = peopleOf(waiting);
  // Before the sign-in, nobody has read who stands there.
  if (sheet && people.length === 0) return [`everybody in ${textOf(sheet)}`];
  return people.filter((one) => !now.includes(one) && !leavesOut(wishIn(facts), one));
}

/**
 * The steps with all the people that they had. "Make it 4 pm" takes nobody away, whatever the model insists on, and
 * "Tom comes too, Ana is ill" nobody but her: whom the person names, the model was asked about.
 */
function withPeopleKept(steps: readonly Step[], plan: Plan, facts: Facts): readonly Step[] {
  return steps.map((step) => {
    const { action, input = {} } = step;
    const isOfKind = (one: { readonly action?: unknown }) => asOne(one.action) === asOne(action);
    const waiting = addressedBefore(action, plan, facts) ?? {};
    const [now, before] = [peopleOf(input), peopleOf(waiting)];
    const isOnly = steps.filter(isOfKind).length === 1 && now.length > 0;
    // "Also to tom@a.test" makes small models name only Tom. With a text of his own he gets another mail.
    const wish = wishIn(facts);
    const isSameText = !input.body || input.body === waiting.body;
    const isOneMore = isOnly && isSameText && addsSomething(wish);
    if (isOneMore && !now.some((one) => before.includes(one)))
      return withPeople(step, [...before.filter((one) => !isNamed(wish, one)), ...now]);
    const isCut = isOnly && now.every((one) => before.includes(one));
    if (!isCut || speaksOfPeople(textOf(facts.message), before)) return step;
    const isSeparate = [input, waiting].some(({ messages }) => listOf(messages).length > 0);
    return isSeparate
      ? { ...step, action: 'send_email_batch', input: { messages: lettersToAll(input, waiting) } }
      : withPeople(step, before);
  });
}

/**
 * A step with the work that waits. Many models tell only the change of that, and the work itself would be forgotten.
 */
function withWaitingWork(step: Step, plan: Plan, facts: Facts): Step {
  const change = textOf(step.input?.description);
  const waiting = tasksGoneOnWith(plan, facts).findLast(({ action }) => action === BROWSE);
  const work = textOf(waiting?.description);
  if (step.action !== BROWSE || !change || !work) return step;
  const isWhole = addsSomething(textOf(facts.message)) ? hasAllWork(change, work) : mostlyIn(work, change);
  if (isWhole) return step;
  return { ...step, input: { ...step.input, description: `${work}\n${change}` } };
}

function planOf({ taskPlan, outputs, completedOutputs }: TaskInputs): EarlierPlan {
  const given = { ...membersOf(completedOutputs), ...membersOf(outputs) };
  const ids = [
    ...listOf(membersOf(taskPlan as Unread<TaskPlan>).steps).map((step) => textOf(membersOf(step).id)),
    ...Object.keys(given),
  ];
  return {
    finished: Object.keys(given).filter((id) => textOf(readStepOutput(given[id]).message)),
    count: Math.max(0, ...ids.map((id) => Number(/^step(\d+)$/.exec(id)?.[1] ?? 0))),
  };
}

/** Names that several apps share, and that their labels therefore tell apart: "Ledger (example.com)". */
function namesakesAmong({ mcpConnections }: Facts): string[] {
  const names = listOf(mcpConnections).map((app) => labelWithoutAddress(textOf(membersOf(app).label)));
  const alike = Map.groupBy(names.filter(Boolean), (name) => name.toLowerCase());
  return [...alike.values()].flatMap(([name = '', ...others]) => (others.length > 0 ? [name] : []));
}

function labelsOf(name: string, { mcpConnections }: Facts): string[] {
  const labels = listOf(mcpConnections).map((app) => textOf(membersOf(app).label));
  return labels.filter((label) => labelWithoutAddress(label).toLowerCase() === name.toLowerCase());
}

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

const appTools = ({ mcpConnections }: Facts) =>
  listOf(mcpConnections).flatMap((app) => {
    const { label, tools }: JsonRecord = membersOf(app);
    return listOf(tools as Unread<readonly JsonRecord[]>).map((one) => ({
      label: textOf(label),
      tool: textOf(membersOf(one).name),
    }));
  });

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
 * Whether a step names no place that is known. People call an app by the name that it gives itself, which may
 * be none of those by which it is known here.
 */
function isNowhere(step: Step, facts: Facts): boolean {
  const { action, service = '', input } = step;
  const isPlace = Boolean(input?.url_or_query) || Boolean(facts.activePageContext) || service.includes('.');
  const isUnknown = action === BROWSE && service !== '' && !isPlace && !namesConnectedApp(step, facts);
  return isUnknown && listOf(facts.mcpConnections).length > 0;
}

/** An app's name in one of these orders nothing from the app. */
const WEB_OR_MAIL_ADDRESS = /\bhttps?:\/\/\S+|\S+@\S+/giu;

/** The connected app that an order names, when it is answered with no more than a remark. */
function appOrderedInVain(answer: string, facts: Facts): string | undefined {
  const wordsOf = (text: string) =>
    ` ${text
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim()} `;
  const asked = wordsOf(textOf(facts.message).replace(WEB_OR_MAIL_ADDRESS, ' '));
  return listOf(facts.mcpConnections)
    .map(membersOf)
    .flatMap(({ label, aliases }) => [labelWithoutAddress(textOf(label)), ...listOf(aliases).map(textOf)])
    .find((name) => name.trim() && asked.includes(wordsOf(name)) && onlyRemarksOnOrder(answer, name, facts));
}

const onlyWordsFor = (app: string) =>
  `Words alone change nothing in ${app}. When the person wants something done there, plan the ${BROWSE} step that does it. Otherwise give the same again.`;

/** The answer on which the model insists. Whoever gave an order is told that it was not carried out. */
function withCorrection(answer: string, facts: Facts): Plan {
  const remark = !wantsSentence(textOf(facts.message)) && `\n\n${ONLY_WRITTEN}`;
  return { answer: `${answer}${remark || ''}`, keepsWords: true };
}

function namesConnectedApp({ service }: Step, { mcpConnections }: Facts): boolean {
  const names = listOf(mcpConnections)
    .map(membersOf)
    .flatMap(({ label, domain, aliases }) => [label, domain, ...listOf(aliases)]);
  return (
    Boolean(service) &&
    names.some((name) => providerIdentity(textOf(name)) === providerIdentity(textOf(service)))
  );
}

/**
 * Whether a step may change something. In a connected app, work that may only read is not even shown the
 * tools that do.
 */
function mayChange(step: Step, facts: Facts): boolean {
  const { action, changes, input } = step;
  const isOpen = (action === BROWSE && namesConnectedApp(step, facts)) || action === 'dynamic_api';
  // Who puts a task on a list sends nothing, and changes the list all the same.
  const isTold = changes !== undefined || input?.changes !== undefined || input?.sends === true;
  return isOpen && !isTold && !onlyReads(textOf(input?.description) || textOf(facts.message));
}

/** The effect of a step. What the model doesn't declare a change may only read. */
function effectOf({ action, changes, input }: Step): Effect {
  const effect = ACTION_GUIDES.get(action)?.effect ?? 'depends';
  if (effect !== 'depends') return effect;
  // Whatever sends something changes something, also when the model says only the one.
  return changes || input?.changes === true || input?.sends === true ? 'state_change' : 'read';
}

function strongestEffect(steps: readonly Step[]): Effect {
  const effects = steps.map(effectOf);
  return (['state_change', 'read', 'navigate'] as const).find((effect) => effects.includes(effect)) ?? 'none';
}

/** All the steps in the form that the application runs, or `UnfitReply`: half a task would be reported as done. */
function taskPlan(steps: readonly Step[], goal: string, actionIds: readonly string[], earlier: EarlierPlan) {
  const connections = connectSteps(steps, earlier);
  const plan = {
    schemaVersion: TASK_PLAN_SCHEMA_VERSION,
    goal,
    steps: steps.map((step, index): TaskPlanStep => {
      const { action, service } = step;
      const { input: own = {}, dependsOn = [] } = connections[index] ?? {};
      const input: TaskInputs = { ...(service && { service }), ...own };
      if (action === ANSWER && !input.description) {
        throw new UnfitReply(`steps[${index}] needs input.description: what exactly this step is to write.`);
      }
      return {
        id: stepId(earlier.count + index),
        capability: action,
        input,
        dependsOn,
        approvalRequired: effectOf(step) === 'state_change',
        verification: textOf(input.description) || textOf(ACTION_GUIDES.get(action)?.told.split('. ')[0]),
      };
    }),
  };
  const verdict = validateTaskPlan(plan, { actionIds, availableOutputIds: earlier.finished });
  if (!verdict.ok) throw new UnfitReply(`${verdict.reason} (${stepId(earlier.count)} is the first step.)`);
  return plan;
}
