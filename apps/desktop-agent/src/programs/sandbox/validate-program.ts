const LONGEST_PROGRAM = 20_000;
const SHAPE = /^const\s+dynamicCode\s*=\s*async\s*\(\s*input\s*\)\s*=>\s*\{.*\}\s*;?$/s;
const BLOCKED =
  /\b(?:require|import|eval|Function|WebAssembly|process|globalThis|fetch|XMLHttpRequest|EventSource|Worker|SharedWorker|constructor|__proto__|prototype)\b/;

/**
 * Gives the trimmed text of a generated program, or throws what is wrong with it. This tells its writer early what
 * cannot work; what keeps a program in is the interpreter, which has none of these things.
 */
export function validateDynamicCode(text: string): string {
  const code = text.trim();
  if (!code || code.length > LONGEST_PROGRAM) throw new Error('Generated API code is empty or too large.');
  if (!SHAPE.test(code)) {
    throw new Error('Generated API code must contain only the required dynamicCode function.');
  }
  const blocked = BLOCKED.exec(executableSource(code))?.[0];
  if (blocked) throw new Error(`Generated API code uses the unavailable runtime capability "${blocked}".`);
  if (/dynamicCode\s*\(/.test(code)) throw new Error('Generated API code must not invoke dynamicCode.');
  if (!/\breturn\b/.test(code)) throw new Error('Generated API code must return a result.');
  return code;
}

/** A comment or a string, each of which may be cut short by the end of the text. */
const COMMENT_OR_STRING = /\/\/[^\n]*|\/\*.*?(?:\*\/|$)|'(?:\\.?|[^'\\])*'?|"(?:\\.?|[^"\\])*"?/sy;
/**
 * A piece of a template: from a backtick, or the brace that ends an expression, to the next backtick or
 * expression.
 */
const TEMPLATE_TEXT = /.(?:\\.?|\$(?!\{)|[^`\\$])*(`|\$\{)?/sy;

/** The text with spaces in place of comments and of the text of literals. Expressions in templates stay. */
export function executableSource(text: string): string {
  /** For each open template expression, how many braces are open in it. */
  const depths: number[] = [];
  let source = '';

  function blank(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = source.length;
    const found = pattern.exec(text);
    source += ' '.repeat(found?.[0].length ?? 0);
    return found;
  }

  while (source.length < text.length) {
    const character = text.charAt(source.length);
    const endsExpression = character === '}' && depths.at(-1) === 0;
    if (endsExpression) depths.pop();
    if (endsExpression || character === '`') {
      if (blank(TEMPLATE_TEXT)?.[1] === '${') depths.push(0);
    } else if (!blank(COMMENT_OR_STRING)) {
      const deeper = Number(character === '{') - Number(character === '}');
      if (depths.length > 0) depths.push(depths.pop()! + deeper);
      source += character;
    }
  }
  return source;
}
