import { normalizeEvidenceVerification } from '#shared/ai/evidence/verification.ts';
import type { AnyFacts } from '#shared/ai/operations.ts';
import {
  isFilledText,
  isRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  withoutAbsent,
} from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import { STILL_AS_SHOWN } from '#shared/turns/proposal.ts';
import { unfinishedAnswer } from '#shared/turns/unfinished-answer.ts';
import type { OperationResult } from '../operation.ts';
import {
  changeWithoutCall,
  claimsDeed,
  hasDoneBefore,
  onlyReads,
  promisesReminder,
  seemsToChangeWaiting,
  tellsUnseen,
  waitingAtEnd,
} from './claims.ts';
import { choice, flag, list, record, remark, sureness, text, thought, told, type Written } from './form.ts';
import {
  asData,
  asWritten,
  type Facts,
  guide,
  hasDependentSteps,
  type OperationGuides,
  type PartRead,
  UnfitReply,
} from './guide.ts';
import { PRODUCT } from './product.ts';
import {
  ASK_FOR_REST,
  BESIDE_TEXT,
  NOT_ON_PAGE,
  NOT_SEEN,
  NOTHING_INSTEAD,
  NOTHING_LATER,
  NOTHING_MORE_DONE,
  ONLY_WRITTEN,
  PART_READ,
  SEND_IF_OF_PAGE,
  SEND_NEXT_PART,
  withWayOn,
} from './remarks.ts';

const answerForm = record({
  answer: told(
    text,
    'It is what the person reads: Markdown, with formulas in TeX between $ signs. Lines that must stay apart, as in a poem or an address, end with two spaces.',
  ),
  'needs_input?': told(flag, 'The text is a question about something that only the person can tell.'),
  'needs_browser?': told(flag, 'The text only says that a website has to be looked at first.'),
  'sources?': told(
    list(record({ title: text, url: text }), 8),
    'Pages in the data that the answer rests on.',
  ),
  'followUpSuggestions?': told(list(remark, 3), 'What the person may well ask next, in their words.'),
});

function answerGuide(purpose: string) {
  return guide({
    purpose: `${purpose}\nYou only write here. Never say that you did, sent or saved something unless the data shows it. With hasDependentSteps, the text goes into a file, a mail or an app as it stands: write it alone, without a word to the person.`,
    form: answerForm,
    prose: 'answer',
    mayBreakOff: true,
    mayReadPart: true,
    showsText: true,
    early: ['pageEvidence'],
    examples: [
      {
        given: '"What is half of a third?"',
        reply: { answer: 'One sixth: $\\frac{1}{2} \\times \\frac{1}{3} = \\frac{1}{6}$.' },
      },
      {
        given: '"When do they open?", with a museum’s page in the data.',
        reply: {
          answer: 'The museum opens at **9:00**, except on Mondays.',
          sources: [{ title: 'Visit', url: 'https://museum.example/visit' }],
          followUpSuggestions: ['What do tickets cost?'],
        },
      },
      {
        given: '"Translate it.", and nothing says what.',
        reply: { answer: 'Which text should I translate?', needs_input: true },
      },
    ],
    show: ({ routingPlan: _, ...shown }) => ({ ...shown, today: new Date().toDateString() }),
    finish: finishAnswer,
  });
}

/** What an app was to do of the request. */
function goalOf({ evidenceCache }: AnyFacts): string | undefined {
  const { goal } = membersOf(membersOf(evidenceCache).extractedData);
  return textOf(membersOf(goal).outcome) || textOf(goal) || undefined;
}

