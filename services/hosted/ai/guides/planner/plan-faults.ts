// What can be wrong with a plan. The model is told the first fault, with one more try to mend it, and each says what the
// plan comes to when the model stands by it.
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import { labelWithoutAddress } from '#shared/providers/namesakes.ts';
import { ANSWER, BROWSE, type GuidedAction, INVITE, PROGRAM } from '../actions.ts';
import { copiesInNoStep, peopleOf, strangerIn, withoutStranger } from '../addresses.ts';
import { claimsDeed, onlyRemarksOnOrder, tellsUnseen, wantsSentence, wantsToKnow } from '../claims.ts';
import { UnfitReply } from '../guide.ts';
import { ONLY_WRITTEN } from '../remarks.ts';
import { saysNo, takesAway, toldAs } from '../same-thing.ts';
import { unreadIn } from '../step-inputs.ts';
import { otherDayThanTold } from '../told-day.ts';
import { doubtAbout, droppedStep, mayRefuse } from './beside-what-waits.ts';
import { labelsOf, namesakesAmong, namesConnectedApp } from './connected-apps.ts';
import { type Facts, mayAnswer } from './facts.ts';
import { openStepsGoneOnWith, tasksGoneOnWith, waitingOfKind } from './gone-on-with.ts';
import { joinedSteps, leftOutOf } from './left-out.ts';
import { dayOf, isSentBefore, peopleLeftOut, withPeopleKept } from './mails-and-invitations.ts';
import { mayChange, type Plan, type Step } from './plan.ts';
import { isFileAsItWaits, isFragment, lacksText, promisesFile, withTextsAdded } from './texts.ts';
import { agreesToPending, isOneOfSeveral, partsOf, waitingList } from './waiting.ts';
import { gapIn, withGapsFilled } from './written-later.ts';

/** A plan that has been read and is yet to be judged. */
export interface Draft {
  readonly facts: Facts;
  readonly actions: readonly GuidedAction[];
  /** The personal agent that plans, where there is one. */
  readonly profile: unknown;
  /** As the model wrote it. */
  readonly written: Plan;
  /** The same, with what the conversation tells of it. */
  readonly plan: Plan;
  readonly answer: string;
  readonly question: string;
  readonly cannot: string;
  readonly steps: readonly Step[];
  /** The steps before they kept the hour of what waits, by which they may be told from that. */
  readonly stepsAsMeant: readonly Step[];
  /** The person is asked something before anything is done. What the steps lack may be just that. */
  readonly isQuestion: boolean;
  /** No step does anything but write. */
  readonly isOnlyWritten: boolean;
}

type Check = (draft: Draft) => UnfitReply | undefined;

/** Throws the first fault that one of the checks finds. */
export function holdTo(checks: readonly Check[], draft: Draft): void {
  for (const check of checks) {
    const fault = check(draft);
    if (fault) throw fault;
  }
}

const unfit = (
  fault: string,
  insisted: Plan,
  more?: Partial<Pick<UnfitReply, 'unanswered' | 'completedBy'>>,
) => new UnfitReply(fault, insisted, more);

export const NOTHING_DONE = `answer says that something was done or will be, but nothing was. Give the steps that do it, or only a ${ANSWER} step when words are all that is wanted. What was sent or done before stays so: tell them, when they want it undone.`;

const PLAN_ANEW = 'If they want it changed, plan its action with the new input.';

const STILL_WAITS = 'This still waits for you. Press its button to go ahead.';

/** Whether the plan is nothing but words to the person, which neither ask nor refuse anything. */
const isAnswer = ({ isOnlyWritten, isQuestion, cannot }: Draft) =>
  isOnlyWritten && !isQuestion && !cannot.trim();

/** Whether words say that something was done. */
export const claims = (words: string, { plan, facts }: Draft): boolean =>
  claimsDeed(words, facts, plan.refuses_pending === true);

/** A no that may be meant for what waits, and doesn't say whether it is. */
function findUntoldRefusal({ written, answer, isQuestion, isOnlyWritten, facts }: Draft) {
  if (isQuestion || !isOnlyWritten || !mayRefuse(written, answer, facts)) return undefined;
  // Taken for a no by mistake, it can be asked for again.
  const isNo = saysNo(textOf(facts.message));
  if (!isOneOfSeveral(facts))
    return unfit(
      `refuses_pending is missing. Does the person no longer want pendingTask? Otherwise it is false. ${PLAN_ANEW}`,
      { ...written, refuses_pending: isNo },
    );
  const all = waitingList(facts).map(({ waitingId }) => textOf(waitingId));
  return unfit(
    `refuses is missing. Which ids in waiting does the person no longer want? [] when they refuse none. ${PLAN_ANEW}`,
    { ...written, refuses: isNo ? all : [] },
  );
}

