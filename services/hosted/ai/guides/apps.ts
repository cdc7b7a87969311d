/*
 * Tells a model how to plan work on local files and with the web APIs of apps, and turns what it
 * writes into results. Each guide joins a purpose, a reply form and examples with a finish step,
 * which gets the written reply and, where it needs them, the facts of the request. Most finish
 * steps only add or derive members. The one for local files also holds the reply against the
 * transcript: it throws UnfitReply with a humbler reply beside it, or sends a write through
 * addingToFile, which may make it a read or a patch. The code here keeps no state between calls,
 * so what was done before is known only from the transcript.
 */
import type { AnyFacts } from '#shared/ai/operations.ts';
import type { ReportedIssue } from '#shared/ai/replies/forms.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type {
  DocumentUpload,
  ProgramAnswer,
  ProgramRequest,
  ScoredEntry,
} from '#shared/programs/program-answer.ts';
import { revision } from '../runtime-policy.ts';
import { claimsChange } from './claims.ts';
import {
  ANSWER_NAMES,
  alsoCalled,
  choice,
  details,
  flag,
  fraction,
  list,
  membersNamed,
  record,
  recordWith,
  remark,
  status,
  text,
  told,
} from './form.ts';
import { asData, asFields, guide, type OperationGuides, UnfitReply } from './guide.ts';
import { addsSomething } from './same-thing.ts';
import { withKnownNames } from './step-inputs.ts';

/**
 * One form serves all three lists of the sprint report, so asKnown can treat their entries alike.
 */
const reportedIssue = recordWith<ReportedIssue>();
/**
 * This is called once, and its value stands in the prompt of planDynamicApiCode. The two below
 * only fix the type argument and stay functions, because the prompt names different members in
 * different places.
 */
const request = membersNamed<ProgramRequest>('method', 'path', 'query', 'body');
const answer = membersNamed<ProgramAnswer>;
const upload = membersNamed<DocumentUpload>;

/**
 * The least that addingToFile has to know of a step. Its type parameter extends this, so further
 * members, such as reason, pass through the spreads and keep their types.
 */
interface FileStep {
  readonly status: 'tool_call' | 'needs_input' | 'blocked' | 'completed';
  readonly tool?: string | undefined;
  readonly arguments?: JsonRecord | undefined;
}

/**
 * A step that adds to a file in place of replacing it. "Add eggs" makes small models write only that, in
 * place of a whole list that they may not even have read.
 */
