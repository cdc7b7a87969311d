import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

import { findOptionalPeer, npmPeer } from './peer.ts';

type Schemas = Readonly<Record<string, { safeParse(value: unknown): { error?: { issues: unknown[] } } }>>;

const folder = await findOptionalPeer(npmPeer('jira.js', '6.2.0'));

/** Jira Cloud's published schemas, as a client library has them. Undefined where it cannot be had. */
export const jiraSchemas: Schemas | undefined =
  folder && (await import(pathToFileURL(join(folder, 'node_modules/jira.js/dist/cloud/index.js')).href));