export const answerGuides = {
  answerWithOpenAI: answerGuide(
    `Answer the person's message. When the data holds what was read for it, an answer about that rests on the data alone; pageEvidence is the page that they have open. You cannot look anything up: when it takes current facts that the data lacks, say so and set needs_browser.\n${PRODUCT}`,
  ),
  answerAskPageWithAI: answerGuide(
    `The person has the page in pageEvidence open: visibleText is its text, sections its structure. Answer a question about it from what it says, name it in sources, and tell when it does not say. With contextPartial you have only a part of it. Of a PDF you have the pages labelled [Page n of …] and no others: cite the page of each fact, as (page 40). Set needs_browser only when the answer takes clicking or searching on that website. Answer any other question from general knowledge.\n${PRODUCT}`,
  ),
  answerFromEvidenceCache: answerGuide(
    'Answer the message from what was read before, in evidenceCache. Use general knowledge only when allowDomainKnowledge is true.',
  ),
  verifyTaskEvidenceWithAI: guide({
    purpose: `Judge whether the answer does what the request asks, by the evidence alone. Split the request into its requirements and check each one. Be strict: what the evidence does not show is not satisfied.
Of a connected app the evidence is a transcript of tool calls. Judge only the part of the request that its goal names; a later line of the request changes both. A call with approval was made, and its result shows what came of it. What no call has changed is as it was. With resultScope, an answer that says that it is partial need cover only what was read.
With verificationContext "recorded_replay", recorded steps were repeated, and the evidence is the page as it then stands and the files that were downloaded; expectedReviewUrl is where it should stand. With approvalRequired the last step, which saves or sends, has not been done: judge whether everything is filled in and ready for it. An entry that is there already comes from an earlier time and proves nothing. With deterministicFailure a step could not be done: what belonged there has to have come about in another way.`,
    form: record({
      checks: list(
        record({
          requirement: text,
          evidence_basis: told(thought, 'The words of the evidence that show it.'),
          answer_support: told(thought, 'The words of the answer that meet it.'),
          satisfied: flag,
        }),
      ),
      reason: thought,
      'confidence?': sureness,
    }),
    examples: [
      {
        given: 'The request asks for the price and the delivery day; the evidence shows only the price.',
        reply: {
          checks: [
            {
              requirement: 'Tell the price',
              evidence_basis: 'Price: €24',
              answer_support: 'costs €24',
              satisfied: true,
            },
            {
              requirement: 'Tell the delivery day',
              evidence_basis: '',
              answer_support: 'by Friday',
              satisfied: false,
            },
          ],
          reason: 'The evidence names no delivery day.',
        },
      },
      {
        given: 'The request asks only for the price, and the evidence shows it.',
        reply: {
          checks: [
            {
              requirement: 'Tell the price',
              evidence_basis: 'Price: €24',
              answer_support: 'costs €24',
              satisfied: true,
            },
          ],
          reason: 'The evidence shows the price.',
        },
      },
      {
        given:
          'The request asks to list the invoices and to save them as a file; the goal is "List the invoices", and the evidence shows them.',
        reply: {
          checks: [
            {
              requirement: 'List the invoices',
              evidence_basis: 'A-12, €40',
              answer_support: 'A-12: €40',
              satisfied: true,
            },
          ],
          reason: 'The evidence shows the invoices. Another step saves them.',
        },
      },
    ],
    // Deep in the evidence it is overlooked, and what other steps do is missed.
    show: (facts) => ({ ...facts, ...withoutAbsent({ goal: goalOf(facts) }) }),
    keepWhole: ['answer'],
    finish(written, facts) {
      const { verificationHistory } = facts;
      if (written.checks.length === 0) {
        throw new UnfitReply('checks is empty: give one for each requirement of the request.');
      }
      const claim = changeWithoutCall(facts);
      const isShown = ({ satisfied, evidence_basis, requirement }: (typeof written.checks)[number]) =>
        !satisfied || Boolean(claim) || !isOnlyAsked(evidence_basis, requirement, facts);
      const unshown = written.checks.find((check) => !isShown(check));
      if (unshown) {
        const reason = `No call in the transcript shows this: ${unshown.requirement}`;
        const checks = written.checks.map((check) => ({
          ...check,
          satisfied: check.satisfied && isShown(check),
        }));
        throw new UnfitReply(
          `${reason}. What the person asked for is no evidence: quote the call or its result, or else it is not satisfied.`,
          { ...written, checks, reason },
        );
      }
      const reason = claim
        ? `No call has changed anything, so this is not true: "${claim}". Make the call that changes it. Without a tool for that, answer blocked.`
        : written.reason;
      // What is missing has no words.
      const isQuoted = ({ satisfied, evidence_basis, answer_support }: (typeof written.checks)[number]) =>
        !satisfied || Boolean(evidence_basis.trim() && answer_support.trim());
      const unquoted = written.checks.findIndex((check) => !isQuoted(check));
      if (unquoted >= 0) {
        const found = wordsFound(facts);
        throw new UnfitReply(`checks[${unquoted}] is satisfied: quote evidence_basis and answer_support.`, {
          ...written,
          checks: written.checks.map((check) => ({
            ...check,
            evidence_basis: check.evidence_basis.trim() || found,
            answer_support: check.answer_support.trim() || textOf(facts.answer),
            satisfied: check.satisfied && (isQuoted(check) || found !== ''),
          })),
          reason: found ? written.reason : 'No words were quoted that show it.',
        });
      }
      const checks = [...written.checks];
      // The yes stands only when every check does.
      if (claim)
        checks.push({ requirement: claim, evidence_basis: '', answer_support: '', satisfied: false });
      const judged = { confidence: 0, ...written, reason, checks, satisfies_request: true };
      // The application judges the checks once more, and says in the reason that they have failed.
      const { satisfies_request: accepted } = normalizeEvidenceVerification(judged);
      const data = { ...judged, satisfies_request: accepted };
      // An answer may be reworded once. After that only new evidence can help it.
      const correctionCount = (Number(membersOf(verificationHistory).correctionCount) || 0) + 1;
      const corrections = !accepted &&
        Boolean(verificationHistory) && { correctionCount, requireNewRead: correctionCount > 1 };
      return { result: { ok: true, data, acceptance: { accepted, ...corrections } } };
    },
  }),
  verifyResearchedAnswerRelevanceWithAI: guide({
    purpose: 'Judge whether the researched answer really answers the request, and not a similar one.',
    form: record({ reason: text, relevant: flag }),
    examples: [
      {
        given: 'The request is about Paris, Texas; the answer is about France.',
        reply: { reason: 'It is about another Paris.', relevant: false },
      },
      {
        given: 'The request is when the museum opens; the answer is that it opens at nine.',
        reply: { reason: 'It tells the time that was asked for.', relevant: true },
      },
    ],
    finish: asData,
  }),
  summarizeCompletedExecution: guide({
    purpose: `Tell the person what the finished task found or did, from execution alone, in one to three sentences. goal, when there is one, is the part of their message that it was for. When that asks to know several things, tell each of them, as a list: later parts are done from your words alone. When execution says too little, repeat fallback.`,
    form: record({ message: text }),
    prose: 'message',
    examples: [
      { given: 'execution shows a balance of $1,204.', reply: { message: 'Your balance is $1,204.' } },
    ],
    finish: ({ message }) => ({ result: message }),
  }),
  suggestNextActions: guide({
    purpose: 'Suggest what the person may want to do after this task, at most three things, or nothing.',
    form: record({
      nextActions: list(
        record({
          label: told(text, 'A few words.'),
          command: told(text, 'The request, as the person would type it.'),
          risk: choice('read_only', 'navigation', 'draft'),
          'reason?': remark,
        }),
        4,
      ),
    }),
    examples: [
      {
        given: 'The task read the balance of an account.',
        reply: {
          nextActions: [{ label: 'Latest payments', command: 'Show my latest payments', risk: 'read_only' }],
        },
      },
    ],
    finish: asData,
  }),
  answerBrowsingTime: guide({
    purpose: `Answer a question about how much time went to which websites. previous is the period before.`,
    form: record({ message: text }),
    prose: 'message',
    examples: [
      {
        given: 'Today: 1 h 30 min in all, 1 h 0 min of it on news.example.',
        reply: { message: 'You browsed for 1 h 30 min today, an hour of it on news.example.' },
      },
    ],
    show: (facts) => membersOf(withDurations(facts)),
    finish: asWritten,
  }),
} satisfies OperationGuides;

