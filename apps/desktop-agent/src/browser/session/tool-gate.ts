import { Ajv2020 } from 'ajv/dist/2020.js';
import { type OwnArguments, referencesOf, type ToolArguments } from '#shared/browser/tool-arguments.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { REFERENCE_PATTERN } from './snapshot-text.ts';

/** A tool as the planner is offered it. */
export interface BrowserTool {
  readonly name: string;
  readonly description?: string;
  readonly inputSchema: ToolSchema;
}

export interface ToolSchema {
  type?: string;
  properties?: Record<string, ToolSchema>;
  items?: ToolSchema;
  additionalProperties?: boolean;
  description?: string;
  pattern?: string;
  enum?: readonly string[];
  required?: readonly string[];
  minimum?: number;
  maximum?: number;
}

/** Which tools exist, and with which arguments. */
export interface ToolGate {
  readonly tools: readonly BrowserTool[];
  /** Throws unless the call may reach the page. */
  validate(name: string, args: unknown): void;
}

export type SessionKind = 'task' | 'canvas';

interface Narrowing {
  /** Properties that the tool loses. */
  readonly without?: readonly string[];
  /** Properties that it gets from us. The session carries them out. */
  readonly own?: Readonly<Partial<Record<keyof OwnArguments, ToolSchema>>>;
  readonly limits?: Readonly<Record<string, ToolSchema>>;
  /** Properties of the items of its lists that may be left out, because the session finds them. */
  readonly found?: readonly string[];
  /** Why a call is refused, or false. It does not rely on the schemas, which come from the library. */
  readonly refusal?: (args: ToolArguments) => string | false;
}

const UNSUPPORTED = 'Unsupported browser tool or arguments.';
const LONGEST_WAIT_SECONDS = 2;
const MOST_FIELDS = 20;
const MOST_PRESSES = 50;
const CHARACTER_KEYS = [...'0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ'];
const NAMED_KEYS =
  'Enter Tab Escape ArrowDown ArrowUp ArrowLeft ArrowRight Space Backspace Delete Home End PageUp PageDown'.split(
    ' ',
  );

const REFERENCE: ToolSchema = {
  pattern: REFERENCE_PATTERN,
  description: 'Exact element reference from the latest snapshot. Arbitrary selectors are not supported.',
};

/**
 * The tools that are offered, with their limits. Every other tool of the server is neither offered nor
 * accepted.
 */
const PERMITTED_TOOLS: Record<SessionKind, Readonly<Record<string, Narrowing>>> = {
  task: {
    // Takes a snapshot without what nobody needs. The page is observed after every action, so only the
    // picture is news.
    browser_snapshot: { without: ['boxes', 'target', 'depth'] },
    browser_find: {},
    browser_click: {
      without: ['doubleClick', 'modifiers'],
      own: {
        text: {
          type: 'string',
          description: 'Words inside the target, exactly as they stand there, to click on just these.',
        },
        select: {
          type: 'boolean',
          description:
            'Selects the words of text, or all of the target, as with the pointer. Nothing is clicked.',
        },
      },
      limits: { button: { enum: ['left'] } },
      refusal: ({ modifiers = [], button = 'left', doubleClick = false }) =>
        (modifiers.length > 0 || button !== 'left' || doubleClick) &&
        'Only a single primary click is allowed.',
    },
    // Types, but presses no Enter. That is an action of its own, reviewed against the page as it is then.
    // Typed key by key, a line break is Enter.
    browser_type: {
      without: ['submit'],
      refusal: ({ slowly = false, text = '' }) => slowly && /[\r\n]/.test(text) && UNSUPPORTED,
    },
    browser_fill_form: {
      found: ['name', 'type'],
      refusal: ({ fields = [] }) =>
        (fields.length === 0 || fields.length > MOST_FIELDS) && 'Invalid browser field count.',
    },
    browser_select_option: {},
    browser_hover: {},
    browser_drag: {},
    browser_navigate: {
      refusal: ({ url }) => !parseWebUrl(url) && 'Only HTTP browser navigation is allowed.',
    },
    browser_wait_for: {
      limits: { time: { maximum: LONGEST_WAIT_SECONDS } },
      refusal: ({ time = 0 }) => time > LONGEST_WAIT_SECONDS && 'Browser waits are limited to two seconds.',
    },
    browser_handle_dialog: {},
    browser_press_key: {
      limits: { key: { enum: [...NAMED_KEYS, ...CHARACTER_KEYS] } },
      own: {
        times: {
          type: 'integer',
          minimum: 1,
          maximum: MOST_PRESSES,
          description: 'How often to press it, one after the other.',
        },
      },
      refusal: ({ key, times = 1 }) => key === 'Enter' && times > 1 && UNSUPPORTED,
    },
    browser_mouse_click_xy: {},
  },
  canvas: {
    browser_mouse_click_xy: {},
    browser_press_key: { limits: { key: { enum: CHARACTER_KEYS } } },
  },
};

// What checks arguments by their schemas. To check the schemas themselves would take longer than all else
// before the first action.
const ajv = new Ajv2020({ strict: false, meta: false, validateSchema: false });

export function createToolGate(listed: readonly BrowserTool[], kind: SessionKind): ToolGate {
  const permitted = PERMITTED_TOOLS[kind];
  const tools = listed.flatMap(({ name, description, inputSchema }) => {
    const narrowing = permitted[name];
    return narrowing ? [{ name, description, inputSchema: narrowed(inputSchema, narrowing) }] : [];
  });

  function validate(name: string, args: unknown): void {
    const tool = tools.find((offered) => offered.name === name);
    // Each schema is compiled when it is first needed, and kept.
    if (!tool || !ajv.validate<ToolArguments>(tool.inputSchema, args)) throw new Error(UNSUPPORTED);
    if (Object.hasOwn(args, 'filename')) throw new Error('Browser file output is not allowed.');
    if (!referencesOf(args).every((reference) => reference.match(REFERENCE_PATTERN))) {
      throw new Error('Use an exact reference from the current snapshot.');
    }
    const refusal = permitted[name]?.refusal?.(args);
    if (refusal) throw new Error(refusal);
  }

  return Object.freeze({ tools, validate });
}

/**
 * The schema of a tool with our limits. A property that was taken out stays out only because unknown ones are
 * refused.
 */
function narrowed(schema: ToolSchema, narrowing: Narrowing): ToolSchema {
  const { without = [], limits = {}, own = {}, found = [] } = narrowing;
  const all: typeof limits = { target: REFERENCE, startTarget: REFERENCE, endTarget: REFERENCE, ...limits };
  const properties = Object.entries(schema.properties ?? {})
    .filter(([name]) => name !== 'filename' && !without.includes(name))
    .map(([name, property]) => {
      const items = property.items?.properties && {
        items: withOptional(narrowed(property.items, {}), found),
      };
      return [name, { ...property, ...items, ...all[name] }];
    });
  return {
    ...schema,
    properties: { ...Object.fromEntries(properties), ...own },
    additionalProperties: false,
  };
}

function withOptional(schema: ToolSchema, names: readonly string[]): ToolSchema {
  return { ...schema, required: schema.required?.filter((name) => !names.includes(name)) };
}