/** Words in answer to a yes that wants done what waits. */
function findWordsForYes(draft: Draft) {
  const { plan, facts } = draft;
  if (!isAnswer(draft) || plan.refuses_pending || plan.keepsWaiting || !agreesToPending(facts))
    return undefined;
  return unfit(
    'The person agrees to what waits for them, and it has not been done. Plan its action again, with all its input.',
    { answer: STILL_WAITS, keepsWaiting: true },
  );
}

/** Words in place of something that waits to be done. */
function findWordsForDeed(draft: Draft) {
  const { written, plan, facts } = draft;
  const isDeed = tasksGoneOnWith(plan, facts).some((task) => partsOf(task).length > 0);
  if (!isAnswer(draft) || plan.refuses_pending || !isDeed) return undefined;
  return unfit(
    'Words alone change nothing that waits. When the person wants it changed, plan its action again, with the whole new text in its input.',
    { ...written, ...(isOneOfSeveral(facts) ? { replaces: [] } : { relationship: 'related_request' }) },
  );
}

/** A refusal to tell what can be looked up. Many models say "I can't read web pages" of themselves, with the page open. */
function findNeedlessRefusal({ written, plan, cannot, actions, facts }: Draft) {
  const canBeFound = !mayAnswer(facts) || actions.includes(BROWSE);
  const isStoodBy = plan.refuses_pending || plan.standsByRefusal;
  if (!cannot.trim() || !canBeFound || isStoodBy || !wantsToKnow(textOf(facts.message))) return undefined;
  const advice = 'When that can tell what the person wants to know, plan it. Otherwise give the same again.';
  return mayAnswer(facts)
    ? unfit(`You see no website, but a ${BROWSE} step does, and finds current facts. ${advice}`, {
        ...written,
        standsByRefusal: true,
      })
    : unfit(
        `You see neither the open page nor the screen or attached files, but a ${ANSWER} step does. ${advice}`,
        // Whoever answers sees what is open, and can still say that it doesn't tell.
        { steps: [{ action: ANSWER }] },
      );
}

/** Words that say that something was done, when nothing was. */
function findClaim(draft: Draft) {
  const { written, plan, answer, cannot, isQuestion, isOnlyWritten } = draft;
  if (!isOnlyWritten || isQuestion || plan.requires_private_data || !claims(answer || cannot, draft))
    return undefined;
  const { answer: _, cannot: _cannot, ...others } = written;
  return unfit(
    plan.refuses_pending ? `${NOTHING_DONE} ${PLAN_ANEW}` : NOTHING_DONE,
    // It may be what the person wants to read. If not, they are told behind it that nothing was done.
    { ...others, steps: [{ action: ANSWER }], dropsPeople: true },
  );
}

/** What is wrong with a plan's words, also when they only refuse. */
export const IN_WORDS: readonly Check[] = [
  findUntoldRefusal,
  findWordsForYes,
  findWordsForDeed,
  findNeedlessRefusal,
  findClaim,
];

/** Beside a page, a refusal may be all that the plan says: the answer to it is written afterwards. */
function findNothing({ plan, answer, steps, isQuestion }: Draft) {
  const saysSomething = steps.length > 0 || answer.trim() || isQuestion || plan.refuses_pending;
  return saysSomething
    ? undefined
    : new UnfitReply('It has neither steps nor any other member that says what to do.');
}

/** What is wrong with a plan on the whole, also when it asks something. */
export const ON_THE_WHOLE: readonly Check[] = [
  findNothing,
  ({ plan, stepsAsMeant, facts }) => (plan.isSettled ? undefined : doubtAbout(plan, stepsAsMeant, facts)),
];

/**
 * A step in an app that is not connected, and names no website. People call an app by the name that it gives
 * itself, which may be none of those by which it is known here.
 */
