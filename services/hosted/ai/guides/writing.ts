import type { AIOperation } from '#shared/ai/operations.ts';
import { choice, flag, list, record, text, told } from './form.ts';
import { asData, type OperationGuide } from './guide.ts';

export const writingGuides = {
  rewriteWritingWithAI: {
    purpose: `Do with the text what action says, and nothing else: keep its language, its meaning and its form unless the facts
ask for others. Write only the text itself, without a word about it.`,
    form: record({ text, 'subject?': told(text, 'Only for format_email.') }),
    finish: asData,
  },
  createContentDocumentWithAI: {
    purpose: 'Write the document that the request asks for, from the source alone.',
    form: record({ title: text, body: told(text, 'Markdown.'), 'excerpt?': text }),
    finish: asData,
  },
  repurposeSocialContentWithAI: {
    purpose: `Turn the blog post into posts for social media, up to three for each channel, in the voice of the brand. Claim
nothing that the blog post does not say.`,
    form: record({
      sections: list(
        record({
          id: told(text, 'Lower case, such as linkedin.'),
          label: text,
          'description?': text,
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
    finish: asData,
  },
  classifyCookieSites: {
    purpose:
      'Decide by the policy, for each site, whether it may set cookies; none when the policy does not say.',
    form: record({ sites: list(record({ id: text, decision: choice('approve', 'reject', 'none') })) }),
    finish: asData,
  },
  chooseCookieConsentControl: {
    purpose: `Tell whether this dialog asks for consent to cookies or tracking and, if so, what each of its controls does. List
every control once.`,
    form: record({
      isConsentPrompt: flag,
      controls: list(
        record({
          id: text,
          effect: choice(
            'declines',
            'dismisses',
            'accepts',
            'opens_settings',
            'policy_link',
            'optional_category',
            'required_category',
            'saves_choices',
            'cancels',
            'other',
          ),
        }),
      ),
    }),
    finish: asData,
  },
  classifyCookieRoles: {
    purpose:
      'Tell what each cookie is for, by its name and traits. Leave the role empty unless you are certain.',
    form: record({
      cookies: list(
        record({ name: text, role: choice('functional', 'analytics', 'advertising', 'social', '') }),
      ),
    }),
    finish: asData,
  },
  interpretCookieInstruction: {
    purpose: `Change the cookie settings as the person says. Give only the members that change, and tell in reply what you did.
When you are not sure what they want, set understood to false and ask.`,
    form: record({
      reply: text,
      understood: flag,
      'enabled?': flag,
      'answer?': choice('off', 'approve', 'reject'),
      'policy?': text,
      'siteRules?': list(record({ host: text, answer: choice('approve', 'reject', 'remove') })),
      'blockCookies?': flag,
      'cookieExceptions?': list(record({ host: text, allow: flag })),
    }),
    finish: asData,
  },
} satisfies Partial<Record<AIOperation, OperationGuide>>;
