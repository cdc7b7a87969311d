import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';

import type { OperationFailure } from '../ai/operation.ts';
import { namedJobLists } from './job-lists.ts';
import { researchJobs } from './research-jobs.ts';
import { interpretTurn, readProfile } from './without-model.ts';

const LISTED = [
  {
    title: 'UX Designer',
    company_name: 'Acme',
    location: 'Berlin',
    url: 'https://jobs.example/1',
    description: '<b>Ships &amp; shops</b>',
  },
  {
    title: 'Designer',
    company: { name: 'Far Away' },
    location: { name: 'Tokyo' },
    absolute_url: 'https://jobs.example/2',
  },
  { title: 'Design Lead', companyName: 'Anywhere', location: 'Remote', applyUrl: 'https://jobs.example/3' },
  { title: 'Cook', company: 'Inn', location: 'Berlin', url: 'https://jobs.example/4' },
  { title: 'Designer', company: 'No Link', url: 'javascript:alert(1)' },
];
const facts = {
  candidateProfile: { roles: ['Designer'], locations: ['Berlin'], preferences: '', strengths: [] },
};
const NO_MODEL: OperationFailure = { status: 503, error: { message: 'No model.' } };
const signal = new AbortController().signal;

/** One address with jobs, and one without. */
async function serveLists(listed: readonly object[] = LISTED) {
  const server = createServer(({ url }, response) => {
    if (url !== '/jobs') response.statusCode = 404;
    response.end(JSON.stringify(url === '/jobs' ? { data: listed } : {}));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  return { jobs: `http://127.0.0.1:${port}/jobs`, gone: `http://127.0.0.1:${port}/gone` };
}

function research(
  addresses: string,
  thought: Awaited<ReturnType<typeof researchJobs>> = NO_MODEL,
  wishes: object = facts,
) {
  const question = { operation: 'researchJobListingsWithAI', facts: { ...wishes }, signal } as const;
  return researchJobs(question, async () => thought, namedJobLists(addresses));
}

test('lists only jobs that were read somewhere and fit the wishes', async () => {
  const { jobs, gone } = await serveLists();
  const reply = await research(`${jobs} ${gone}`);
  expect(reply).toMatchObject({
    result: {
      ok: true,
      data: {
        jobs: [{ company: 'Acme', applyUrl: 'https://jobs.example/1' }, { company: 'Anywhere' }],
        unresolved: [{ reason: expect.stringContaining('could not be read') }],
      },
    },
  });
  expect(JSON.stringify(reply)).not.toContain('Tokyo');
});

test.each([
  ['Bäcker', ['Bäcker', 'Bäckermeister (m/w/d)']],
  ['Verkäuferin', ['Verkäufer']],
  ['Pfleger', ['Krankenpflegerin']],
  ['看護師', ['看護師募集']],
  ['Art Director', ['Art Director']],
])('the role %s is also found in compounds, after the word itself', async (role, titles) => {
  const others = [
    'Bäckermeister (m/w/d)',
    'Bäcker',
    'Verkäufer',
    'Krankenpflegerin',
    '看護師募集',
    'Partner',
  ];
  const { jobs } = await serveLists(
    [...others, 'Art Director'].map((title, at) => ({
      title,
      company: 'Acme',
      url: `https://jobs.example/${at}`,
    })),
  );
  const reply = await research(jobs, NO_MODEL, { candidateProfile: { roles: [role] } });
  expect(reply).toMatchObject({ result: { data: { jobs: titles.map((title) => ({ title })) } } });
});

test('with a model, gives the jobs that it has chosen', async () => {
  const { jobs } = await serveLists();
  const chosen = { title: 'Design Lead', applyUrl: 'https://jobs.example/3', score: 90 };
  const reply = await research(jobs, { result: { ok: true, data: { jobs: [chosen] } } });
  const sources = [{ title: 'Design Lead', url: 'https://jobs.example/3' }];
  expect(reply).toMatchObject({ result: { data: { jobs: [chosen], sources } } });
});

test('says so when there is nothing to read', async () => {
  const { gone } = await serveLists();
  expect(await research('')).toMatchObject({ status: 503, error: { retryable: false } });
  expect(await research(gone)).toMatchObject({ status: 503, error: { retryable: true } });
});

test('without a model, takes an answer for what was asked, and a résumé at its word', async () => {
  const think = async () => NO_MODEL;
  const interpret = (stage: string) => {
    const question = {
      operation: 'interpretJobSearchTurnWithAI',
      facts: { stage, message: 'Design' },
      signal,
    } as const;
    return interpretTurn(question, think);
  };
  expect(await interpret('preferences')).toMatchObject({ result: { preferences: 'Design' } });
  expect(await interpret('background')).toMatchObject({ result: { experience: 'Design' } });
  expect(await interpret('results')).toBe(NO_MODEL);

  const page = { title: 'Resume', visibleText: '[1] Ada\n[2] Built engines.' };
  const read = (capability: string) =>
    readProfile({ operation: 'extractPageEntitiesWithAI', facts: { capability, page }, signal }, think);
  expect(await read('job_search.profile')).toMatchObject({
    result: { data: { entities: [{ evidence: '[1]' }, { name: 'Built engines.', evidence: '[2]' }] } },
  });
  expect(await read('resume.contact_profile')).toBe(NO_MODEL);
});