/**
 * Whether a quote has the words of the request that no call and no result in a connected app has. Small models take what
 * was asked for as proof that it was done, and so they do with what was read before anything was changed.
 */
function isOnlyAsked(
  quote: string,
  requirement: string,
  { request, answer, evidenceCache, conversationMessages }: Facts,
): boolean {
  const { extractedData } = membersOf(evidenceCache);
  const { goal, transcript } = isRecord(extractedData) ? extractedData : {};
  if (!transcript || !isRecord(goal)) return false;
  const wordsOf = (text: string) => new Set(text.toLowerCase().match(/[\p{L}\p{N}]{4,}/gu));
  // "Do it in Taskbox" leaves to the conversation what it is.
  const said = listOf(conversationMessages).map(membersOf);
  const requests = [request, goal.outcome, ...said.map(({ role, text }) => (role === 'user' ? text : ''))];
  const wanted = wordsOf(requests.map(textOf).join('\n'));
  if (goal.effect !== 'state_change') {
    // A list that names a note says nothing of what stands in it.
    const read = wordsOf(JSON.stringify(transcript));
    const [quoted, told] = [quote, textOf(answer)].map((words) => wordsOf(words).difference(wanted));
    const isRead = [quoted, told].some((words) => words && words.intersection(read).size > 0);
    return !isRead && (told?.size ?? 0) > 1 && !TELLS_OF_NONE.test(textOf(answer));
  }
  const asked = wordsOf(withoutUnset(quote)).intersection(wanted);
  const shown = withoutUnset(
    JSON.stringify(onlyReads(requirement) ? transcript : shownSinceChange(listOf(transcript))),
  );
  // "Done: send_reminder INV-8", when only INV-7 was in a call
  const isOfAnother = !idsIn(quote).isSubsetOf(idsIn(shown));
  return isOfAnother || asked.size > 2 * asked.intersection(wordsOf(shown)).size;
}

