import { render } from 'preact';
import { act } from 'preact/test-utils';
import { beforeEach, expect, test, vi } from 'vitest';
import type {
  AnswerContentHandlers,
  StructuredResult,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { StructuredResultContent } from './structured-result-content.tsx';

const root = document.createElement('div');
const show = (content: StructuredResult, handlers: AnswerContentHandlers = {}) =>
  act(() => render(<StructuredResultContent content={content} handlers={handlers} />, root));
const button = (label: string) => {
  const found = [...root.querySelectorAll('button')].find(({ textContent }) => textContent === label);
  if (!found) throw new Error(`No button "${label}" in ${root.textContent}`);
  return found;
};
/** Lets everything that waits for an answer get it. */
const answered = (answer: () => void) =>
  act(async () => {
    answer();
    await new Promise((resolve) => setTimeout(resolve));
  });
const press = (label: string) => act(async () => button(label).click());

beforeEach(() => {
  render(null, root);
  document.documentElement.dataset.brandName = 'Orvanta';
});

const post = (copyText: string) => ({ text: copyText, copyText, imageDataUrl: 'data:image/png;base64,AA==' });
const social = (copyText: string): StructuredResult => ({
  kind: 'social',
  sections: [
    { id: 'linkedin', label: 'LinkedIn', posts: [post(copyText)] },
    { id: 'threads', label: 'Threads', posts: [] },
  ],
});

test('drafts are counted by platform, and one without a mark of its own gets the beginning of its name', () => {
  show(social('Hello'));
  expect(root.querySelector('.social-result-intro strong')?.textContent).toBe(
    '1 for LinkedIn · 0 for Threads',
  );
  expect([...root.querySelectorAll('.social-platform-mark')].map(({ textContent }) => textContent)).toEqual([
    'in',
    'Th',
  ]);
});

test('an image is saved once and then shown where it is', async () => {
  const saving = Promise.withResolvers<{ ok: boolean; path: string }>();
  const saveSocialImage = vi.fn(() => saving.promise);
  const revealDownload = vi.fn();
  show(social('Hello'), { saveSocialImage, revealDownload });
  await press('Download image');
  await press('Saving…');
  await answered(() => saving.resolve({ ok: true, path: '/downloads/draft.png' }));
  await press('Show in Finder');
  expect(saveSocialImage).toHaveBeenCalledOnce();
  expect(revealDownload).toHaveBeenCalledExactlyOnceWith('/downloads/draft.png');
});

test('what was begun for an earlier draft says nothing of the next one', async () => {
  const saving = Promise.withResolvers<null>();
  show(social('First'), { saveSocialImage: () => saving.promise });
  await press('Download image');
  show(social('Second'));
  await answered(() => saving.resolve(null));
  expect(button('Download image').disabled).toBe(false);
});

test('a copy that fails says so', async () => {
  show(social('Hello'));
  await press('Copy');
  expect(button('Copy').title).toBe('Couldn’t copy');
});

test('links open in the page’s own way', () => {
  const openIssue = vi.fn();
  const issue = { key: 'OR-1', title: 'Fix it', url: 'https://jira.example/OR-1' };
  const counts = { completedCount: 1, progressCount: 0, blockers: 'None found', noBlockers: true };
  show({ kind: 'sprint', date: 'Friday', completed: [issue], progress: [], ...counts }, { openIssue });
  const click = new MouseEvent('click', { bubbles: true, cancelable: true });
  root.querySelector('a')?.dispatchEvent(click);
  expect(openIssue).toHaveBeenCalledWith(issue.url);
  expect(click.defaultPrevented).toBe(true);
  expect(root.querySelector('.sprint-blockers')?.className).toContain('is-clear');
});

test.each([
  [true, 'Show Orvanta the missing steps', ['Confirm sign-in', 'Record the missing steps']],
  [false, 'Teach Orvanta this website', ['Open the website', 'Confirm sign-in', 'Record the missing steps']],
])(
  'the guide to teaching begins where the user is (page kept: %s)',
  (preserveCurrentPage, heading, steps) => {
    show({ kind: 'teaching-guide', preserveCurrentPage });
    expect(root.querySelector('h3')?.textContent).toBe(heading);
    expect([...root.querySelectorAll('li strong')].map(({ textContent }) => textContent)).toEqual(steps);
  },
);
