// Names that the compiler sees as mere text. One that is mistyped, or forgotten on the other side, does nothing and
// says nothing.

const PAGE = 'apps/desktop-agent/renderer/';
const RUNTIME = 'apps/desktop-agent/src/';
const HOST = 'apps/desktop-agent/host/';
const CONTRACT = /^shared\/[\w-]+\/contract\.ts$/;
const TEST_CODE = /\.test\.tsx?$|\/testing\/|^tests\//;

const IN_PAGE = /\.in-page\.ts$/;
const COMMENT = /\/\*[\s\S]*?\*\/|\/\/.*/g;
const OUTER_VALUE = /^(?:(?:export )?(?:const|let)|import(?! type)) (?:\{ )?(\w+)/gm;

const ROUTE = /^ +'([A-Z]+ (\/[^']*))': \{/gm;

/** Routes of the hosted services, and where the desktop asks them. Their first name tells them from others' routes. */
const HOSTED_ROUTE = /'[A-Z]+ (\/[\w-]+\/v\d\/[^']*)'/g;
const ASKED_ROUTE = /['`}](\/[\w-]+\/v\d\/[^'`$]*(?:\$\{)?)/g;

/** Names of a query that a route reads. What providers send back has its names from them. */
const READ_QUERY = /\b(?:query|queryOf\(request\))\.get(?:All)?\('([\w-]+)'\)/g;

const ASKED_ID =
  /(?:getElementById\(|\b(?:anchor|for|htmlFor|aria-(?:controls|describedby|labelledby|owns))=)['"]([\w-]+)['"]/g;
const TEXT = /['"`]([\w-]+)['"`]/g;
const USED_PROPERTY = /var\((--[\w-]+)/g;
const SET_PROPERTY = /(--[\w-]+)(?:['"`]\]?\s*[:,;]|\s*:)/g;
const ANIMATION = /\banimation: (?!none\b)([\w-]+)/g;
const KEYFRAMES = /@keyframes ([\w-]+)/g;
const CONTROL_CLASS = /(?<=\bclass(?:Name)?="[^"]*)\b(ui-[\w-]+)/g;
const STYLED_CLASS = /\.(ui-[\w-]+)/g;
const SELECTOR = /(?:querySelector(?:All)?|closest|matches)(?:<[^>]*>)?\(\s*['"`]([^'"`]+)['"`]/g;
/** What packages draw has its names from them, and `#no-element` only gives a rule its weight. */
const SELECTED = /(?<=[.#])(?!katex|lucide|no-element)([a-zA-Z][\w-]*)/g;
/** An island is no class, though many a class is called like one. */
const ISLAND = /\bdata-island="[\w-]+"|^ {4}'?[\w-]+'?: (?:when\w+\(|[A-Z]\w+,)/gm;
const NO_SELECTOR = /\/\*[\s\S]*?\*\/|\{[^{}]*\}/g;

const DATA_SELECTED = /(?<=\[data-)([\w-]+)/g;

/** The page composer is there for pages, but none shows it. */
const HOST_EVENT = /^ +('orvan-[\w:-]+'): '(?!composer)(\w+)',$/gm;

/** What the runtime asks or tells the host, apart from what whoever waits for an answer hears. */
const HOST_MESSAGE = /^ +'(orvan-[\w:-]+)': '(?!caller)[\w:-]+',$/gm;

/** A row of the host methods. Some are answered by their name, the others by their channel. */
const HOST_METHOD = /^ {2}(\w+): \{\s+channel: '(orvan-[\w:-]+)'/gm;

/** An action, with the rest of its definition. The types of the page hold it to those that are only spoken. */
const ACTION = /^ {2}(\w+): (?:plannable|internal)\((?!(?:.|\n {3,})*surfaces: AUTO_BROWSE)/gm;
const KEY = /(?:^ +|\{ )(?:async )?(\w+)[:(]/gm;
/** The core of turns and that of skills do these themselves. */
const OF_THE_CORE = new Set(['direct_answer', 'repurpose_social_content', 'unsupported']);

const CONTROLLER_AREA = /\/controller\/.*\barea\.ts$/;
const PARTS = /(?<=^ {2}parts: \{\n(?: {4}.*\n)*) {4}(\w+)(?=[,:(])/gm;

/** Events of our own, which no type knows. */
const OWN_EVENT = /Event(?:Listener)?\('([\w-]+:[\w-]+)'/g;

const FUNCTION = /\bfunction (\w+)/g;
const HANDED_OUT = /^ {2}return (?:Object\.freeze\()?\{[^;]*?\}\)?;/gm;

/** What code or a JSON table waits for: a reason, a code, an action. Most of these are plain text for the compiler. */
const COMPARED = /(?:(?:[!=]== |\bcase )'|^ +"\w+": ")([A-Za-z]\w+)['"]/gm;
const SAID = /\w+(?:\$\{)?/g;
/** Its names have a type there, which says none of them. */
const REASONS = 'shared/turns/reasons.ts';
const REASON = /^ {2}\| '(\w+)'/gm;
/** Only others say these: systems, protocols, services, libraries, and files of earlier versions. */
const OF_OTHERS = new Set(
  `acTL agent_message allOf APPROVAL_EXPIRED att authorization_pending back_forward BR
  CLIENT_HTTP_UNEXPECTED_CONTENT CLOSE code_inline columnheader conditional content_filter create_draft currentTab customer_id
  EEXIST ERA_NEGOTIATION_FAILED ERR_SCRIPT_EXECUTION_TIMEOUT ETIMEDOUT EXDEV extraction_recipe_cache
  file_change fileSystem find_person fulfilled getaddrinfo google_chrome historyDifferentDocument input_required
  insertFromDrop InsufficientScopeError KeyG KeyRelease LAUNCH_ERROR list_invoices list_item_open MEDIA_STATUS OAuthError openai_html openai_web patternProperties
  ProtocolError RECEIVER_STATUS REG_EXPAND_SZ SelectionNotify selectMultiple slow_down SNSS tRNS update_note Valid wayland XkbStateNotify
  WebBookmarkTypeLeaf WebBookmarkTypeList website_url_required workingLocation WRITING_QUOTA_EXCEEDED`.split(
    /\s+/,
  ),
);

/** A text that is a name, or a list of names. Channels have types. */
const NAMES = /['"`](?!orvan-[\w-]+:)([\w:/.#-]+(?: [\w:/.#-]+)*) ?['"`]/g;
/** Within a sentence, too, such as what a model is told of an action. */
const SNAKE_CASE = /\b([a-z]+(?:_[a-z]+)+)\b/g;
/** What the models are told, where `dayOffset` is a name and "YouTube" none. */
const GUIDES = 'services/hosted/ai/guides/';
const TOLD_NAME = /\b([a-z]+(?:_[a-z]+|[A-Z][a-z]+)+)\b/g;
const QUOTED = /'(?:[^'\\\n]|\\.)*'|"(?:[^"\\\n]|\\.)*"|`(?:[^`\\]|\\.)*`/g;
/** Keys of a table, attributes of an element, and members: those of a record from outside have no types. */
const KEYS = /(?<=^ +|[{,] |\s(?=data-)|\w\??\.)(\w[\w-]*)(?:(?<=\.[a-z]\w*)\b|[:=])/gm;
/** What is taken out of a record from outside. It is used again right there, under the same wrong name. */
const TAKEN_OUT = /(?<=\{[^{}]*)\b([a-z]\w*)\b(?=[^{}]*\} = (?:await |membersOf|\w+;))/g;
const WORD = /\w[\w:/-]*\w/g;
const SHORTEST_NAME = 7;
/** They only look like another name. */
const LOOK_ALIKES = new Set(
  `advanced ai_response attrGet batched browser_page_close browser_page_closed checker contentHash contentId
  contentsId credentials_required district exiting explorer findText font/otf font/ttf forking
  GetLayout google_ hanging is-connection is-progress junction markiere mousemove node:v8 objectId onChanged
  onConversationChanged onNewTab orderId organizer overflow-x passwrod pasword pinterest pointerover
  pooling previewMs readBigUInt64BE recent_task_navigation_completed recent_task_navigation_started
  repairedSteps replacing requestor resolveTxt reversed sequencer serverUrl sessionid snapshotMs state_changed
  td_close textLength th_close timeouts tr_close`.split(/\s+/),
);

type Texts = readonly (readonly [file: string, text: string])[];

/** One line for each name that nothing answers to. `sources` holds every text by its path from the project's root. */
export function findUnknownNames(sources: ReadonlyMap<string, string>): string[] {
  const texts = [...sources].filter(([file]) => !TEST_CODE.test(file));
  return [
    ...findLeftBehind(texts),
    ...findUnservedRoutes(texts),
    ...findUnhosted(texts),
    ...findUnaskedQueries(texts),
    ...findUnknownInPage(texts),
    ...findUnlisted(texts),
    ...findLostEvents(texts),
    ...findUnanswered(texts),
    ...findUndone(texts),
    ...findUntaken(texts),
    ...findUnmade(texts),
    ...findUnheard(texts),
    ...findUnsaid(texts),
    ...findMisspelt(texts),
    ...findUntold(texts),
  ];
}

/** Functions that are sent into pages go as text, without what stands around them. */
function findLeftBehind(texts: Texts): string[] {
  const inPage = texts
    .filter(([file]) => IN_PAGE.test(file))
    .map(([file, text]) => [file, text.replaceAll(COMMENT, '')] as const);
  const code = new Map(inPage);
  return namesIn(inPage, OUTER_VALUE)
    .filter(({ file, name }) => {
      const uses = code.get(file)?.match(new RegExp(`(?<!typeof |[\\w.])${name}\\b`, 'g')) ?? [];
      return uses.length > 1;
    })
    .map(({ file, name }) => `${file} uses "${name}" in a function that goes into the page without it.`);
}

/** Routes of contracts that the runtime doesn't name. One may also be served with all others below its folder. */
function findUnservedRoutes(texts: Texts): string[] {
  const runtime = texts.filter(([file]) => file.startsWith(RUNTIME)).map(([, text]) => text);
  const isNamed = (name: string) => runtime.some((text) => text.includes(`'${name}'`));
  return texts
    .filter(([file]) => CONTRACT.test(file))
    .flatMap(([file, text]) =>
      [...text.matchAll(ROUTE)]
        .filter(([, route = '', path = '']) => !isNamed(route) && !isNamed(path.replace(/[^/]*$/, '')))
        .map(([, route]) => `${file} promises "${route}", which no area of the runtime serves.`),
    );
}

function findUnhosted(texts: Texts): string[] {
  const routes = namesIn(
    texts.filter(([file]) => file.startsWith('services/hosted/')),
    HOSTED_ROUTE,
  ).map(({ name }) => name);
  const serviceOf = (path: string) => path.split('/')[1];
  const services = new Set(routes.map(serviceOf));
  const isServed = (path: string) =>
    routes.some((route) =>
      path.endsWith('${')
        ? route.startsWith(path.slice(0, -2))
        : route === path || (route.endsWith('*') && path.startsWith(route.slice(0, -1))),
    );
  return namesIn(
    texts.filter(([file]) => file.startsWith(RUNTIME)),
    ASKED_ROUTE,
  )
    .filter(({ name }) => services.has(serviceOf(name)) && !isServed(name))
    .map(({ file, name }) => `${file} asks "${name}", which no hosted service answers.`);
}

function findUnaskedQueries(texts: Texts): string[] {
  const routes = texts.filter(
    ([file, text]) => file.startsWith(RUNTIME) && text.includes('queryOf(') && !file.includes('/oauth/'),
  );
  const words = new Set(
    texts.flatMap(([file, text]) => (file.startsWith(PAGE) ? (text.match(/[\w-]+/g) ?? []) : [])),
  );
  return namesIn(routes, READ_QUERY)
    .filter(({ name }) => !words.has(name))
    .map(({ file, name }) => `${file} reads "${name}" of a query, which no page sends.`);
}

function findUnknownInPage(texts: Texts): string[] {
  const page = texts.filter(([file]) => file.startsWith(PAGE));
  const styles = page.filter(([file]) => file.endsWith('.css'));
  const uses = (pattern: RegExp) => Map.groupBy(namesIn(page, pattern), ({ name }) => name);
  const [asked, named, properties, animations, styled] = [
    uses(ASKED_ID),
    uses(TEXT),
    uses(SET_PROPERTY),
    uses(KEYFRAMES),
    uses(STYLED_CLASS),
  ];
  const hasElement = (id: string) => (named.get(id)?.length ?? 0) > (asked.get(id)?.length ?? 0);

  const code = texts.filter(([file]) => !file.endsWith('.css'));
  const words = new Set(
    code.flatMap(([file, text]) => {
      // Only the page puts its own names together.
      const word = file.startsWith(PAGE) ? /[\w-]+(?:\$\{)?/g : /[\w-]+/g;
      return text.replaceAll(SELECTOR, '').replaceAll(ISLAND, '').match(word) ?? [];
    }),
  );
  const isWritten = (name: string) => isSaid(words, name, '-');
  const isData = (name: string) =>
    words.has(`data-${name}`) || words.has(name.replace(/-./g, ([, letter = '']) => letter.toUpperCase()));
  const selectors = page.map(([file, text]) => {
    const inCode = () => [...text.matchAll(SELECTOR)].map(([, selector]) => selector).join(' ');
    return [file, file.endsWith('.css') ? text.replaceAll(NO_SELECTOR, '') : inCode()] as const;
  });

  return [
    ...namesIn(page, ASKED_ID).filter(({ name }) => !hasElement(name)),
    ...namesIn(selectors, SELECTED).filter(({ name }) => !isWritten(name)),
    ...namesIn(selectors, DATA_SELECTED).filter(({ name }) => !isData(name)),
    ...namesIn(page, USED_PROPERTY).filter(({ name }) => !properties.has(name)),
    ...namesIn(styles, ANIMATION).filter(({ name }) => !animations.has(name)),
    ...namesIn(page, CONTROL_CLASS).filter(({ name }) => !styled.has(name)),
  ].map(({ file, name }) => `${file} uses "${name}", which stands nowhere else.`);
}

/** What is kept for each profile is opened with it only when the area lists it. */
function findUnlisted(texts: Texts): string[] {
  const keepers = texts.filter(
    ([file, text]) => file.startsWith(HOST) && text.includes('readonly profileMember: ProfileMember;'),
  );
  const areas = Map.groupBy(keepers, ([file]) => file.split('/').slice(0, 4).join('/'));
  return [...areas].flatMap(([folder, kept]) => {
    const [, area = ''] = texts.find(([file]) => file === `${folder}/area.ts`) ?? [];
    const isComplete = area.split('.profileMember').length > kept.length;
    return isComplete ? [] : `${folder}/area.ts leaves out a \`profileMember\` of its ${kept.length}.`;
  });
}

/** The host pushes an event by its channel or by its name. */
function findLostEvents(texts: Texts): string[] {
  const textOf = (room: string) =>
    texts.flatMap(([file, text]) => (file.startsWith(room) ? text : [])).join('\n');
  const [host, heard] = [textOf(HOST), new Set(textOf(PAGE).match(/\bon[A-Z]\w+/g))];
  const file = 'shared/bridge/host-events.ts';
  const table = texts.find(([name]) => name === file)?.[1] ?? '';
  return [...table.matchAll(HOST_EVENT)].flatMap(([, channel = '', name = '']) => {
    const isHeard = heard.has(`on${name.charAt(0).toUpperCase()}${name.slice(1)}`);
    const isPushed = host.includes(channel) || host.includes(`'${name}'`);
    const promise = `${file} promises the event "${name}", which`;
    return [
      ...(isPushed ? [] : [`${promise} the host never pushes.`]),
      ...(isHeard ? [] : [`${promise} no page hears.`]),
    ];
  });
}

function findUnanswered(texts: Texts): string[] {
  const host = texts.flatMap(([file, text]) => (file.startsWith(HOST) ? text : [])).join('\n');
  const messages = texts.filter(([file]) => file === 'shared/processes/messages.ts');
  const methods = texts.filter(([file]) => file === 'shared/bridge/host-methods.ts');
  const rows = methods.flatMap(([file, text]) =>
    Array.from(text.matchAll(HOST_METHOD), ([, name = '', channel = '']) => ({ file, name, channel })),
  );
  return [
    ...namesIn(messages, HOST_MESSAGE).filter(({ name }) => !host.includes(`'${name}'`)),
    ...rows.filter(({ name, channel }) => !host.includes(`'${channel}'`) && !host.includes(`'${name}'`)),
  ].map(({ file, name }) => `${file} promises "${name}", to which the host never answers.`);
}

/** An action without an executor is never offered. */
function findUndone(texts: Texts): string[] {
  const runtime = texts.filter(([file]) => file.startsWith(RUNTIME));
  const done = new Set(namesIn(runtime, KEY).map(({ name }) => name));
  const actions = texts.filter(([file]) => file === 'shared/turns/action-definitions.ts');
  return namesIn(actions, ACTION)
    .filter(({ name }) => !done.has(name) && !OF_THE_CORE.has(name))
    .map(({ file, name }) => `${file} promises "${name}", which no area of the runtime carries out.`);
}

/** A function that a module hands out and nobody takes was to be registered somewhere. */
function findUntaken(texts: Texts): string[] {
  const uses = new Map<string, number>();
  for (const [, text] of texts) {
    for (const [word] of text.matchAll(/\w+/g)) uses.set(word, (uses.get(word) ?? 0) + 1);
  }
  return texts.flatMap(([file, text]) => {
    const handedOut = new Set((text.match(HANDED_OUT) ?? []).join().match(/(?<=[{,]\s*)\w+(?=,|\s*\})/g));
    return namesIn([[file, text]], FUNCTION)
      .filter(({ name }) => uses.get(name) === 2 && handedOut.has(name))
      .map(({ name }) => `${file} hands out "${name}", which nobody takes.`);
  });
}

/** A part of the page's controller is made when it is asked for, or at the start. */
function findUnmade(texts: Texts): string[] {
  const page = texts.filter(([file]) => file.startsWith(PAGE));
  const asked = new Set(page.flatMap(([, text]) => text.match(/\b\w+\b(?!\??:)/g) ?? []));
  const areas = page.filter(([file]) => CONTROLLER_AREA.test(file));
  return namesIn(areas, PARTS)
    .filter(({ name }) => !asked.has(name))
    .map(
      ({ file, name }) => `${file} has the part "${name}", which nobody asks for. If it listens: atStart.`,
    );
}

function findUnheard(texts: Texts): string[] {
  return [...Map.groupBy(namesIn(texts, OWN_EVENT), ({ name }) => name).values()].flatMap(([one, another]) =>
    one && !another ? `${one.file} has an event "${one.name}" to itself.` : [],
  );
}

function findUnsaid(texts: Texts): string[] {
  const reasons = texts.filter(([file]) => file === REASONS);
  const code = texts.filter(([file]) => file !== REASONS);
  const said = new Set(code.flatMap(([, text]) => text.replaceAll(COMPARED, '').match(SAID) ?? []));
  return [...namesIn(code, COMPARED), ...namesIn(reasons, REASON)]
    .filter(({ name }) => !OF_OTHERS.has(name) && !isSaid(said, name, '_'))
    .map(({ file, name }) => `${file} waits for "${name}", which nobody says. If others do: OF_OTHERS.`);
}

/** A model gives what its guide names. Whoever takes that calls it the same. */
function findUntold(texts: Texts): string[] {
  const isGuide = (file: string) => file.startsWith(GUIDES);
  const guides = texts
    .filter(([file]) => isGuide(file))
    .map(([file, text]) => [file, text.replaceAll(COMMENT, '')] as const);
  const code = texts.map(([file, text]) => (isGuide(file) ? text.replaceAll(QUOTED, '') : text));
  const known = new Set(code.flatMap((text) => text.match(/\w+/g) ?? []));
  const told = guides.map(
    ([file, text]) => [file, (text.match(QUOTED) ?? []).join(' ').replaceAll('\\n', ' ')] as const,
  );
  return namesIn(told, TOLD_NAME)
    .filter(({ name }) => !known.has(name) && !OF_OTHERS.has(name))
    .map(({ file, name }) => `${file} tells a model of "${name}", which nobody takes.`);
}

/** A name that stands in a single place, one letter away from another name, is a slip of the pen. */
function findMisspelt(texts: Texts): string[] {
  const uses = new Map<string, string[]>();
  for (const [file, text] of texts) {
    if (file.endsWith('type-test.ts')) continue;
    for (const [word] of text.replaceAll(COMMENT, '').matchAll(WORD)) {
      if (word.length < SHORTEST_NAME - 1) continue;
      const files = uses.get(word);
      if (files) files.push(file);
      else uses.set(word, [file]);
    }
  }
  const inTexts = namesIn(texts, NAMES).flatMap(({ file, name: names }) =>
    names.split(/[ .#]|^\//).flatMap((name, _place, { length }) => {
      const isProse = length > 1 && !/[-_:/]/.test(name);
      return /^[a-z]|^[A-Z_]+$/.test(name) && !isProse ? { file, name } : [];
    }),
  );
  const isLone = ({ name }: { name: string }) => uses.get(name)?.length === 1;
  const isAtHome = ({ name }: { name: string }) => new Set(uses.get(name)).size === 1;
  const lone = [
    ...[...inTexts, ...namesIn(texts, SNAKE_CASE), ...namesIn(texts, KEYS)].filter(isLone),
    ...namesIn(texts, TAKEN_OUT).filter(isAtHome),
  ].filter(({ name }) => name.length >= SHORTEST_NAME && !LOOK_ALIKES.has(name));

  const shortened = Map.groupBy(
    lone.flatMap((one) => withoutLetter(one.name).map((short) => ({ ...one, short }))),
    ({ short }) => short,
  );
  const slips = [...uses.keys()].flatMap((other) =>
    withoutLetter(other)
      .flatMap((short) => shortened.get(short) ?? [])
      .filter(({ name }) => bareName(name) !== bareName(other))
      .map((slip) => ({ ...slip, other })),
  );
  return [...Map.groupBy(slips, ({ name }) => name)].flatMap(([name, [slip]]) =>
    slip ? `${slip.file} says "${name}", others "${slip.other}". If both are right: LOOK_ALIKES.` : [],
  );
}

/** Itself, and with one letter less: two names have one of these in common when a letter is wrong, lost or swapped. */
const withoutLetter = (name: string) => [
  name,
  ...Array.from(name, (_, at) => name.slice(0, at) + name.slice(at + 1)),
];

/** Names that differ by case, joints or number alone are meant to, and so are pairs like "getHours" and "setHours". */
const bareName = (name: string) =>
  name
    .replace(/^[gs]et(?=[A-Z])|[BL]E$/, '')
    .toLowerCase()
    .replaceAll(/[-_:/\d]|s$/g, '');

/** Whether a name is said, as it stands or put together: `is-${tone}`. */
function isSaid(words: ReadonlySet<string>, name: string, joint: '-' | '_'): boolean {
  const starts = [...name.matchAll(new RegExp(joint, 'g'))].map(({ index }) => name.slice(0, index + 1));
  return words.has(name) || starts.some((start) => words.has(`${start}\${`));
}

function namesIn(texts: Texts, pattern: RegExp) {
  return texts.flatMap(([file, text]) =>
    [...text.matchAll(pattern)].map(([, name = '']) => ({ file, name })),
  );
}
