/*
 * Builds the guide for planning one turn of a conversation from the facts that come with the
 * question. The list of permitted actions is worked out first, once, and the instructions, the
 * form of the reply, the examples and the finishing of the plan all depend on it, so they agree on
 * what may be planned. A second function turns the same facts into the text of the instructions,
 * with a rule left out when its condition does not hold. Replies that come as bare words take a
 * path of their own: they are checked for claims and vain orders, then replaced by a fixed plan.
 * Nothing is kept from one call to the next.
 */
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { unfinishedAnswer } from '#shared/turns/unfinished-answer.ts';
import type { OperationQuestion } from '../../operation.ts';
import { ACTION_GUIDES, ANSWER, BROWSE, type GuidedAction, isGuided } from '../actions.ts';
import { claimsDeed } from '../claims.ts';
import { type Example, guide, type OperationGuide, UnfitReply } from '../guide.ts';
import { PRODUCT } from '../product.ts';
import { hasJiraApp, namesakesAmong, withBriefTools } from './connected-apps.ts';
import { EXAMPLES, IN_APPS, LONG_ANSWER, OF_SEVERAL } from './examples.ts';
import { type Facts, mayAnswer } from './facts.ts';
import { finishPlan } from './finish-plan.ts';
import { type Plan, planForm } from './plan.ts';
import { findOrderInVain, NOTHING_DONE } from './plan-faults.ts';
import { hasRest, isOneOfSeveral, waitingList, withWaitingList } from './waiting.ts';

/** They take an API token, and know less than the tools of the connected app. */
const OF_JIRA_TOKEN: readonly GuidedAction[] = ['create_jira_issue', 'jira_issue_lookup'];

/** Plans with the actions that the application offers this time. */
export function planningGuide(question: OperationQuestion): OperationGuide<'planConversationTurn'> {
  const facts: Facts = membersOf(question.facts);
  const offered = listOf(facts.actionCatalog).map((entry) => textOf(membersOf(entry).action));
  // With a connected Jira app the two token actions vanish from instructions, form, examples and
  // finishing alike, so the model cannot choose between two ways to the same work.
  const isByApp = hasJiraApp(facts);
  // The set drops duplicates and keeps the order of insertion: a catalog of send_email, ANSWER,
  // send_email gives ANSWER, send_email. ANSWER is put in whether or not the catalog offers it.
  // isGuided has to filter first, as it narrows plain strings to the type that the second filter
  // and the functions below expect.
  const actions = [...new Set([ANSWER, ...offered])]
    .filter(isGuided)
    .filter((action) => !isByApp || !OF_JIRA_TOKEN.includes(action));
  // An example must be a reply that could be given this turn, or it would teach the model a
  // forbidden one. One with the steps ANSWER and send_email goes when send_email is not offered.
  // One without steps passes the second test, since every holds for an empty list, so a mere
  // question stays.
  const isPossible = ({ reply }: Example<Plan>) =>
    (mayAnswer(facts) || !reply.answer) &&
    (reply.steps ?? []).every(({ action }) => actions.includes(action));
  // LONG_ANSWER stands first and is not filtered. The examples for apps and for several waiting
  // tasks need their situation to be present and must pass isPossible as well.
  return guide({
    purpose: purpose(actions, facts),
    form: planForm(actions, facts),
    examples: [
      LONG_ANSWER,
      ...EXAMPLES.filter(isPossible),
      ...(listOf(facts.mcpConnections).length > 0 ? IN_APPS.filter(isPossible) : []),
      ...(isOneOfSeveral(facts) ? OF_SEVERAL.filter(isPossible) : []),
    ],
    // What is named here is taken out of the facts, and only mcpConnections and savedApps are put
    // back, in reduced form. Every other fact goes on through withWaitingList, so a new one that
    // the model should not see must be named here too. The catalog can go because the instructions
    // list the actions.
    show: ({ actionCatalog: _, threadId: _thread, savedApps, mcpConnections, ...shown }) => ({
      ...withWaitingList(shown),
      mcpConnections: listOf(mcpConnections).map(withBriefTools),
      // Those that come with the application were saved by nobody, and have actions of their own.
      savedApps: listOf(savedApps).filter((app) => membersOf(app).source !== 'built_in_workflow'),
    }),
    mayQuote: true,
    mayReadPart: true,
    withoutJson: (words) => {
      // Beside a page an answer is no member, and would be dropped with what it claims.
      if (claimsDeed(words, facts)) throw new UnfitReply(NOTHING_DONE, LONG_ANSWER.reply);
      // There is no plan beside bare words, hence the empty one. The fault is returned and not
      // thrown, so it has to be thrown here.
      const fault = findOrderInVain(words, {}, facts);
      if (fault) throw fault;
      // The words served only for the checks. The plan returned in their place has the answer
      // written by a step of its own.
      return LONG_ANSWER.reply;
    },
    // Takes the same actions that the form was made from; a different list here could let the two
    // disagree.
    finish: (plan) => finishPlan(plan, facts, actions, question.personalAgentProfile),
  });
}

/** What the model is told to do: the rules that can apply to this turn, and its actions. */
function purpose(actions: readonly GuidedAction[], facts: Facts): string {
  // An entry whose condition fails is a falsy value and is filtered out below. Rules that tell the
  // model to plan BROWSE test that it is among the actions. The rules for waiting tasks exclude
  // each other: one of several is named by its ids in replaces or refuses, a single pendingTask by
  // relationship or refuses_pending.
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
    unfinishedAnswer(listOf(facts.conversationMessages).map(membersOf)) &&
      `The last answer breaks off. When its text was read by a step from a file, an app or a website, that is not kept: for the rest plan the reading again before ${ANSWER}. A text that stands in the conversation, is attached or on the open page is at hand.`,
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
  // Without the filter a failed condition would be printed as "- false". The actions keep the
  // order of the list, so ANSWER comes first.
  return [
    "Plan what to do with the person's latest message. Keep the plan short.",
    ...rules.filter(Boolean).map((rule) => `- ${rule}`),
    '\nActions, each with the members of its input:',
    ...actions.map((action) => `- ${action}: ${ACTION_GUIDES.get(action)?.told}`),
  ].join('\n');
}
