// Consent prompts without a language model: judged by the labels of their controls, where those leave no doubt.

import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ConsentEffect } from '#shared/privacy/consent.ts';
import type { AreaAnswer } from '../ai/operation.ts';

const COOKIES =
  /\bcookies?\b|\bgdpr\b|\btracking technolog|datenschutz|traceurs|withdraw your consent|process (?:your )?personal (?:data|information)/i;

/** Whole labels, in the order in which they are tried. */
const LABELS: readonly (readonly [ConsentEffect, RegExp])[] = [
  [
    'declines',
    /^(?:(?:reject|decline|refuse|deny|disagree)(?: (?:to )?(?:all|optional|non-?essential|cookies|and close))*|i (?:decline|refuse|do not accept|disagree)|(?:accept |allow |use )?(?:strictly )?(?:necessary|essential|required)(?: cookies)? only|only (?:strictly )?(?:necessary|essential|required)(?: cookies)?|(?:accept|allow|use) only (?:strictly )?(?:necessary|essential|required)(?: cookies)?|continue without accepting|alle(?:s)? ablehnen|ablehnen|nur notwendige(?: cookies)?|(?:tout )?refuser(?: tout)?|continuer sans accepter|rechazar(?: todo| todas)?|rifiuta(?: tutt[oi])?|alles weigeren|weigeren)$/,
  ],
  [
    'accepts',
    /^(?:(?:ok, )?(?:accept|allow|agree|consent)(?: (?:to )?(?:all|cookies|and (?:close|continue)))*|i (?:accept|agree)|yes,? i agree|that's ok|got it|alle(?:s)? akzeptieren|akzeptieren|(?:tout )?accepter(?: tout)?|aceptar(?: todo| todas)?|accetta(?: tutt[oi])?|alles accepteren|accepteren)$/,
  ],
  [
    'saves_choices',
    /^(?:(?:save|confirm)(?: (?:my|preferences|settings|choices|selection|current|and (?:close|exit)))*|accept selected|allow selection|auswahl speichern)$/,
  ],
  [
    'opens_settings',
    /^(?:(?:manage|customi[sz]e|change|show|cookie|more|privacy)(?: (?:my|individual|cookies?|preferences|settings|options|choices))+|customi[sz]e|personali[sz]e|(?:cookie )?settings|preferences|let me choose\.*|einstellungen|personnaliser|configurar)$/,
  ],
  [
    'policy_link',
    /^(?:read (?:our |the )?)?(?:privacy|cookie|data protection) (?:policy|notice|statement)$|^(?:learn|read|find out) more$|^imprint$/,
  ],
  ['cancels', /^(?:cancel|back|close(?: (?:modal|preferences|dialog))?|abbrechen)$/],
  ['dismisses', /^(?:[×✕x]|dismiss|not now)$/],
];
const REQUIRED = /\b(?:strictly )?necessary\b|\bessential\b|\brequired\b/i;
/** The effects that make a prompt one for consent. */
const ANSWERS: readonly ConsentEffect[] = ['declines', 'accepts', 'saves_choices'];

/** The model's answer, if there is one. */
export const judgeConsentPrompt: AreaAnswer<'chooseCookieConsentControl'> = async (question, think) => {
  const thought = await think(question);
  if ('result' in thought) return thought;
  const { dialogText, controls } = membersOf(question.facts);
  const judged = listOf(controls).map((control) => {
    const { id, text, hint, state } = membersOf(control);
    return {
      id: textOf(id),
      effect: state ? switchEffect(textOf(text), state) : effectOf(textOf(text) || textOf(hint)),
    };
  });
  const isAnswerable = judged.some(({ effect }) => ANSWERS.includes(effect));
  // Nothing is certain of a prompt in a language that we don't know, or of one that speaks of something else.
  if (!COOKIES.test(textOf(dialogText)) || !isAnswerable) return thought;
  return { result: { ok: true, data: { isConsentPrompt: true, controls: judged } } };
};

function effectOf(label: string): ConsentEffect {
  const plain = label
    .toLowerCase()
    .replaceAll('’', "'")
    // Some name for assistive technology what a button belongs to, or what it opens: "Cookies : Personalize (modal window)".
    .replace(/^cookies ?: */, '')
    .replace(/ *\([^()]*\)$/, '')
    .replace(/[.!…→›]+$/, '')
    .trim();
  return LABELS.find(([, labels]) => labels.test(plain))?.[0] ?? 'other';
}

function switchEffect(label: string, state: unknown): ConsentEffect {
  return state === 'locked' || REQUIRED.test(label) ? 'required_category' : 'optional_category';
}