function addingToFile<Written extends FileStep>(step: Written, { transcript, tools }: AnyFacts): Written {
  const { path, content } = membersOf(step.arguments);
  // "./notes.md" and "notes.md" are one file, and the comparison below needs the bare form.
  const name = textOf(path).replace(/^\.\//, '');
  // A step is changed only to a tool that this request offers. Without it the step goes on as the
  // model wrote it.
  const isOffered = (tool: string) => listOf(tools).some((one) => membersOf(one).name === tool);
  // Whether a call in the transcript had to do with this file. A read counts even when it failed,
  // but any other tool only with ok, since a failed write is no reason to read again.
  const isAbout = ({ tool, result, ...call }: Readonly<Record<string, unknown>>) => {
    const { ok, path: found } = membersOf(result);
    // The slash in front makes the match one of whole path parts: "/src/notes.md" ends with
    // "/notes.md", and "/mynotes.md" does not. The path may stand in the arguments or in the
    // result, so both are tried.
    const paths = [membersOf(call.arguments).path, found].map((one) => `/${textOf(one)}`);
    return paths.some((one) => one.endsWith(`/${name}`)) && (tool === 'read_file' || ok === true);
  };
  // The latest call decides. After read, then write, this finds the write, and the text of the
  // older read is not used.
  const last = listOf(transcript).map(membersOf).findLast(isAbout);
  // What was changed since then is read anew.
  if (last?.tool !== 'read_file')
    return isOffered('read_file') ? { ...step, tool: 'read_file', arguments: { path } } : step;
  const { ok, text } = membersOf(last.result);
  // Without trimEnd, a line break at the end of the file would give an empty last line, and the
  // added text would come after a gap.
  const lines = textOf(text).trimEnd().split('\n');
  const added = textOf(content).trim().split('\n');
  // The distinct words of the file and of the new content, in lower case. Where nothing matches,
  // match gives null, and a Set of null is empty.
  const [before, now] = [text, content].map(
    (one) =>
      new Set(
        textOf(one)
          .toLowerCase()
          .match(/[\p{L}\p{N}]+/gu),
      ),
  ) as [Set<string>, Set<string>];
  // Content that has more than half of the file's words is taken for the whole file, written anew.
  // With "milk bread butter" in the file, "eggs" shares 0 of 3 words and is an addition; "milk
  // bread butter eggs" shares 3, and 6 > 3 makes it whole. Exactly half is still an addition.
  const isWhole = now.intersection(before).size * 2 > before.size;
  // The write stays as it is when the read failed, when the file had no words to lose, when the
  // content is the whole file, or when there is no tool to patch with.
  if (ok !== true || before.size === 0 || isWhole || !isOffered('apply_patch')) return step;
  // This has to come after the check for a whole file: a rewrite that only drops lines also has
  // nothing but known lines, and must go through. Lines are compared exactly, with their case.
  if (added.every((line) => lines.includes(line)))
    throw new UnfitReply(
      `${name} says that already, and has other lines, which must stay. End with completed.`,
      {
        status: 'completed',
        assistant_message: `${name} says that now.`,
      },
    );
  // One line alone may stand there twice.
  const expected = lines.slice(-20).join('\n');
  // The patch puts the end of the file back and the new text below it. From Milk, Bread, Butter
  // and the content Eggs, expected is the three lines and replacement is the same three with Eggs
  // as the fourth. A file of up to 20 lines is expected as a whole.
  const replacement = `${expected}\n${textOf(content).trimEnd()}`;
  return { ...step, tool: 'apply_patch', arguments: { path, expected, replacement } };
}

/** Work with the APIs of apps, and with local files. */
export const appGuides = {
  planWorkspaceToolStepWithAI: guide({
    purpose: `Choose the next tool for work on local files inside cwd, or end. transcript holds the steps so far. Read before
you change something. What writes a file can't delete, move or rename one: say in the end what was not done.
There are at most 16 steps. Of many files read the lines in one with search_files: query is a word that all have, or a space for nearly every line.`,
    form: alsoCalled(
      record({
        status: status('tool_call', 'needs_input', 'blocked', 'completed'),
        'tool?': told(text, 'One of tools.'),
        'arguments?': details,
        'assistant_message?': text,
        'reason?': text,
      }),
      { assistant_message: ['message', ...ANSWER_NAMES.message] },
    ),
    examples: [
      {
        given: 'The goal is about notes.md, which has not been read yet; one tool is read_file.',
        reply: { status: 'tool_call', tool: 'read_file', arguments: { path: 'notes.md' } },
      },
      {
        given: 'The transcript shows that the goal is met.',
        reply: { status: 'completed', assistant_message: 'I corrected the date in notes.md.' },
      },
    ],
    keepWhole: ['tools'],
    mayQuote: true,
    // Words alone name no tool and no arguments, so they are taken as the closing message.
    withoutJson: (message) => ({ status: 'completed' as const, assistant_message: message }),
    finish(written, facts) {
      // A message that was left out becomes empty text, so the checks below can read it without
      // asking whether it is there.
      const { status, tool, assistant_message: said = '', arguments: args } = written;
      // Only completed is held to this. A step that calls a tool, asks or is blocked does not
      // claim to be the end of the work.
      if (status === 'completed' && claimsChange(said, facts)) {
        throw new UnfitReply(
          'It says that something was changed, but transcript has no step that did it. Give the call that does it, or answer blocked and say why it cannot be done.',
          { status: 'blocked', assistant_message: 'I couldn’t do all of this.' },
        );
      }
      // A transcript that is not a list does not count as empty: only a list without entries shows
      // that no step was taken.
      const isUnread = Array.isArray(facts.transcript) && facts.transcript.length === 0;
      // The reply given along keeps a closing question, as "Which file do you mean?", and turns it
      // into needs_input. The pattern also knows the full-width and the Arabic question mark. Any
      // other text is dropped as a guess.
      if (status === 'completed' && isUnread) {
        throw new UnfitReply(
          'transcript is empty: nobody has looked at the files yet, so this would be a guess. Give the call that reads what it takes, or ask with needs_input.',
          /[?？؟]\s*$/.test(said)
            ? { status: 'needs_input', assistant_message: said }
            : { status: 'blocked', assistant_message: 'I haven’t looked at the files, so I can’t tell.' },
        );
      }
      // Its arguments have the names that a step of a plan has, and models call them as there.
      const isFile = tool === 'write_file' && args;
      // isFile holds the arguments themselves, so a write_file without any skips the renaming and
      // addingToFile. The action is there only for the lookup of names, and just input is taken
      // back out.
      const known = isFile ? withKnownNames({ action: 'create_workspace_file', input: args }).input : args;
      // The known names must be in place before addingToFile, which looks for path and content.
      const step = { ...written, ...(known && { arguments: known as JsonRecord }) };
      // The goal decides whether something is to be added, not the content. For other goals a
      // write replaces the file as the model gave it.
      return asFields(isFile && addsSomething(textOf(facts.goal)) ? addingToFile(step, facts) : step);
    },
  }),
  planDynamicApiCode: guide({
    purpose: `Write a program that reaches the goal through the provider's web API. It has the form
const dynamicCode = async (input) => { … return result; };
and has only input, api.request({${request}}), which gives {ok, status, data}, and console.log.
A status of failure is thrown. Paths start with one of pathPrefixes; make at most input.executionBudget.maxRequests
requests, and await each. The program runs several times and must make the same requests each time: take the time from
input.currentDateTime. It first runs as a preview, in which a write only gives {ok: true, preview: true}, so no request
may depend on what a write answers. What a write replaces as a whole it first reads: the conversation may have it as it
was before. It returns {${answer('ok', 'message')}}, message in Markdown for the person, and each number that the
goal asks for as a member; ${answer('noChangesNeeded')}: true when there is nothing to write; ${answer('needsUserInput')}: true with a question.
With input.scoreWeights it also returns ${answer('scorecard')}: [{${membersNamed<ScoredEntry>('name', 'components')}}], a value from 0 to 1 for each weighted metric.
toBase64(text) and fromBase64(text) are there for Gmail, where body.data and raw are UTF-8 in base64url:
raw: toBase64(mail).replaceAll('+', '-').replaceAll('/', '_'). Its subject is '=?UTF-8?B?' + toBase64(subject) + '?='.
Gmail unsubscribes by POST /gmail/v1/users/me/messages/ID:oneClickUnsubscribe; GET tells whether that is available.
Drive makes a document by POST /upload/drive/v3/files?uploadType=multipart with the body {${upload('metadata')}: {${membersNamed<DocumentUpload['metadata']>('name', 'mimeType')}:
'application/vnd.google-apps.document'}, ${upload('contentType')}: 'text/html', ${upload('content')}}.
generationFeedback tells what was wrong with the last program.`,
    form: record({
      code: told(text, 'It is the program alone, without a code fence.'),
      summary: text,
      risk: choice('read_only', 'state_change', 'sensitive_state_change'),
      requiresNumericOutcome: told(flag, 'The goal asks for a number.'),
    }),
    examples: [
      {
        given: 'The goal is to count the customers.',
        reply: {
          code: `const dynamicCode = async (input) => {
  const { ok, data } = await api.request({ method: 'GET', path: '/v1/customers' });
  return ok ? { ok, count: data.total, message: data.total + ' customers.' } : { ok, message: 'The request failed.' };
};`,
          summary: 'Counts the customers.',
          risk: 'read_only',
          requiresNumericOutcome: true,
        },
      },
    ],
    prose: 'code',
    // A fenced block wins, and its inside is the program. Otherwise text before a line that starts
    // with const dynamicCode is cut, if it has no backtick: "Here it is:" above the program goes.
    // When neither pattern fits, the code stays as written.
    finish({ code, ...notes }, { provider }) {
      // Words before and after the program would be run with it.
      const bare =
        /^```\w*\n([\s\S]*?)\n```/m.exec(code)?.[1] ?? code.replace(/^[^`]*?(?=^const dynamicCode\b)/m, '');
      // The provider comes from the facts and stands after the model's notes, so nothing that the
      // model writes can change it.
      return { result: { ok: true, data: { ...notes, code: bare, provider }, policyRevision: revision } };
    },
  }),
  planInlineApiConnection: guide({
    purpose: `Say how to reach the API that the person describes, from what they gave: its address must be one of
suppliedUrls. When something is missing, give only question.`,
    form: record({
      'question?': remark,
      'provider_id?': remark,
      'provider_label?': remark,
      'base_url?': told(remark, 'The origin alone, without a path.'),
      'auth_scheme?': told(choice('bearer', 'header'), 'As credentialHint says.'),
      'auth_header_name?': remark,
      'allowed_path_prefixes?': told(list(remark), 'Each begins and ends with a slash.'),
    }),
    examples: [
      {
        given: 'The person gave https://api.shop.example/v2 and a token.',
        reply: {
          provider_id: 'shop',
          provider_label: 'Shop',
          base_url: 'https://api.shop.example',
          auth_scheme: 'bearer',
          allowed_path_prefixes: ['/v2/'],
        },
      },
      { given: 'The person gave no address.', reply: { question: 'What is the address of the API?' } },
    ],
    // The model is not asked for needs_input: it follows from question. "What is the address of
    // the API?" makes it true, and a missing or empty question false.
    finish: (written) => asFields({ ...written, needs_input: Boolean(written.question) }),
  }),
  planGoogleDocEdits: guide({
    purpose: 'Plan the smallest edits of the document that do what the instruction says.',
    form: record({
      summary: text,
      edits: list(
        record({
          edit_type: told(
            choice('replace_text', 'append_text', 'prepend_text', 'replace_document'),
            'replace_document loses all formatting and pictures: only when the others cannot do it.',
          ),
          'find_text?': told(
            text,
            'For replace_text: text within one line, exactly as it stands in the document. Its first place is changed, so make it long enough to be the one that is meant.',
          ),
          'replace_all?': told(flag, 'For replace_text: true changes every place where find_text stands.'),
          replacement_text: told(text, 'For replace_text without line breaks.'),
        }),
      ),
    }),
    examples: [
      {
        given: 'Move the launch to May; the document says: We launch in April.',
        reply: {
          summary: 'Moves the launch to May.',
          edits: [
            { edit_type: 'replace_text', find_text: 'launch in April', replacement_text: 'launch in May' },
          ],
        },
      },
      {
        given: 'Call the shop Blue Door; the document names Red Door three times.',
        reply: {
          summary: 'Calls the shop Blue Door everywhere.',
          edits: [
            {
              edit_type: 'replace_text',
              find_text: 'Red Door',
              replace_all: true,
              replacement_text: 'Blue Door',
            },
          ],
        },
      },
    ],
    keepWhole: ['documentText'],
    mayQuote: true,
    finish: asData,
  }),
  extractJiraIssueLookupWithAI: guide({
    purpose: 'Find the Jira issue that the query means in the text of the search page.',
    form: record({
      'issue_key?': told(remark, 'Left out when the page shows no such issue.'),
      'issue_title?': remark,
      'assignee?': remark,
      'status?': remark,
      confidence: fraction,
      answer: text,
      'evidence?': remark,
      'needs_login?': flag,
    }),
    examples: [
      {
        given: 'The query is login bug; the page lists WEB-7 Login fails, In Progress.',
        reply: {
          issue_key: 'WEB-7',
          issue_title: 'Login fails',
          status: 'In Progress',
          confidence: 0.9,
          answer: 'WEB-7, Login fails, is in progress.',
        },
      },
    ],
    // The order of the members matters. needs_login is a default that the reply may override,
    // while found comes last and always follows from issue_key: WEB-7 gives true, no key gives
    // false.
    finish: (written) => asData({ needs_login: false, ...written, found: Boolean(written.issue_key) }),
  }),
  summarizeJiraSprint: guide({
    purpose: 'Tell what happened to these Jira issues on that date.',
    form: record({
      completed: list(reportedIssue),
      inProgress: list(reportedIssue),
      blockers: list(reportedIssue),
      message: told(text, 'It is the report, in Markdown.'),
    }),
    examples: [
      {
        given: 'WEB-7 was closed that day, and nothing else happened.',
        reply: {
          message: '**Done:** WEB-7, Login fails.',
          completed: [{ key: 'WEB-7' }],
          inProgress: [],
          blockers: [],
        },
      },
    ],
    prose: 'message',
    finish: ({ completed, inProgress, blockers, message }, { issues }) => {
      // Each list keeps its order and length: an issue is filled in from the facts, and none is
      // dropped or moved to another list.
      const known = (reported: readonly ReportedIssue[]) => reported.map((issue) => asKnown(issue, issues));
      return asFields({
        message,
        completed: known(completed),
        inProgress: known(inProgress),
        blockers: known(blockers),
      });
    },
  }),
} satisfies OperationGuides;

/**
 * An issue with what Jira says of it. The model names one by its key. What it is called and where it stands
 * is Jira's to say.
 */
function asKnown(reported: ReportedIssue, issues: unknown): ReportedIssue {
  // The match is by exact key, and the first issue that has it is used.
  const { summary, url } = membersOf(
    listOf(issues)
      .map(membersOf)
      .find(({ key }) => key === reported.key),
  );
  // What Jira says stands after the model's words and replaces them, but only where it is filled.
  // With "Login fails" from Jira, a reported summary "Login" becomes "Login fails"; with an empty
  // one, "Login" stays.
  return {
    ...reported,
    ...(summary ? { summary: textOf(summary) } : {}),
    ...(url ? { url: textOf(url) } : {}),
  };
}
