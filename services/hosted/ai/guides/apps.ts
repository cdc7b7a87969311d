import type { AIOperation } from '#shared/ai/operations.ts';
import { anyRecord, choice, flag, list, number, record, text, told } from './form.ts';
import { asData, asFields, type OperationGuide } from './guide.ts';

const tool = record({ name: told(text, 'One of tools.') });

/** Work with connected apps, their programs and local files. */
export const appGuides = {
  selectProviderToolWithAI: {
    purpose: 'Choose the one tool of the connected app that does what the request asks, and its arguments.',
    form: record({ tool, arguments: anyRecord, summary: told(text, 'What it changes, in one sentence.') }),
    finish: asFields,
  },
  selectProviderToolStepWithAI: {
    purpose: `Choose the next call to a tool of the connected app, or end. transcript holds the calls so far and what they gave.
Find out ids with reading tools; never make one up. completed only when the transcript shows that the request is
done: message is then the answer for the person. needs_input only for what the person alone can tell.`,
    form: record({
      status: choice('tool_call', 'needs_input', 'blocked', 'completed'),
      'tool?': tool,
      'arguments?': anyRecord,
      'message?': text,
      'reason?': text,
      'summary?': told(text, 'What the call changes, in one sentence.'),
      'inputRequirement?': choice('missing_user_value', 'ambiguous_user_choice', 'none'),
      'missingField?': text,
      'choiceValues?': list(text),
    }),
    finish: asFields,
  },
  planWorkspaceToolStepWithAI: {
    purpose: `Choose the next tool for work on local files inside cwd, or end. transcript holds the steps so far. Read before
you change something.`,
    form: record({
      status: choice('tool_call', 'needs_input', 'blocked', 'completed'),
      'tool?': told(text, 'One of tools.'),
      'arguments?': anyRecord,
      'assistant_message?': text,
      'reason?': text,
    }),
    finish: asFields,
  },
  planDynamicApiCode: {
    purpose: `Write a program that reaches the goal through the provider's web API. It has the form
const dynamicCode = async (input) => { … return result; };
and has only input, api.request({method, path, query, body}), which gives {ok, status, data}, and console.log.
Paths start with one of pathPrefixes. It returns {ok, message} and whatever else the goal asks for.
generationFeedback tells what was wrong with the last program.`,
    form: record({
      provider: text,
      code: text,
      summary: text,
      risk: choice('read_only', 'state_change'),
      requiresNumericOutcome: told(flag, 'The goal asks for a number.'),
    }),
    finish: asData,
  },
  planInlineApiConnection: {
    purpose: `Say how to reach the API that the person describes, from what they gave: its address must be one of
suppliedUrls. When something is missing, set needs_input and ask for it in question.`,
    form: record({
      'needs_input?': flag,
      'question?': text,
      'provider_id?': text,
      'provider_label?': text,
      'base_url?': text,
      'auth_scheme?': choice('bearer', 'basic', 'header'),
      'auth_header_name?': text,
      'allowed_path_prefixes?': list(text),
    }),
    finish: asFields,
  },
  planGoogleDocEdits: {
    purpose: 'Plan the smallest edits of the document that do what the instruction says.',
    form: record({
      summary: text,
      edits: list(
        record({
          edit_type: choice('replace_text', 'append_text', 'prepend_text', 'replace_document'),
          'find_text?': told(text, 'For replace_text: text exactly as it stands in the document.'),
          replacement_text: text,
        }),
      ),
    }),
    finish: asData,
  },
  extractJiraIssueLookupWithAI: {
    purpose: 'Find the Jira issue that the query means in the text of the search page.',
    form: record({
      found: flag,
      'issue_key?': text,
      'issue_title?': text,
      'assignee?': text,
      'status?': text,
      confidence: number,
      answer: text,
      'evidence?': text,
      needs_login: flag,
    }),
    finish: asData,
  },
  summarizeJiraSprint: {
    purpose: 'Tell what happened to these Jira issues on that date.',
    form: record({
      completed: list(anyRecord),
      inProgress: list(anyRecord),
      blockers: list(anyRecord),
      message: told(text, 'The report. Markdown.'),
    }),
    finish: asFields,
  },
} satisfies Partial<Record<AIOperation, OperationGuide>>;