/** The ids in a text, such as INV-8. Times and amounts are told in many ways. */
const idsIn = (text: string) => new Set(text.toLowerCase().match(/(?<![\p{L}\p{N}])\p{L}+-\d+(?!\p{N})/gu));

/**
 * What an answer has from the calls that read it, where that is most of it and every number: small models judge rightly
 * and quote nothing. Whether something was changed takes a quote.
 */
function wordsFound({ request, answer, evidenceCache }: Facts): string {
  const { goal, transcript } = membersOf(membersOf(evidenceCache).extractedData);
  if (membersOf(goal).effect !== 'read') return '';
  const results = listOf(transcript)
    .map((call) => membersOf(call).result)
    .map((result) => parseJson(textOf(result)) ?? result);
  // "You have 2 notes" is in a list of two.
  const counted = (_: string, value: unknown) =>
    Array.isArray(value) ? { ...value, [value.length]: '' } : value;
  const [told, asked, read] = [textOf(answer), textOf(request), JSON.stringify(results, counted)].map(
    (text) => new Set(text.toLowerCase().match(/\p{L}{4,}|[1-9]\p{N}*/gu)),
  ) as [Set<string>, Set<string>, Set<string>];
  const own = told.difference(asked);
  const found = own.intersection(read);
  const isWhole = [...own.difference(read)].every((word) => !/\p{N}/u.test(word));
  return isWhole && found.size > 0 && found.size >= own.size / 2 ? [...found].join(' ') : '';
}

