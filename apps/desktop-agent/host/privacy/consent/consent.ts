// Puts the consent agents together: one for the tabs of the profile, and one with a memory of its own for each private
// partition.
import { pause } from '#common/schedule.ts';
import type { Partitions } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import type { TabEvents } from '../../tabs/contract.ts';
import type { CookieDecisions } from '../cookies/cookie-controls.ts';
import type { ProtectionNotice } from '../insight/protection-notice.ts';
import type { SignInJourneys } from '../sign-in/journeys.ts';
import { type CookieAgent, createCookieAgent } from './agent/agent.ts';
import { settleAnswerCookies } from './agent/answer-cookies.ts';
import type { ChooseControl } from './memory/prompt-verdicts.ts';
import { type CookieAgentRecords, createCookieAgentRecords } from './memory/records.ts';
import { createConsentFrames } from './page/frames.ts';

export interface Consent {
  /** Answers prompts in the tabs of one bus from now on. */
  watch(tabEvents: TabEvents, privatePartition?: string): void;
  memoryOf(partition: string): CookieAgentRecords;
  /** Forgets a private partition. */
  forget(partition: string): void;
}

export function createConsent(parts: {
  readonly controls: CookieDecisions;
  readonly signIns: SignInJourneys;
  readonly notice: ProtectionNotice;
  readonly partitions: Pick<Partitions, 'get'>;
  readonly chooseControl: ChooseControl;
  /** Of the profile that is open. */
  readonly profileRecords: () => CookieAgentRecords;
  readonly wait?: (ms: number) => Promise<void>;
}): Consent {
  const { controls, signIns, notice, wait = pause } = parts;
  const frames = createConsentFrames(signIns);
  const privates = new Map<string, { readonly agent: CookieAgent; readonly records: CookieAgentRecords }>();
  const memoryOf = (partition: string) => privates.get(partition)?.records ?? parts.profileRecords();
  const trace = (step: string, detail: object = {}) =>
    hostLog.detail(`Cookie banner: ${step} ${JSON.stringify(detail)}`);

  const createAgent = (tabEvents: TabEvents, records: () => CookieAgentRecords) =>
    createCookieAgent({
      controls,
      records,
      frames,
      tabEvents,
      chooseControl: parts.chooseControl,
      isAuthenticationPage: ({ view }) => signIns.protectsDocument(view, view.state.url),
      onAuthenticationChange: signIns.onChange,
      wait,
      onAnswered: notice.answered,
      onFinished: notice.finished,
      async settleCookies(partition, pageHost) {
        const { cookies } = parts.partitions.get(partition);
        const judged = await settleAnswerCookies({ cookies, pageHost, records: records(), controls });
        if (judged) trace('cookies_judged', judged);
      },
      trace,
    });

  return Object.freeze({
    memoryOf,
    watch(tabEvents, privatePartition) {
      if (!privatePartition) return void createAgent(tabEvents, parts.profileRecords);
      const records = createCookieAgentRecords();
      privates.set(privatePartition, { records, agent: createAgent(tabEvents, () => records) });
    },
    forget(partition) {
      privates.get(partition)?.agent.dispose();
      privates.delete(partition);
    },
  } satisfies Consent);
}
