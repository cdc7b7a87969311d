/*
 * Tells a model how to do six browser tasks, from planning page steps to listing what a page
 * contains, and shapes what comes back. Each entry pairs a purpose text with a form for the reply
 * and examples written in that form, and its finish step turns the written reply into the result.
 * Four entries hand the reply straight to a helper; the other two add members that the model isn't
 * asked for, and one of them can also refuse a reply. The entries share no state and don't call
 * each other, but within an entry the purpose, form, examples and finish have to agree.
 */
import type { ContactEntry, FoundStrength } from '#shared/ai/replies/forms.ts';
import { listOf } from '#shared/checks.ts';
import { DOCUMENT_TYPES, FORM_FIELD_TYPES } from '#shared/web/form-fields.ts';
import {
  anyRecord,
  choice,
  fraction,
  list,
  membersNamed,
  record,
  recordWith,
  text,
  told,
  whole,
} from './form.ts';
import { asData, asWritten, guide, type OperationGuides, UnfitReply } from './guide.ts';

/**
 * In these forms a key that ends in a question mark, such as 'url?', may be left out of a reply:
 * the press step in the kettle example has only op, key and purpose. Checking with satisfies,
 * instead of annotating the type, keeps the precise type of each entry.
 */
export const browserGuides = {
  planSandboxedBrowserSteps: guide({
    purpose: `Plan up to eight steps on a website for the command. Operations: goto (url), click_text (text), fill_label
(label, value), fill_placeholder (placeholder, value), press (key), wait (text), extract_text (selector). Unless
allowStateChanges is true, leave out every step that sends or changes something. Where page.formState tells what stands in
the fields, fill in only what is missing there.`,
    form: record({
      goal: text,
      page_url: text,
      risk: choice('read_only', 'navigation', 'form_fill', 'state_change'),
      mode: choice('discover', 'fill_draft', 'submit'),
      steps: list(
        record({
          op: choice('goto', 'click_text', 'fill_label', 'fill_placeholder', 'press', 'wait', 'extract_text'),
          purpose: text,
          'effect?': text,
          'url?': text,
          'text?': text,
          'label?': text,
          'placeholder?': text,
          'value?': text,
          'key?': text,
          'selector?': text,
        }),
        8,
      ),
    }),
    examples: [
      {
        given: 'Search shop.example for kettles.',
        reply: {
          goal: 'Search for kettles',
          page_url: 'https://shop.example',
          risk: 'form_fill',
          mode: 'discover',
          steps: [
            { op: 'fill_placeholder', placeholder: 'Search', value: 'kettle', purpose: 'Enter the words' },
            { op: 'press', key: 'Enter', purpose: 'Search' },
          ],
        },
      },
    ],
    // The flag is worked out here, so the model can't contradict its own risk. Only state_change
    // gives true; the kettle example, with form_fill, gives false. It stands after the spread so
    // that it wins over a member of the same name.
    finish: (written) => asData({ ...written, requires_confirmation: written.risk === 'state_change' }),
  }),
  learnExtractionRecipeWithAI: guide({
    purpose: `Find out how to read the amounts in requiredFields from pages like pageContent without a model. For each that
the page shows, write a JavaScript regular expression that finds it by the words beside it, never by today's value. Its first
group is the amount, a second one its unit or currency. Case is ignored.`,
    form: record({
      regexes: list(record({ key: told(text, 'As in requiredFields.'), label: text, pattern: text })),
    }),
    examples: [
      {
        given: 'balance is required; the page says Balance: 1,204.50 EUR.',
        reply: {
          regexes: [{ key: 'balance', label: 'Balance', pattern: 'Balance:\\s*([\\d.,-]+)\\s*([A-Z]{3})?' }],
        },
      },
    ],
    // One pattern that doesn't compile refuses the whole reply, so no partial set of rules gets
    // through. An empty list passes and gives a result without rules.
    finish({ regexes }) {
      for (const { pattern } of regexes) {
        try {
          // Compiled only to see whether it throws; the object is dropped. An unclosed group such
          // as "Balance:(" ends up in the catch. This tests the syntax alone, not what the pattern
          // finds.
          new RegExp(pattern);
        } catch {
          // Quoting the pattern tells which of several rules failed. The first bad one ends the
          // loop.
          throw new UnfitReply(`${pattern} is no regular expression.`);
        }
      }
      // The group numbers rest on the order that the purpose demands, so change both together. On
      // "Balance: 1,204.50 EUR" the example's pattern puts 1,204.50 in group 1 and EUR in group 2.
      // Its second group is optional and may match nothing.
      return asData({
        version: 1,
        regexes: regexes.map((rule) => ({ ...rule, value_group: 1, unit_group: 2 })),
      });
    },
  }),
  selectMediaResult: guide({
    purpose:
      'Choose the search result that the query means. index is its number in candidates; -1 when none fits.',
    form: record({ reason: text, index: whole }),
    examples: [
      {
        given: 'The query is Blue Train; the second candidate is that recording.',
        reply: { reason: 'It is the recording itself, not a review.', index: 1 },
      },
    ],
    // Replaces the candidates with numbered lines and passes the other facts on unchanged. Numbers
    // start at 0, so the second candidate is 1, as in the example, and -1 stays free for no match.
    // The helper is a const declared further down, which works because it is reached only when
    // show is called.
    show: ({ candidates, ...facts }) => ({ ...facts, candidates: numbered(candidates) }),
    finish: asWritten,
  }),
  classifyFormWithAI: guide({
    purpose: `Tell what a form is for and what each field asks, by its labels alone. A field of kind file is a
document_upload, and no other is; its documentType is the document that it asks for. documentType is unknown for all others.`,
    form: record({
      formType: told(text, 'job_application, or another kind in snake case.'),
      fields: list(
        record({
          id: text,
          fieldType: choice(...FORM_FIELD_TYPES),
          documentType: choice(...DOCUMENT_TYPES),
          confidence: fraction,
        }),
      ),
    }),
    examples: [
      {
        given: 'A form Apply now, whose field f1 is labelled Email.',
        reply: {
          formType: 'job_application',
          fields: [{ id: 'f1', fieldType: 'email', documentType: 'unknown', confidence: 0.98 }],
        },
      },
    ],
    finish: asData,
  }),
  critiqueUxWithAI: guide({
    purpose: `Review how well the page serves targetAudience and reviewGoal, or else its likely visitors. The picture shows its first
screen, page its text and structure. Each finding rests on something seen there; put the gravest first. severity is high,
medium or low.`,
    form: record({
      summary: text,
      strengths: list(text),
      issues: list(
        record({ severity: text, category: text, finding: text, evidence: text, recommendation: text }),
      ),
      nextSteps: list(text),
    }),
    examples: [
      {
        given: 'A shop’s page whose prices are hard to see.',
        reply: {
          summary: 'Clear, but the prices are easy to miss.',
          strengths: ['One clear button'],
          issues: [
            {
              severity: 'medium',
              category: 'readability',
              finding: 'Prices are faint.',
              evidence: 'Light grey on white.',
              recommendation: 'Darken them.',
            },
          ],
          nextSteps: ['Check the contrast of all text'],
        },
      },
    ],
    finish: asData,
  }),
  extractPageEntitiesWithAI: guide({
    purpose: `List what the request asks for from the page, with the members that entitySchema names. Take over only what the
page says. For a capability about a résumé, entities are strengths with ${membersNamed<FoundStrength>('name', 'context', 'evidence')},
the last being an exact excerpt, and contactProfile lists ${membersNamed<ContactEntry>('field', 'value', 'evidencePassages')}: which of name,
firstName, lastName, email, phone, linkedin or portfolio it is, the words exactly as written, and the numbers of their lines.`,
    form: record({ entities: list(anyRecord), 'contactProfile?': list(recordWith<ContactEntry>()) }),
    examples: [
      {
        given: 'entitySchema names name and role; the page lists Ada Byron, engineer.',
        reply: { entities: [{ name: 'Ada Byron', role: 'engineer' }] },
      },
    ],
    finish: asData,
  }),
} satisfies OperationGuides;

/** Each with the number that the application knows it by, so that a model need not count. */
const numbered = (candidates: unknown) =>
  listOf(candidates)
    .map((candidate, index) => `${index}: ${candidate}`)
    .join('\n');