function findUnknownApp({ written, plan, steps, facts }: Draft) {
  const isUnknown = ({ action, service = '', input }: Step) =>
    action === BROWSE &&
    service !== '' &&
    !service.includes('.') &&
    !input?.url_or_query &&
    !namesConnectedApp({ service }, facts);
  const labels = listOf(facts.mcpConnections).map((app) => textOf(membersOf(app).label));
  const isPlaceKnown = plan.namesSite || Boolean(facts.activePageContext) || labels.length === 0;
  const step = isPlaceKnown ? undefined : steps.find(isUnknown);
  return (
    step &&
    unfit(
      `No connected app is called ${step.service}. When its tools are those of ${labels.join(' or ')}, give that label as service, or else the address of the website as url_or_query. When it is no website but an app that has to be connected first, say so in cannot: the person does that in Connections.`,
      { ...written, namesSite: true },
    )
  );
}

function findMadeUpAddress({ plan, steps, facts, profile }: Draft) {
  const known = [facts, profile];
  const [stranger] = steps.flatMap((step) => strangerIn(step, known) ?? []);
  if (!stranger) return undefined;
  const [called = ''] = stranger.split('@');
  // As the person has written it.
  const name = textOf(facts.message)
    .split(/[^\p{L}\p{N}-]+/u)
    .find((word) => word.toLowerCase() === called.toLowerCase());
  return unfit(
    `"${stranger}" is no email address that was told, and none may be made up. Ask for it in question.`,
    {
      ...plan,
      steps: steps.map((step) => withoutStranger(step, known)),
      question: /^(?:me|myself|user)$/i.test(called)
        ? 'Which email address is it?'
        : `What is the email address of ${name ?? called}?`,
    },
  );
}

function findOtherDay({ plan, steps, facts }: Draft) {
  const [other] = steps.flatMap((step) => otherDayThanTold(dayOf(step, steps, facts), facts) ?? []);
  return (
    other &&
    unfit(other.fault, {
      ...plan,
      // The hour is read from the conversation once more.
      steps: steps.map((step) =>
        step.action === INVITE ? { ...step, input: { ...step.input, startsAt: undefined } } : step,
      ),
      question: other.question,
    })
  );
}

/** A mail without subject or text. Of a single one the application asks for it; a longer task would fail there. */
function findEmptyMail({ plan, steps, facts }: Draft) {
  const mail = steps.find((step) => lacksText(step, steps, plan, facts));
  if (!mail) return undefined;
  const { recipient, subject } = mail.input ?? {};
  const [member, question] = textOf(subject).trim()
    ? ['body', `What should the email to ${textOf(recipient) || 'them'} say?`]
    : ['subject', 'What should the subject be?'];
  return unfit(`The mail ${toldAs(mail)} has no ${member}. Write it in ${member}.`, { ...plan, question });
}

/** Details that the action of their step doesn't have. */
function findUnreadDetails({ written, plan, steps, facts }: Draft) {
  const unread = steps.flatMap((step) =>
    unreadIn(step, waitingOfKind(step.action, plan, facts)).map((name) => `${name} of ${step.action}`),
  );
  if (unread.length === 0 || plan.keepsDetails) return undefined;
  return unfit(
    `Nobody would read ${unread.join(', ')}. Where the person asks for it, say it in a member that the action has. When it has none for that, say so in cannot. Otherwise leave it out.`,
    { ...written, keepsDetails: true },
  );
}

/** A second invitation to what was sent already. Who plans a program beside it changes the first one. */
function findSecondMeeting({ written, plan, steps, actions, facts }: Draft) {
  const maySendAgain =
    plan.isSecondMeeting || !actions.includes(PROGRAM) || steps.some(({ action }) => action === PROGRAM);
  const sent = maySendAgain ? undefined : steps.find((step) => isSentBefore(step, plan, facts));
  return (
    sent &&
    unfit(
      `“${textOf(sent.input?.title)}” was sent already, and ${INVITE} would make a second meeting beside it. When the person wants the one that was sent changed, plan ${PROGRAM} with the service Google Calendar in its place, and describe the change. When they want one more, give the same again.`,
      { ...written, isSecondMeeting: true },
    )
  );
}

/**
 * The name in a plan that several connected apps share, as the model wrote it: one of them may be known by that name alone,
 * for it runs at the site that is called so.
 */
export const sharedNameIn = ({ steps }: Plan, facts: Facts): string | undefined =>
  namesakesAmong(facts).find((name) =>
    steps?.some(({ service = '' }) => providerIdentity(service) === providerIdentity(name)),
  );

