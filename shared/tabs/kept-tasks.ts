import * as v from 'valibot';

/** A conversation in a window's strip. Only the window's page knows of it; this lets it stand there again later. */
const KeptTask = v.object({
  id: v.string(),
  title: v.string(),
  spaceId: v.nullable(v.string()),
  minimized: v.boolean(),
  /** In the strip of its Space, not counting Home: it may be closed, and stands in front after a start. */
  place: v.number(),
  /** The tab before it there. After a start the strip also has the tabs of other windows, until those are back. */
  after: v.optional(v.string(), ''),
  /** The next one there that is no conversation. */
  before: v.optional(v.string(), ''),
  /** Its Space shows it when the person comes back there. */
  isShownFirst: v.optional(v.boolean(), false),
  isOnScreen: v.optional(v.boolean(), false),
});
export type KeptTask = v.InferOutput<typeof KeptTask>;

/** The conversations of all windows, by the windows' keys: each page writes only its own. */
const KeptTasks = v.record(v.string(), v.array(KeptTask));
export type KeptTasks = v.InferOutput<typeof KeptTasks>;

/** What the preference `openTaskTabs` holds. */
export function readKeptTasks(text: string | null): KeptTasks {
  try {
    return v.parse(KeptTasks, JSON.parse(text || '{}'));
  } catch {
    return {};
  }
}