/** "There are 3 open tasks", "You have no notes": no word of such an answer need stand in what was read. */
const TELLS_OF_NONE =
  /(?<!\p{L})(?:\d+|one|two|three|four|five|six|seven|eight|nine|ten|no|not|none|nothing|empty|kein\p{L}*|nichts|zwei|drei|vier|fünf)(?!\p{L})|n['’]t(?!\p{L})/iu;

/** JSON without members that are unset: `"done": false` has the word, and says the opposite. */
const withoutUnset = (json: string) => json.replace(/\\*"[^"\\]+\\*"\s*:\s*(?:false|null)(?!\w)/g, '');

/** The calls from the first change on, and what was read before of the records that they changed. */
export function shownSinceChange(transcript: readonly unknown[]): readonly unknown[] {
  const calls = transcript.map(membersOf);
  const first = calls.findIndex(({ approval }) => approval);
  if (first < 0) return transcript;
  const changes = calls.filter(({ approval }) => approval).map((call) => call.arguments);
  const ids = new Set(valuesIn(changes));
  const read = calls.slice(0, first).map(({ result }) => result);
  return [...calls.slice(first), ...partsAbout(ids, read)];
}

export function valuesIn(data: unknown): string[] {
  if (typeof data === 'object' && data) return Object.values(data).flatMap(valuesIn);
  return typeof data === 'string' || typeof data === 'number' ? [String(data)] : [];
}

/** The records, or the lines of a text, that have one of the ids. */
function partsAbout(ids: ReadonlySet<string>, read: unknown): unknown[] {
  if (typeof read === 'string') {
    const data = parseJson(read);
    if (typeof data === 'object' && data) return partsAbout(ids, data);
    return read.split('\n').filter((line) => line.split(/[^\w.:-]+/).some((word) => ids.has(word)));
  }
  if (Array.isArray(read)) return read.flatMap((one) => partsAbout(ids, one));
  if (!isRecord(read)) return [];
  const [lists, own] = [true, false].map((isList) =>
    Object.values(read).filter((member) => Array.isArray(member) === isList),
  ) as [unknown[], unknown[]];
  const isMeant = own.some((member) => typeof member !== 'object' && ids.has(String(member)));
  return [...(isMeant ? own : partsAbout(ids, own)), ...partsAbout(ids, lists)];
}

/** Tells milliseconds in hours and minutes: `totalMs` becomes `total`. */
function withDurations(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withDurations);
  if (!isRecord(value)) return value;
  const members = Object.entries(value).map(([name, member]) => {
    if (!/ms$/i.test(name) || typeof member !== 'number') return [name, withDurations(member)];
    const minutes = Math.round(member / 60_000);
    return [name.replace(/ms$/i, '') || 'time', `${Math.floor(minutes / 60)} h ${minutes % 60} min`];
  });
  return Object.fromEntries(members);
}

/** The answer that the planner has written already, and that the application would not take from the plan. */
export function answerFromPlan(facts: AnyFacts): OperationResult | null {
  const { inline_answer: answer } = membersOf(facts.routingPlan as Unread<PlannedTurn>);
  const isWhole = !facts.pageEvidence && !facts.taskEvidence;
  return isFilledText(answer) && isWhole ? finishAnswer({ answer }, facts) : null;
}

/**
 * Whether an answer may come from what was read. The weather of today is not told by one that has no word of the
 * answer.
 */
function mayStandIn(source: unknown, { message }: Facts, answer: string): boolean {
  const [told, asked, page] = [answer, textOf(message), JSON.stringify(source)].map(
    (text) => new Set(text.toLowerCase().match(/\p{L}{5,}|\p{N}{2,}/gu)),
  ) as [Set<string>, Set<string>, Set<string>];
  const own = told.difference(asked);
  return own.size < 2 || own.intersection(page).size > 0;
}

