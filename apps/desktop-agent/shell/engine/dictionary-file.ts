// Writes a Hunspell dictionary in the one form that the engine reads: its affix rules as texts, its words as a tree.
import { createHash } from 'node:crypto';

const VERSION = 2;
const HEADER_BYTES = 32;
const LEAF_WITH_REST = 0x40;
const TABLE = 0xc2;
const TABLE_WITH_END = 0xc3;

/**
 * A word and its group of affixes. The word has one character for each of its bytes. Groups of affixes count
 * from 1.
 */
type Entry = readonly [word: string, group: number];

export function dictionaryFile(affixFile: string, wordFile: string): Buffer {
  const flagsByWord = new Map<string, string>();
  for (const line of wordFile.trim().split('\n').slice(1)) {
    const [word = '', flags = ''] = Buffer.from(line.trim()).toString('latin1').split('/');
    flagsByWord.set(word, (flagsByWord.get(word) ?? '') + flags);
  }
  const groups = [...new Set(flagsByWord.values())].filter(Boolean);
  const numbers = new Map(groups.map((flags, index) => [flags, index + 1]));
  const entries = [...flagsByWord].map(([word, flags]): Entry => [word, numbers.get(flags) ?? 0]);
  const rules = (affixFile.match(/^[PS]FX .*/gm) ?? []).map((rule) => rule.trim().replaceAll(/\s+/g, ' '));

  // The last two, replacements and further commands, serve only suggestions.
  const lists = [[groups.length, ...groups].map((value) => `AF ${value}`), rules, [], []].map((lines) =>
    Buffer.from(`${lines.map((line) => `${line}\0`).join('')}\0`),
  );
  const places = Buffer.alloc(4 * lists.length);
  let end = HEADER_BYTES + places.length;
  for (const [index, list] of lists.entries()) {
    places.writeUInt32LE(end, 4 * index);
    end += list.length;
  }
  const body = Buffer.concat([places, ...lists, wordTree(entries, end)]);

  const header = Buffer.alloc(HEADER_BYTES);
  header.write('BDic');
  header.writeUInt16LE(VERSION, 4);
  header.writeUInt32LE(HEADER_BYTES, 8);
  header.writeUInt32LE(end, 12);
  createHash('md5').update(body).digest().copy(header, 16);
  return Buffer.concat([header, body]);
}

/**
 * Writes the words as the tree in which the engine looks them up. A node is the rest of one word, or a table
 * of where in the file each next letter leads.
 */
function wordTree(all: readonly Entry[], start: number): Buffer {
  const nodes: Buffer[] = [];
  let end = start;

  function add(node: Buffer): number {
    nodes.push(node);
    end += node.length;
    return end - node.length;
  }

  function addLeaf([word, group]: Entry, depth: number): number {
    const rest = word.slice(depth);
    const head = String.fromCharCode((rest ? LEAF_WITH_REST : 0) | (group >> 8), group & 0xff);
    return add(Buffer.from(rest ? `${head}${rest}\0` : head, 'latin1'));
  }

  function addNode(entries: readonly Entry[], depth: number): number {
    if (entries[0] && entries.length === 1) return addLeaf(entries[0], depth);
    const branches = Map.groupBy(entries, ([word]) => word.charCodeAt(depth) || 0);
    const letters = [...branches.keys()].filter(Boolean);
    const first = Math.min(...letters);
    const size = Math.max(...letters) - first + 1;
    const ends = branches.has(0) ? 1 : 0;
    const table = Buffer.alloc(3 + 4 * (ends + size));
    table.set([ends ? TABLE_WITH_END : TABLE, first, size]);
    const place = add(table);
    for (const [letter, branch] of branches)
      table.writeUInt32LE(addNode(branch, depth + 1), 3 + 4 * (letter && ends + letter - first));
    return place;
  }

  addNode(all, 0);
  return Buffer.concat(nodes);
}