function findSharedName({ written, plan, facts }: Draft) {
  const name = sharedNameIn(plan, facts);
  return name === undefined
    ? undefined
    : unfit(
        `Several of mcpConnections are called ${name}. Give the label of the one that the person means as service, or ask it in question.`,
        { ...written, question: `Which one do you mean, ${labelsOf(name, facts).join(' or ')}?` },
      );
}

/** What is wrong with where the steps go, and with whom and when they are for. */
export const IN_STEPS: readonly Check[] = [
  findUnknownApp,
  findMadeUpAddress,
  findOtherDay,
  findEmptyMail,
  findUnreadDetails,
  findSecondMeeting,
  findSharedName,
];

/** Whether the answer that the model has written is all that the plan comes to. */
export const isAnswered = (draft: Draft): boolean =>
  isAnswer(draft) && draft.steps.length < 2 && !draft.plan.requires_private_data;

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

/** An answer with no more than a remark to what may be an order to a connected app. */
export function findOrderInVain(answer: string, written: Plan, facts: Facts): UnfitReply | undefined {
  const app = appOrderedInVain(answer, facts);
  // Whoever gave an order is told that it was not carried out.
  const remark = wantsSentence(textOf(facts.message)) ? '' : `\n\n${ONLY_WRITTEN}`;
  return app === undefined
    ? undefined
    : unfit(
        `Words alone change nothing in ${app}. When the person wants something done there, plan the ${BROWSE} step that does it. Otherwise give the same again.`,
        { ...written, answer: `${answer}${remark}`, keepsWords: true },
      );
}

/** Words about what nobody has looked at. */
function findGuess(draft: Draft) {
  const { written, plan, answer, facts } = draft;
  const isBlind = isAnswer(draft) && !plan.refuses_pending && !plan.looksNowhere && mayAnswer(facts);
  if (!isBlind || !tellsUnseen(answer, textOf(facts.message))) return undefined;
  const { answer: _, ...others } = written;
  return unfit(
    'Nobody has looked, so this would be a guess. Plan the step that reads it. When no action can, give only cannot, and say there that you can’t see it.',
    { ...others, steps: [{ action: ANSWER }], looksNowhere: true },
  );
}

function findPromisedFile({ written, steps, facts }: Draft) {
  if (!steps.some((step) => promisesFile(step, facts))) return undefined;
  return unfit(
    `No file goes with a mail. Write in body what the file says, and plan a step before it that reads it. Or else say in cannot that a file can't be mailed.`,
    // Its review says that no file is attached.
    { ...written, keepsText: true },
  );
}

function findGap({ written, steps, facts }: Draft) {
  const [gap] = steps.flatMap((step) => gapIn(step, steps, facts) ?? []);
  if (!gap) return undefined;
  return unfit(
    `"${gap}" would stand in the text as it is, or as a whole page. Write there what it stands for. When that has to be read or written first, plan a ${ANSWER} step before it, and refer to that.`,
    { ...written, steps: withGapsFilled(written, gap), keepsText: true },
  );
}

/** A part of a text that would take the place of the whole. */
function findFragment({ written, plan, steps, facts }: Draft) {
  if (!steps.some((step) => isFragment(step, plan, facts))) return undefined;
  return unfit(
    'The text that waits says more than yours, which takes the place of all of it. Give the whole new text, unless the rest is to go.',
    { ...written, steps: withTextsAdded(written, plan, facts), keepsText: true },
  );
}

/** A file with the very text that waits, when the person wants it changed. */
function findUnchangedFile({ written, plan, steps, facts }: Draft) {
  const [file, ...others] = steps;
  if (!file || others.length > 0 || !isFileAsItWaits(file, plan, facts)) return undefined;
  const { content } = waitingOfKind(file.action, plan, facts) ?? {};
  const description = `Give this text with what the person wants changed, and nothing else. They said: ${textOf(facts.message)}\n\n${textOf(content)}`;
  const input = { ...file.input, content: '$steps.changed.output.message' };
  return unfit('That is the text as it waits, without the change. Write the whole new text in content.', {
    ...written,
    steps: [
      { id: 'changed', action: ANSWER, input: { description } },
      { ...file, input, needs: ['changed'] },
    ],
    keepsText: true,
  });
}

/** Something that waits and is to be replaced, but no step takes its place. */
function findDroppedStep({ written, plan, steps, facts }: Draft) {
  const { waitingId } = droppedStep(plan, steps, facts) ?? {};
  if (!waitingId) return undefined;
  return unfit(
    `No step takes the place of ${textOf(waitingId)}, so it would stay as it is. When the person no longer wants it, name it in refuses. Otherwise leave it out of replaces.`,
    { ...written, replaces: plan.replaces?.filter((id) => id !== waitingId) },
  );
}

