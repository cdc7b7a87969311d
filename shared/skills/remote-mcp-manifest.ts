import { isRecord, type JsonRecord, withoutAbsent } from '../checks.ts';
import { boundedText, boundedTexts, identifier, identifiers } from './package-values.ts';

/** A server of tools that was reviewed, so that everybody can connect to it. */
export interface RemoteMcpManifest {
  readonly id: string;
  readonly label: string;
  readonly endpoint: string;
  readonly websiteUrl: string | null;
  /** The tool that sets the connection up. */
  readonly setupTool: string | null;
  readonly readOnlyTools: readonly string[];
  readonly reviewedCapabilities?: { readonly resourceDiscovery: ResourceListing };
  readonly financial: boolean;
}

/** How to list what the person has at the service, so that the desktop can offer it. */
export interface ResourceListing {
  readonly resourceType: string;
  readonly tool: string;
  readonly readOnly: true;
  readonly arguments: JsonRecord;
  /** Paths into the tool's result. */
  readonly contextFields: readonly string[];
  readonly bindingFields?: readonly string[];
}

export function validateRemoteMcpManifest(value: unknown): RemoteMcpManifest {
  if (!isRecord(value)) throw new Error('Remote MCP manifest is invalid.');

  // The first fault names the refusal, so the fields are read in a fixed order.
  const id = identifier(value.id, 'Remote MCP id');
  const endpoint = publicHttpsUrl(value.endpoint, 'Remote MCP endpoint');
  const websiteUrl = value.websiteUrl ? publicHttpsUrl(value.websiteUrl, 'Remote MCP website') : null;
  const readOnlyTools = identifiers(value.readOnlyTools ?? [], 80, 'read-only tool');
  const reviewedCapabilities =
    value.reviewedCapabilities === undefined
      ? undefined
      : validateCapabilities(value.reviewedCapabilities, readOnlyTools);
  const label = boundedText(value.label, 80, 'Remote MCP label');
  const setupTool = value.setupTool ? identifier(value.setupTool, 'Remote MCP setup tool') : null;

  return withoutAbsent({
    id,
    label,
    endpoint,
    websiteUrl,
    setupTool,
    readOnlyTools,
    reviewedCapabilities,
    financial: value.financial === true,
  });
}

function validateCapabilities(
  value: unknown,
  readOnlyTools: readonly string[],
): { resourceDiscovery: ResourceListing } {
  if (!isRecord(value) || !isRecord(value.resourceDiscovery)) {
    throw new Error('Remote MCP reviewed capabilities are invalid.');
  }
  const discovery = value.resourceDiscovery;
  const tool = identifier(discovery.tool, 'Remote MCP resource discovery tool');
  if (!readOnlyTools.includes(tool)) {
    throw new Error('Remote MCP resource discovery tool must be reviewed as read-only.');
  }
  if (!isRecord(discovery.arguments)) {
    throw new Error('Remote MCP resource discovery arguments are invalid.');
  }
  const contextFields = boundedTexts(discovery.contextFields, 20, 160, 'resource context field');
  const bindingFields = boundedTexts(discovery.bindingFields ?? [], 20, 160, 'resource binding field');
  if (contextFields.length === 0) {
    throw new Error('Remote MCP resource discovery context fields are required.');
  }
  if (![...contextFields, ...bindingFields].every(isResultPath)) {
    throw new Error('Remote MCP resource discovery context field is invalid.');
  }
  const resourceDiscovery = withoutAbsent({
    resourceType: boundedText(discovery.resourceType, 80, 'Remote MCP resource type'),
    tool,
    readOnly: true as const,
    arguments: JSON.parse(JSON.stringify(discovery.arguments)),
    contextFields,
    bindingFields: bindingFields.length > 0 ? bindingFields : undefined,
  });
  return { resourceDiscovery };
}

function isResultPath(text: string): boolean {
  return /^[a-z_][a-z0-9_.-]*$/i.test(text) && !['__proto__', 'constructor', 'prototype'].includes(text);
}

/** An encrypted address on the internet. Credentials in it are dropped: the person signs in for themselves. */
function publicHttpsUrl(value: unknown, label: string): string {
  const url = URL.parse(String(value));
  if (!url) throw new Error(`${label} must be a valid HTTPS URL.`);
  // One dot may end every host name, also those of this computer.
  const host = url.hostname.replace(/\.$/, '');
  if (url.protocol !== 'https:' || !host.includes('.') || /^\d+(\.\d+){3}$/.test(host)) {
    throw new Error(`${label} must use a public HTTPS host.`);
  }
  url.username = '';
  url.password = '';
  url.hash = '';
  return url.href;
}
