// Runs the consent agent's scripts in every frame of a page: many banners live in one.
import type { Frame, PageView } from '#shell/types/index.ts';
import type { SignInJourneys } from '../../sign-in/journeys.ts';
import {
  actOnPrompt,
  cleanUp,
  exemptFrame,
  type PromptAction,
  releaseQuarantine,
} from './act-on-prompt.in-page.ts';
import { type FoundPrompt, findPrompts } from './find-prompts.in-page.ts';
import { installQuarantine } from './quarantine.in-page.ts';

const FRAME_TIMEOUT_MS = 1_500;
const MAX_CANDIDATES = 4;

export interface PromptSearch {
  readonly prompts: readonly FoundPrompt[];
  /** Every frame answered. */
  readonly complete: boolean;
}

/**
 * The frames in which consent is looked for. Nothing runs in a document in which the person signs in, except what takes
 * our own traces away.
 */
export interface ConsentFrames {
  findPrompts(view: PageView): Promise<PromptSearch>;
  /** Presses a control, or hides a prompt, in whichever frame has it. */
  act(view: PageView, action: PromptAction, id: string): Promise<boolean>;
  quarantine(view: PageView): Promise<void>;
  release(view: PageView): Promise<void>;
  cleanUp(view: PageView): Promise<void>;
}

export function createConsentFrames(
  signIns: Pick<SignInJourneys, 'protectsDocument' | 'origins'>,
  timeoutMs = FRAME_TIMEOUT_MS,
): ConsentFrames {
  const isProtected = (frame: Frame) => signIns.protectsDocument(frame.view, frame.url, frame);

  function scriptable({ frames }: PageView): readonly Frame[] {
    return frames.filter((frame) => !frame.parent || /^(https?:|about:srcdoc$)/.test(frame.url));
  }
  /** The frames to look into. None when the page itself is a sign-in. */
  function open(view: PageView): readonly Frame[] {
    return isProtected(view.mainFrame) ? [] : scriptable(view).filter((frame) => !isProtected(frame));
  }

  /** How long a frame may take. A busy one must not hold up the page's own banner. */
  const limitOf = (frame: Frame) => (frame.parent ? { timeoutMs } : {});

  /** Runs something in one frame after the other; a child that fails is passed over. */
  async function inEach(frames: readonly Frame[], run: (frame: Frame) => Promise<unknown>): Promise<void> {
    for (const frame of frames) {
      const done = run(frame);
      await (frame.parent ? done.catch(() => {}) : done);
    }
  }

  async function search(view: PageView): Promise<PromptSearch> {
    const frames = open(view);
    const prompts: FoundPrompt[] = [];
    let complete = true;
    for (const frame of frames) {
      const place = view.frames.indexOf(frame);
      const limit = frames.length > 1 ? { timeoutMs } : {};
      const found = await frame
        .call(findPrompts, [frame.parent ? `f${place}` : ''], limit)
        .catch(() => undefined);
      prompts.push(...(found ?? []));
      complete &&= found !== undefined;
    }
    return { prompts: prompts.slice(0, MAX_CANDIDATES), complete };
  }

  async function act(view: PageView, action: PromptAction, id: string): Promise<boolean> {
    for (const frame of open(view)) {
      const done = frame.call(actOnPrompt, [action, id], limitOf(frame));
      if (!(await (frame.parent ? done.catch(() => false) : done))) continue;
      const { parent } = frame;
      if (action === 'exempt' && parent)
        await parent.call(exemptFrame, [frame.url], { timeoutMs }).catch(() => {});
      return true;
    }
    return false;
  }

  return Object.freeze({
    findPrompts: search,
    act,
    quarantine(view) {
      const frames = open(view);
      const signingIn = view.frames.filter(isProtected).map(({ url }) => URL.parse(url)?.origin ?? '');
      const origins = [...new Set([...signingIn, ...signIns.origins(view)])];
      return inEach(frames, (frame) => frame.call(installQuarantine, [origins], limitOf(frame)));
    },
    release: (view) => inEach(scriptable(view), (frame) => frame.call(releaseQuarantine, [], limitOf(frame))),
    cleanUp: (view) => inEach(scriptable(view), (frame) => frame.call(cleanUp, [], limitOf(frame))),
  } satisfies ConsentFrames);
}
