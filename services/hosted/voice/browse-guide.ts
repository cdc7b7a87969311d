import { listOf, membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { type AutoBrowseContext, SPOKEN_ACTIONS, type SpokenAction } from '#shared/voice/auto-browse.ts';
import { conversationPlan, refusedPlan } from '../ai/conversation-plan.ts';
import { choice, membersNamed, record, text, told } from '../ai/guides/form.ts';
import { guide, UnfitReply } from '../ai/guides/guide.ts';

/** What can be asked for by voice. Recent tasks aren't among the facts, so none can be chosen. */
const { open_recent_task: _, ...spoken } = SPOKEN_ACTIONS;
/** What can be chosen, with what it can't do without. */
const CHOICES = { ...spoken, stop_auto_browse: null };
type Choice = keyof typeof CHOICES;

/** The facts that hold the ids of each kind. */
const LISTS: { readonly [Field in keyof SpokenAction]?: keyof AutoBrowseContext } = {
  tab_id: 'openTabs',
  space_id: 'spaces',
} satisfies Record<Extract<(typeof CHOICES)[Choice], `${string}_id`>, keyof AutoBrowseContext>;

const input = membersNamed<SpokenAction>;

/** Turns a spoken command into one action of the browser. */
export const browseGuide = guide({
  purpose: `The person browses by voice. Choose the one action that the command means:
- open_url: open a website. ${input('url_or_query')}: its address, or words to search for; ${input('page_request')}: what is to be done or found on it, if anything.
- activate_open_tab: go to an open tab. ${input('tab_id')}: from openTabs; page_request as above.
- handoff_to_ask: do, find or answer something on the page that is open. ${input('page_request')}: all of it, in the person's words.
- play_music: play or change music.
- navigate_home, open_recent_tasks: show Home, or the recent tasks.
- open_internal_route: open a page of the application itself. ${input('route')}.
- switch_space: go to another Space. ${input('space_id')}: from spaces.
- stop_auto_browse: stop listening.
An app from savedApps is opened by its url. The words were written down from speech: a name may be misspelt.`,
  form: record({
    'action?': choice(...(Object.keys(CHOICES) as Choice[])),
    'url_or_query?': text,
    'page_request?': text,
    'tab_id?': text,
    'space_id?': text,
    'route?': choice(
      ...(['tasks', 'history', 'downloads', 'preferences', 'account', 'documents', 'agents'] as const),
      ...(['connections', 'automations', 'activity', 'help', 'import', 'insights'] as const),
    ),
    'cannot?': told(text, 'Why none of them fits, said to the person. Only without an action.'),
  }),
  examples: [
    {
      given: '"Find the opening hours on museum dot example."',
      reply: {
        action: 'open_url',
        url_or_query: 'https://museum.example',
        page_request: 'Find the opening hours.',
      },
    },
    { given: '"That’s enough, thanks."', reply: { action: 'stop_auto_browse' } },
    { given: '"Banana."', reply: { cannot: 'I didn’t understand where to go.' } },
  ],
  show: ({ message, openTabs, currentTabId, spaces, savedApps }) => ({
    message,
    openTabs,
    currentTabId,
    spaces,
    savedApps,
  }),
  finish({ action, cannot, url_or_query, page_request, tab_id, space_id, route }, facts) {
    if (!action) return refusedPlan(cannot?.trim() || 'I didn’t understand where to go.');
    const task: SpokenAction = { url_or_query, page_request, tab_id, space_id, route };
    const field = CHOICES[action];
    const list = field && LISTS[field];
    const value = field && textOf(task[field]).trim();
    if (value === '') throw new UnfitReply(`${action} needs ${field}.`);
    if (list && !listOf(facts[list]).some((entry) => textOf(membersOf(entry).id) === value))
      throw new UnfitReply(`${field} must be an id from ${list}.`);
    const data = conversationPlan({
      status: 'ready',
      action,
      task: { ...withoutAbsent(task) },
      effect: 'navigate',
    });
    return { result: { ok: true, data } };
  },
});
