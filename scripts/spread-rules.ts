// Beside a spread the compiler takes any member, also one that the object's type doesn't know: `{ ...one, mispelt: 1 }`.
// So it does in a record that a function only hands back, as `structuredClone({ mispelt: 1 })`, and in one that is added
// to another: `Object.assign(one, { mispelt: 1 })`.
import {
  type Expression,
  isArrayLiteralExpression,
  isBinaryExpression,
  isCallExpression,
  isConditionalExpression,
  isExpressionStatement,
  isIdentifier,
  isObjectLiteralExpression,
  isParenthesizedExpression,
  isPropertyAssignment,
  isShorthandPropertyAssignment,
  isSpreadAssignment,
  type Node,
  type ObjectLiteralExpression,
  type SourceFile,
} from 'typescript/ast';
import { API, type Checker, type Type, TypeFlags } from 'typescript/sync';

/** What they are written for says nothing about their members. */
const OPEN =
  TypeFlags.Any | TypeFlags.Unknown | TypeFlags.Never | TypeFlags.NonPrimitive | TypeFlags.TypeParameter;

const NOT_OURS = /\/node_modules\/|\.test\.tsx?$/;
/** What gives back the record that it is given. */
const HANDS_BACK = /\b(?:structuredClone|freeze|deepFreeze|withoutAbsent)$/;
const ADDS = /\bObject\.assign$/;
/** Elements of any kind, and what a page finds by name. */
const OF_PAGES = /^(?:HTMLElement|typeof globalThis)$/;

/** Where a record goes: in the place of an expression, or into what stands there. */
type Goal = { readonly place: Expression } | { readonly into: Expression };

/** One line for each member that its object's type doesn't know, in the project of this configuration file. */
export function findUnknownMembers(configFile: string): string[] {
  const api = new API();
  try {
    const [project] = api.createSnapshot({ openProjects: [configFile] }).getProjects();
    if (!project) throw new Error(`${configFile} is no project.`);
    const { program, checker } = project;
    return program
      .getSourceFileNames()
      .filter((name) => !NOT_OURS.test(name))
      .flatMap((name) => {
        const file = program.getSourceFile(name);
        return file ? unknownMembersIn(file, checker) : [];
      });
  } finally {
    api.close();
  }
}

function unknownMembersIn(file: SourceFile, types: Checker): string[] {
  return uncheckedLiterals(file).flatMap(([literal, goal]) => {
    const type = 'into' in goal ? types.getTypeAtLocation(goal.into) : types.getContextualType(goal.place);
    if (!type || OF_PAGES.test(types.typeToString(type))) return [];
    return literal.properties.flatMap((member) => {
      const isNamed = isPropertyAssignment(member) || isShorthandPropertyAssignment(member);
      if (!isNamed || !isIdentifier(member.name) || knows(types, type, member.name.text)) return [];
      const line = file.text.slice(0, member.name.end).split('\n').length;
      return `${file.fileName}:${line}: "${member.name.text}" is no member of ${types.typeToString(type)}.`;
    });
  });
}

function uncheckedLiterals(file: SourceFile): [ObjectLiteralExpression, Goal][] {
  const found: [ObjectLiteralExpression, Goal][] = [];
  function visit(node: Node, goal?: Goal, isUnchecked = false): void {
    const isLiteral = isObjectLiteralExpression(node);
    const passes =
      isLiteral && (goal !== undefined || isUnchecked || node.properties.some(isSpreadAssignment));
    if (passes) found.push([node, goal ?? { place: node }]);
    const within = isLiteral ? (goal ?? { place: node }) : goesOn(node) ? goal : goalOfCall(node, goal);
    // Where a record passes unchecked, so do those that its members hold.
    const holds =
      passes ||
      (isUnchecked && (goesOn(node) || isPropertyAssignment(node) || isArrayLiteralExpression(node)));
    node.forEachChild((child) => visit(child, within, holds));
  }
  function goalOfCall(node: Node, goal?: Goal): Goal | undefined {
    if (!isCallExpression(node)) return undefined;
    const called = file.text.slice(node.pos, node.expression.end);
    if (HANDS_BACK.test(called)) return goal ?? { place: node };
    // Whoever goes on with the result has made a new record.
    const [into] = node.arguments;
    return into && ADDS.test(called) && isExpressionStatement(node.parent) ? { into } : undefined;
  }
  visit(file);
  return found;
}

/** What is spread, as in `...(isKnown && { name })`, goes where the record around it goes. */
const goesOn = (node: Node) =>
  isSpreadAssignment(node) ||
  isParenthesizedExpression(node) ||
  isBinaryExpression(node) ||
  isConditionalExpression(node);

function knows(types: Checker, type: Type, name: string): boolean {
  if (type.flags & OPEN) return true;
  if (type.isUnionType() || type.isIntersectionType())
    return type.getTypes().some((one) => knows(types, one, name));
  // As `NoInfer` makes them.
  if (type.isSubstitutionType()) return knows(types, type.getBaseType(), name);
  if (!type.isObjectType()) return false;
  return (
    types.getPropertyOfType(type, name) !== undefined ||
    type.getStringIndexType() !== undefined ||
    types.getPropertiesOfType(type).length === 0
  );
}
