// Holds the list "Not called yet" of ARCHITECTURE.md to what really has no caller.

const LIST = /^## Not called yet\n(.*?)\n## /ms;
const LISTED = /`([^`]+)`/g;

/** What is there for tests is no caller, and needs none. */
const TEST_CODE = /^tests\/|\/testing[/.]|\/example\/|[-/]test-[^/]+$|\/fake-[^/]+$|[.-]test\.tsx?$/;
const COMMENT = /\/\*[\s\S]*?\*\/|\/\/.*/g;

const EXPORTED = /^export (?:async )?(?:function\*?|const|class) (\w+)/gm;

const METHODS = 'shared/bridge/host-methods.ts';
const METHOD = /^ {2}(\w+): \{/gm;
const PAGE = /^apps\/desktop-agent\/renderer\/|\.in-page\.ts$/;
/** Files that people start, so nobody need call what is in them. */
const SCRIPTS = 'scripts/';

/**
 * One line for each exported value and host method that has no caller and is not listed, and for each that is listed and has
 * one. Routes, and members of features and services, can't be told from others of their name: these only the list knows.
 */
export function findUncalled(sources: ReadonlyMap<string, string>, architecture: string): string[] {
  const texts = [...sources]
    .filter(([file]) => !TEST_CODE.test(file))
    .map(([file, text]) => [file, text.replaceAll(COMMENT, '')] as const);
  const uses = new Map<string, number>();
  const inPages = new Set<string>();
  for (const [file, text] of texts)
    for (const [word] of text.matchAll(/\w+/g)) {
      uses.set(word, (uses.get(word) ?? 0) + 1);
      if (PAGE.test(file)) inPages.add(word);
    }

  const methods = namesIn(sources.get(METHODS) ?? '', METHOD).map((name) => ({
    file: METHODS,
    name,
    isCalled: inPages.has(name),
  }));
  const values = texts
    .filter(([file]) => !file.startsWith(SCRIPTS))
    .flatMap(([file, text]) =>
      namesIn(text, EXPORTED).map((name) => ({ file, name, isCalled: uses.get(name) !== 1 })),
    );
  const listed = namesIn(LIST.exec(architecture)?.[1] ?? '', LISTED);
  const isListed = (file: string) => listed.some((one) => one.endsWith('.ts') && file.endsWith(`/${one}`));
  return [...methods, ...values].flatMap(({ file, name, isCalled }) => {
    // On the page a feature may be called like a function, and only one of the two be used.
    if (isCalled)
      return listed.includes(name) && !PAGE.test(file)
        ? `ARCHITECTURE.md lists "${name}" of ${file} as not called yet, but it is.`
        : [];
    return listed.includes(name) || isListed(file)
      ? []
      : `${file} has "${name}", which nobody calls. If it is agreed on: "Not called yet" in ARCHITECTURE.md.`;
  });
}

const namesIn = (text: string, pattern: RegExp) =>
  Array.from(text.matchAll(pattern), ([, name = '']) => name);
