// What the user is told before a recorded automation goes to others.
import { BRAND_NAME } from '../brand-config.ts';
import { maskMessage } from '../secrets/typed-secrets.ts';
import { isWebUrl } from '../tabs/addresses.ts';
import { mayBeCardNumber } from './card-like-number.ts';
import type { WorkflowRecording } from './recording.ts';

/**
 * The question before a recorded workflow goes to others. It names every text that goes along: a name or an address in
 * there is published, too.
 */
export function publishingQuestion({ startUrl, steps = [] }: Partial<WorkflowRecording> = {}) {
  const typed = steps
    .filter(({ value = '', label }) => !mayBeCardNumber(value, label))
    .flatMap(({ value, values, options }) => options ?? values ?? value ?? [])
    .filter((value) => value && maskMessage(value) === value);
  // What was chosen or pressed may be somebody's name, and so may the row in which it stood.
  const used = steps
    .flatMap((step) => [step, step.destination ?? {}])
    .flatMap(({ label, scope, beside }) => [label, scope?.label, beside?.words])
    .flatMap((text) => (text ? maskMessage(text) : []));
  // The frame of an editor has no address of the web, and none is published.
  const pages = new Set(steps.flatMap(({ pageUrl = '' }) => (isWebUrl(pageUrl) ? pageUrl : [])));
  pages.delete(startUrl ?? '');
  return {
    detail: `${BRAND_NAME} replays it once more and then sends its steps to the ${BRAND_NAME} team. If they approve it, everyone can use it and read what is in it: the addresses of the pages, the names of the buttons and fields, and what you typed. Passwords and cookies are left out.`,
    reviewLabel: 'What is published',
    reviewSections: [
      { label: 'What you typed', content: typed.length > 0 ? [...new Set(typed)] : 'Nothing.' },
      { label: 'Texts from the page', content: [...new Set(used)] },
      { label: 'Where it starts', content: startUrl ?? '' },
      ...(pages.size > 0 ? [{ label: 'Where it goes from there', content: [...pages] }] : []),
    ],
  };
}
