// Beside a spread the compiler takes any member, also one that the object's type doesn't know: `{ ...one, mispelt: 1 }`.
// So it does in a record that a function only hands back: `structuredClone({ mispelt: 1 })`.
import {
  type Expression,
  isBinaryExpression,
  isCallExpression,
  isConditionalExpression,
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

/** In the project of this configuration file. */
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
  return uncheckedLiterals(file).flatMap(([literal, place]) => {
    const type = types.getContextualType(place);
    if (!type) return [];
    return literal.properties.flatMap((member) => {
      const isNamed = isPropertyAssignment(member) || isShorthandPropertyAssignment(member);
      if (!isNamed || !isIdentifier(member.name) || knows(types, type, member.name.text)) return [];
      const line = file.text.slice(0, member.name.end).split('\n').length;
      return `${file.fileName}:${line}: "${member.name.text}" is no member of ${types.typeToString(type)}.`;
    });
  });
}

/** Each with the expression that stands where the record goes. */
function uncheckedLiterals(file: SourceFile): [ObjectLiteralExpression, Expression][] {
  const found: [ObjectLiteralExpression, Expression][] = [];
  function visit(node: Node, place?: Expression): void {
    const isLiteral = isObjectLiteralExpression(node);
    if (isLiteral && (place || node.properties.some(isSpreadAssignment))) found.push([node, place ?? node]);
    const isHandedBack =
      isCallExpression(node) && HANDS_BACK.test(file.text.slice(node.pos, node.expression.end));
    const within = isLiteral || isHandedBack ? (place ?? node) : goesOn(node) ? place : undefined;
    node.forEachChild((child) => visit(child, within));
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
