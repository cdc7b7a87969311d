// Beside a spread the compiler takes any member, also one that the object's type doesn't know: `{ ...one, mispelt: 1 }`.
import { readFileSync } from 'node:fs';
import {
  isBinaryExpression,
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
const SPREAD = /^\s*\.{3}|[{,]\s*\.{3}/m;

/** In the project of this configuration file. */
export function findUnknownMembers(configFile: string): string[] {
  const api = new API();
  try {
    const [project] = api.createSnapshot({ openProjects: [configFile] }).getProjects();
    if (!project) throw new Error(`${configFile} is no project.`);
    const { program, checker } = project;
    return program
      .getSourceFileNames()
      .filter((name) => !NOT_OURS.test(name) && SPREAD.test(readFileSync(name, 'utf8')))
      .flatMap((name) => {
        const file = program.getSourceFile(name);
        return file ? unknownMembersIn(file, checker) : [];
      });
  } finally {
    api.close();
  }
}

function unknownMembersIn(file: SourceFile, types: Checker): string[] {
  return literalsWithSpread(file).flatMap((literal) => {
    const type = types.getContextualType(literal);
    if (!type) return [];
    return literal.properties.flatMap((member) => {
      const isNamed = isPropertyAssignment(member) || isShorthandPropertyAssignment(member);
      if (!isNamed || !isIdentifier(member.name) || knows(types, type, member.name.text)) return [];
      const line = file.text.slice(0, member.name.end).split('\n').length;
      return `${file.fileName}:${line}: "${member.name.text}" is no member of ${types.typeToString(type)}.`;
    });
  });
}

/** Those that have one, and those that are spread themselves, as in `...(isKnown && { name })`. */
function literalsWithSpread(file: SourceFile): ObjectLiteralExpression[] {
  const found: ObjectLiteralExpression[] = [];
  function visit(node: Node, isSpread: boolean): void {
    if (isObjectLiteralExpression(node) && (isSpread || node.properties.some(isSpreadAssignment)))
      found.push(node);
    const goesOn =
      isParenthesizedExpression(node) || isBinaryExpression(node) || isConditionalExpression(node);
    node.forEachChild((child) => visit(child, isSpreadAssignment(node) || (isSpread && goesOn)));
  }
  visit(file, false);
  return found;
}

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
