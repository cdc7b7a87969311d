import { isRecord, type JsonRecord, listOf } from '../checks.ts';

/** The outputs that a step's input may refer to, by id. */
export type StepOutputs = Readonly<Record<string, unknown>>;

export interface ReferenceScope {
  /** Steps that the input's own step waits for. */
  dependencies?: readonly string[];
  /** Outputs that an earlier, finished part of the task left behind. */
  availableOutputIds?: readonly string[];
}

/** The steps whose outputs a step's input refers to, in the order they appear. */
export function referencedTaskPlanStepIds(value: unknown): string[] {
  const references = textsIn(value).flatMap(referencesIn);
  return [...new Set(references.filter(({ completed }) => !completed).map(({ id }) => id))];
}

/** What is wrong with the first invalid reference of a step's input, or null. */
export function taskPlanReferenceError(value: unknown, scope: ReferenceScope = {}): string | null {
  for (const text of textsIn(value)) {
    const references = referencesIn(text);
    if (references.length === 0 && /\$(?:steps|completedOutputs)(?:\.|$)/.test(text)) {
      return 'Invalid task output reference.';
    }
    for (const reference of references) {
      const error = referenceError(reference, scope);
      if (error) return error;
    }
  }
  return null;
}

/** The step's input with every reference replaced by what it refers to. */
export function resolveTaskPlanReferences(
  value: unknown,
  outputs: StepOutputs,
  completedOutputs: StepOutputs = {},
): unknown {
  const resolve = (item: unknown): unknown => {
    if (typeof item === 'string') return resolveText(item, outputs, completedOutputs);
    if (Array.isArray(item)) return item.map(resolve);
    if (!isRecord(item)) return item;
    return Object.fromEntries(Object.entries(item).map(([key, member]) => [key, resolve(member)]));
  };
  return resolve(value);
}

/** A text without its references, for people, who know of none. */
export const withoutReferences = (text: string): string => text.replace(REFERENCE, '…');

interface Reference {
  /** As it stands in the text. */
  source: string;
  completed: boolean;
  id: string;
  path: Segment[];
  /** An opening bracket follows, so an index was meant that isn't one. */
  broken: boolean;
}

type Segment = { field: string } | { index: string };

const REFERENCE =
  /\$(?:steps\.([A-Za-z][\w-]{0,63})\.output|completedOutputs\.([A-Za-z][\w-]{0,63}))((?:\.[\w-]+|\[\d+\])*)(?=(\[)?)/g;

function referencesIn(text: string): Reference[] {
  return [...text.matchAll(REFERENCE)].map(toReference);
}

function toReference([source, step, completed, path = '', bracket]: readonly (
  | string
  | undefined
)[]): Reference {
  return {
    source: source ?? '',
    completed: step === undefined,
    id: step ?? completed ?? '',
    path: [...path.matchAll(/\.([\w-]+)|\[(\d+)\]/g)].map(([, field, index = '']) =>
      field === undefined ? { index } : { field },
    ),
    broken: bracket !== undefined,
  };
}

function referenceError(reference: Reference, scope: ReferenceScope): string | null {
  const { completed, id, path, broken } = reference;
  if (broken) return 'Invalid task output index.';
  const refused = path.find(isRefused);
  if (refused) return 'field' in refused ? 'Invalid task output field.' : 'Invalid task output index.';
  if (completed) {
    if (scope.availableOutputIds?.includes(id)) return null;
    return `Completed output is unavailable in this continuation: ${id}.`;
  }
  return scope.dependencies?.includes(id) ? null : `Output reference lacks a declared dependency: ${id}.`;
}

function isRefused(segment: Segment): boolean {
  if ('field' in segment) return ['__proto__', 'prototype', 'constructor'].includes(segment.field);
  const position = Number(segment.index);
  return !Number.isSafeInteger(position) || String(position) !== segment.index;
}

function resolveText(text: string, outputs: StepOutputs, completedOutputs: StepOutputs): unknown {
  const references = referencesIn(text);
  if (references.some(({ broken }) => broken)) throw new Error('Invalid task output index.');
  const read = (reference: Reference) =>
    referencedValue(reference, reference.completed ? completedOutputs : outputs);
  const [first] = references;
  if (first?.source === text) return structuredClone(read(first));
  return text.replace(REFERENCE, (...match) => {
    const value = read(toReference(match));
    return typeof value === 'string' ? value : JSON.stringify(value);
  });
}

function referencedValue({ id, path }: Reference, store: StepOutputs): unknown {
  if (!Object.hasOwn(store, id)) throw new Error('Task output is unavailable.');
  if (path.some(isRefused)) throw new Error('Invalid task output reference.');
  const value = path.reduce(memberAt, store[id]);
  if (value === null || value === undefined) throw new Error('Task output value is unavailable.');
  return value;
}

function memberAt(value: unknown, segment: Segment): unknown {
  if ('index' in segment) {
    const position = Number(segment.index);
    if (position >= listOf(value).length) throw new Error('Task output index is unavailable.');
    return listOf(value)[position];
  }
  if (typeof value !== 'object' || value === null || !Object.hasOwn(value, segment.field)) {
    throw new Error('Task output field is unavailable.');
  }
  return (value as JsonRecord)[segment.field];
}

/** Every text inside JSON data, in order. Keys are no texts. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
