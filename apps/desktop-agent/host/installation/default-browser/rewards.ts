import { randomUUID } from 'node:crypto';
import { membersOf } from '#shared/checks.ts';
import type { DefaultBrowserRewardsSnapshot, HomeNoticeChange } from '#shared/installation/contract.ts';
import type { RuntimePosts } from '../../bridge/runtime-posts.ts';
import type { DefaultBrowserController } from './default-browser.ts';
import { createHomeNotices, type NoticeStore } from './home-notices.ts';
import { type AllowanceRequest, createBrowserRewardsController } from './rewards-controller.ts';

const ANSWER_LIMIT_MS = 65_000;

/** The rewards as pages see them: how things stand, and what Home may show of it. Nothing runs before it is asked. */
export function createNativeBrowserRewards({
  native,
  request,
  publish,
  ...store
}: NoticeStore & {
  readonly native: DefaultBrowserController;
  readonly request: AllowanceRequest;
  readonly publish: (snapshot: DefaultBrowserRewardsSnapshot) => void;
}) {
  const observerId = randomUUID();
  const notices = createHomeNotices(store);
  let revision = 0;
  let made: ReturnType<typeof createBrowserRewardsController> | undefined;
  const controller = () =>
    (made ??= createBrowserRewardsController({ native, request, changed: publishNext }));

  function projection(): DefaultBrowserRewardsSnapshot {
    const { allowanceBaseline: _, ...state } = controller().state;
    const homePopup = notices.follow(controller().state);
    return Object.freeze({ ...state, observerId, nativeRevision: revision, homePopup });
  }

  function publishNext(): void {
    revision += 1;
    publish(projection());
  }

  return Object.freeze({
    async refresh(force = false) {
      await controller().refresh(force);
      return projection();
    },
    async makeDefault() {
      notices.noteSetup();
      await controller().makeDefault();
      return projection();
    },
    /** True when the notice changed. */
    consumeNotice(input: HomeNoticeChange): boolean {
      const changed = notices.consume(input, controller().state);
      if (changed) publishNext();
      return changed;
    },
    /** Another profile has taken over. */
    invalidate() {
      notices.reset();
      made?.invalidate();
    },
    dispose: () => made?.dispose(),
  });
}

/** Goes through the runtime, which has the account's access and asks this process what is true. */
export function createBrowserAllowanceRequest({
  callRuntimeWithStatus,
}: Pick<RuntimePosts, 'callRuntimeWithStatus'>): AllowanceRequest {
  return async (report) => {
    const body = report && { ...report, expectedAccountId: report.expectedAccountId ?? undefined };
    const answer = await callRuntimeWithStatus('/api/billing/default-browser', body ?? {}, ANSWER_LIMIT_MS);
    if (answer?.status === undefined)
      return { status: 409, body: { ok: false, code: 'RUNTIME_NOT_READY', waiting: true } };
    return { status: answer.status, body: membersOf(answer.body).result ?? answer.body };
  };
}
