// A consent prompt as the agent knows it: what a page shows, what its controls do, and how to recognise it.
import { createHash } from 'node:crypto';

import type { ConsentEffect, PromptVerdict } from '#shared/privacy/consent.ts';
import type { SiteAnswer } from '#shared/privacy/cookie-settings.ts';
import type { FoundControl, FoundPrompt } from './page/find-prompts.in-page.ts';

/**
 * The controls that give each answer. An acceptance never stands in for a refusal, and neither settings nor a
 * policy is an answer.
 */
const ANSWERING: Readonly<Record<SiteAnswer, readonly ConsentEffect[]>> = {
  approve: ['accepts'],
  reject: ['declines', 'dismisses'],
};

/** The control that gives the answer, if the prompt has one. */
export function pickControl(
  answer: SiteAnswer,
  prompt: FoundPrompt,
  verdict: PromptVerdict,
): FoundControl | undefined {
  for (const effect of ANSWERING[answer]) {
    const control = controlWith(prompt, verdict, effect);
    if (control) return control;
  }
  return undefined;
}

export function controlWith(
  { controls }: FoundPrompt,
  verdict: PromptVerdict,
  effect: ConsentEffect,
): FoundControl | undefined {
  return controls.find(({ id }) => effectOf(verdict, id) === effect);
}

export function effectOf({ controls }: PromptVerdict, id: string): ConsentEffect | undefined {
  return controls.find((control) => control.id === id)?.effect;
}

export function signatureOf({ role, text, hint }: FoundControl): string {
  return `${role}|${text || hint || ''}`;
}

/** Names the prompt by its controls. A switch counts by its place: its label tends to tell how it stands. */
export function promptKey({ controls }: FoundPrompt): string {
  return controls.map((control) => (control.state ? 'switch' : signatureOf(control))).join('\n');
}

/** Names it by its words, too: another dialog may carry the same buttons. */
export function contextOf(prompt: FoundPrompt): string {
  const words = prompt.dialogText.replace(/\s+/g, ' ').trim().toLowerCase();
  return createHash('sha1')
    .update(`${promptKey(prompt)}\n${words}`)
    .digest('hex')
    .slice(0, 16);
}

/** What is remembered of a control that answered a prompt. */
export function answerSignature(prompt: FoundPrompt, control: FoundControl): string {
  return `${contextOf(prompt)}|${signatureOf(control)}`;
}