function finishAnswer(written: Written<typeof answerForm>, facts: Facts) {
  const {
    answer: text,
    needs_input = false,
    needs_browser = false,
    sources = [],
    followUpSuggestions = [],
  } = written;
  const isComplete = !needs_input && !needs_browser;
  const meant = partsMeant(text, facts);
  const said = withWayOn(text, wayToRest(meant, facts));
  // The conversation still shows what the person has just refused, and the answer may tell that it is gone.
  const { refuses_pending: isRefused, plan_steps: steps } = membersOf(
    facts.routingPlan as Unread<PlannedTurn>,
  );
  // Other steps of the task may do it, and a text for a later one stays as it is.
  const isAlone = !facts.taskEvidence && !hasDependentSteps(facts) && listOf(steps).length < 2;
  const waiting = waitingAtEnd(facts);
  const isUnchanged = waiting && seemsToChangeWaiting(said, textOf(facts.message), waiting);
  const isTold = said.includes(STILL_AS_SHOWN);
  const nothingDone = promisesReminder(said)
    ? NOTHING_LATER
    : isRefused
      ? NOTHING_INSTEAD
      : waiting
        ? // Whatever was done before: what they have just agreed to would be taken for sent.
          STILL_AS_SHOWN
        : hasDoneBefore(facts)
          ? NOTHING_MORE_DONE
          : ONLY_WRITTEN;
  const isFromPage =
    Boolean(facts.pageEvidence) && (sources.length > 0 || mayStandIn(facts.pageEvidence, facts, said));
  const isUnseen = !isFromPage && tellsUnseen(said, textOf(facts.message));
  const partRead = meant.map((source) => PART_READ[source]).join('\n\n');
  const remark = [partRead, BESIDE_TEXT[facts.breakingOff ?? '']].filter(Boolean).join('\n\n');
  const remarks = [
    !isTold &&
      (claimsDeed(said, facts, isRefused === true)
        ? nothingDone
        : isUnchanged && !isRefused && STILL_AS_SHOWN),
    isUnseen && (facts.pageEvidence ? NOT_ON_PAGE : NOT_SEEN),
    isAlone && partRead,
  ].filter(Boolean);
  const answer = isAlone ? [said, ...remarks].join('\n\n') : said;
  const data = {
    answer,
    // A text that goes on to another step stays as it is, and the person reads this beside that.
    ...(!isAlone && remark && { remark }),
    needs_input,
    needs_browser,
    needs_research: false,
    result_format: 'text',
    missing_fields: [],
    ...(needs_browser && { reason: 'A website has to be looked at first.' }),
    sources,
    followUpSuggestions,
  };
  return {
    result: {
      ok: true,
      source: 'model',
      acceptance: { accepted: isComplete },
      ...(!isComplete && { completion: { status: 'incomplete', message: answer } }),
      data,
      billingCompletion: { eligible: isComplete },
    },
    snapshots: isComplete ? [answer] : [],
  };
}

/** What the answer is about and was read only in part. What was attached or written earlier may have nothing to do with it. */
function partsMeant(answer: string, facts: Facts): readonly PartRead[] {
  const { partsRead = [] } = facts;
  return partsRead.filter(
    (source) =>
      (source !== 'attachments' && source !== 'conversationMessages') ||
      mayStandIn(facts[source], facts, answer),
  );
}

/**
 * How the person gets the rest of an answer that breaks off. It can't be written from a text whose end was not read. An
 * answer to a new question needs nothing that was said before.
 */
function wayToRest(partsRead: readonly PartRead[], { conversationMessages }: Facts): string {
  const isNew = !unfinishedAnswer(listOf(conversationMessages).map(membersOf));
  const sources = partsRead.filter((source) => source !== 'conversationMessages' || !isNew);
  if (sources.length === 0) return ASK_FOR_REST;
  return sources.every((source) => source === 'pageEvidence') ? SEND_IF_OF_PAGE : SEND_NEXT_PART;
}