/** A step that doesn't say whether it may change something. */
function findUntoldChange({ plan, steps, facts }: Draft) {
  const unsure = steps.find((step) => mayChange(step, facts));
  if (!unsure) return undefined;
  const place = unsure.service || 'it';
  return unfit(
    `changes is missing. Give the step "changes": true when anything in ${place} is to be added, changed, sent or deleted, and "changes": false when it is only read.`,
    // The person approves every change, but can't know of tools that were kept from the model.
    {
      ...plan,
      steps: steps.map((step) => (mayChange(step, facts) ? { ...step, changes: true } : step)),
    },
  );
}

/** Steps of a longer task that the plan takes the place of, and says nothing of. */
function findLeftSteps({ written, plan, steps, facts }: Draft) {
  const open = openStepsGoneOnWith(plan, facts);
  const isPart = steps.filter(({ action }) => action !== ANSWER).length < open.length;
  if (!isPart || plan.drops_rest || plan.refuses_pending || plan.keepsRest) return undefined;
  const given = steps.flatMap(({ input = {} }) => peopleOf(input));
  const left = open.flatMap(({ input }) => peopleOf(membersOf(input))).filter((one) => !given.includes(one));
  const unchanged = left.length > 0 ? ` What goes to ${left.join(', ')} would stay as it is.` : '';
  return unfit(
    `${open.length} steps of the taskPlan that waits are still to be done, and not all of them are in steps.${unchanged} Give all that the person still wants. If they no longer want the others, set drops_rest to true.`,
    { ...written, keepsRest: true },
  );
}

const unlessKept =
  (check: Check): Check =>
  (draft) =>
    draft.plan.keepsText ? undefined : check(draft);

/** What is wrong with what stands in the steps, and with what they leave as it is. */
export const IN_CONTENTS: readonly Check[] = [
  (draft) =>
    isAnswered(draft) && !draft.plan.refuses_pending && !draft.plan.keepsWords
      ? findOrderInVain(draft.answer, draft.written, draft.facts)
      : undefined,
  findGuess,
  ...[findPromisedFile, findGap, findFragment, findUnchangedFile].map(unlessKept),
  findDroppedStep,
  findUntoldChange,
  findLeftSteps,
];

/** Tells what the plan has forgotten. A reply that gives only that completes the first one. */
function forgotten(fault: string, insisted: Plan, { written, facts }: Draft): UnfitReply {
  // "To Eva instead" is no addition to what the first reply had.
  const isAddition = !facts.pendingTask || !takesAway(textOf(facts.message));
  const completedBy = (later: Plan): Plan => ({
    ...written,
    ...later,
    steps: joinedSteps(written.steps ?? [], later.steps ?? []),
  });
  return unfit(fault, { ...insisted, dropsPeople: true }, isAddition ? { completedBy } : {});
}

function findPeopleLeftOut(draft: Draft) {
  const { written, plan, steps, facts } = draft;
  const people = peopleLeftOut(steps, plan, facts);
  if (people.length === 0) return undefined;
  return forgotten(
    `What waits is for ${people.join(', ')}, too. Give them as well, unless the person no longer wants them.`,
    { ...written, steps: withPeopleKept(steps, plan, facts) },
    draft,
  );
}

function findCopiesLeftOut(draft: Draft) {
  const people = copiesInNoStep(draft.steps, draft.facts);
  if (people.length === 0) return undefined;
  return forgotten(
    `${people.join(', ')} is to get a copy, and no step says so. Make them a recipient, too, unless the person wants nothing sent to them.`,
    draft.written,
    draft,
  );
}

function findDeedsLeftOut(draft: Draft) {
  const deeds = leftOutOf(draft.steps, draft.facts);
  if (deeds.length === 0) return undefined;
  return forgotten(
    `No step has anything to do with this: ${deeds.join(', ')}. Plan all that the person asks for. When they only write about it, give the same again.`,
    draft.written,
    draft,
  );
}

/** What a plan has forgotten. */
export const LEFT_OUT: readonly Check[] = [findPeopleLeftOut, findCopiesLeftOut, findDeedsLeftOut].map(
  (check) => (draft) => (draft.plan.dropsPeople ? undefined : check(draft)),
);
