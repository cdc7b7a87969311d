import { CONSENT_EFFECTS } from '#shared/privacy/consent.ts';
import { isSectionId } from '#shared/text/social-sections.ts';
import { choice, flag, list, record, remark, text, told } from './form.ts';
import { asData, guide, type OperationGuides, UnfitReply } from './guide.ts';

export const writingGuides = {
  createContentDocumentWithAI: guide({
    purpose: 'Write the document that the request asks for, from the source alone.',
    form: record({
      title: text,
      body: told(text, 'It is the document without its title, in Markdown.'),
    }),
    examples: [
      {
        given: 'A short post about the launch, from a source that names May.',
        reply: { body: 'Our new kettle comes in **May**.', title: 'Coming in May' },
      },
    ],
    // "Dated tomorrow" is written as a day.
    show: (shown) => ({ ...shown, today: new Date().toDateString() }),
    prose: 'body',
    finish: asData,
  }),
  repurposeSocialContentWithAI: guide({
    purpose: `Turn the blog post into posts for social media, up to three for each channel, in the voice of the brand. Claim
nothing that the blog post does not say.`,
    form: record({
      sections: list(
        record({
          id: told(text, 'Lower case, such as linkedin.'),
          label: text,
          'description?': remark,
          posts: list(
            record({
              angle: text,
              text,
              hashtags: list(text),
              'visual?': record({ required: flag, prompt: text, altText: text }),
            }),
            6,
          ),
        }),
        8,
      ),
    }),
    examples: [
      {
        given: 'A blog post about a kettle that boils in a minute.',
        reply: {
          sections: [
            {
              id: 'linkedin',
              label: 'LinkedIn',
              posts: [
                { angle: 'Speed', text: 'Tea in one minute: meet our new kettle.', hashtags: ['#design'] },
              ],
            },
          ],
        },
      },
    ],
    finish(data) {
      const imagePlan = data.sections.flatMap(({ posts }, sectionIndex) =>
        posts.flatMap(({ visual }, postIndex) =>
          visual?.required && visual.prompt.trim() ? { sectionIndex, postIndex } : [],
        ),
      );
      // The desktop drops a section with any other id, and the places would no longer be the same.
      if (data.sections.some(({ id }) => !isSectionId(id))) {
        throw new UnfitReply('The id of a section must be one word in lower case.');
      }
      return { result: { ok: true, data, imagePlan: imagePlan.slice(0, 6) } };
    },
  }),
  classifyCookieSites: guide({
    purpose: `Decide by the policy, for each site, whether it may set cookies: off when its banner shall stay open or be left
alone, and none when the policy does not say.`,
    form: record({ sites: list(record({ id: text, decision: choice('approve', 'reject', 'off', 'none') })) }),
    examples: [
      {
        given:
          'The policy allows only banks, and leaves shops alone; site s1 is a newspaper, s2 a bank, s3 a shop.',
        reply: {
          sites: [
            { id: 's1', decision: 'reject' },
            { id: 's2', decision: 'approve' },
            { id: 's3', decision: 'off' },
          ],
        },
      },
    ],
    orders: ['policy'],
    finish: asData,
  }),
  chooseCookieConsentControl: guide({
    purpose: `Tell whether this dialog asks for consent to cookies or tracking and, if so, what each of its controls does. List
every control once. Only what refuses everything optional declines, also where it says to go on without accepting.
What merely closes a first notice dismisses it; what leaves a view of settings without saving cancels.`,
    form: record({
      isConsentPrompt: flag,
      controls: list(
        record({
          id: text,
          effect: choice(...CONSENT_EFFECTS),
        }),
      ),
    }),
    examples: [
      {
        given: 'We use cookies, with c1 Accept all and c2 Only necessary.',
        reply: {
          isConsentPrompt: true,
          controls: [
            { id: 'c1', effect: 'accepts' },
            { id: 'c2', effect: 'declines' },
          ],
        },
      },
    ],
    finish: asData,
  }),
  classifyCookieRoles: guide({
    purpose:
      'Tell what each cookie is for, by its name and traits. Leave the role empty unless you are certain.',
    form: record({
      cookies: list(
        record({ name: text, role: choice('functional', 'analytics', 'advertising', 'social', '') }),
      ),
    }),
    examples: [
      {
        given: 'The cookies are session_id and xq7.',
        reply: {
          cookies: [
            { name: 'session_id', role: 'functional' },
            { name: 'xq7', role: '' },
          ],
        },
      },
    ],
    finish: asData,
  }),
  interpretCookieInstruction: guide({
    purpose: `Change the cookie settings as the person says. Give only the members that change, and tell in reply what you did.
protection is how much blockCookies blocks: strict also takes every third-party cookie and social tracking.
answer is for all sites. To leave the banners of one site open say so in policy, a text, beside what current holds there.
When you are not sure what they want, set understood to false and ask. You see only this one message, neither what was said before nor what was changed: never ask for a yes or a single word, but have them say the whole wish again in one sentence, and give them one to use.`,
    form: record({
      understood: flag,
      'enabled?': flag,
      'answer?': choice('off', 'approve', 'reject'),
      'policy?': text,
      'siteRules?': list(record({ host: text, answer: choice('approve', 'reject', 'remove') })),
      'blockCookies?': flag,
      'protection?': choice('standard', 'strict'),
      'cookieExceptions?': list(record({ host: text, allow: flag })),
      reply: text,
    }),
    examples: [
      {
        given: 'Always accept on bank.example.',
        reply: {
          understood: true,
          siteRules: [{ host: 'bank.example', answer: 'approve' }],
          reply: 'I’ll accept cookies on bank.example.',
        },
      },
    ],
    finish: asData,
  }),
} satisfies OperationGuides;
