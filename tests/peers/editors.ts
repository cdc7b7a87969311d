/*
 * Builds HTML pages that each run one third-party editor, filled with given paragraphs and with
 * its scripts inlined. An entry of `editorPeers` joins an installed npm folder, the sources to
 * load, the markup to mount on and a start script; `editorPage` looks the entry up, reads or
 * bundles the sources and writes them into one string. In the browser the start script sets
 * `textOfModel`, and for some editors `markupOfModel`, through which a test reads the editor's own
 * state. Importing the module waits for the installs one after another. An install that fails
 * leaves `folder` undefined and shows only when that page is asked for.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

import { findOptionalPeer, npmPeer } from './peer.ts';

/** A rich editor that many websites use. */
interface EditorPeer {
  /** Undefined where it cannot be had. */
  readonly folder: string | undefined;
  /**
   * Paths below the folder's `node_modules`, run in this order as classic scripts. Empty for an
   * editor that comes through `modules`.
   */
  readonly files: readonly string[];
  /** Bundled and run before `script`, for an editor that comes only as modules. */
  readonly modules?: string;
  /**
   * Stands ahead of the scripts in the page, so the elements exist when these run. Where a start
   * script says `editor` without declaring it, it means the element with that id, which browsers
   * offer as a global.
   */
  readonly markup: string;
  /** Starts it with `<p>` elements in `initial`, and sets `textOfModel`, which gives what the editor itself holds. */
  readonly script: string;
}

/**
 * A bundle keeps its imports to itself, so what the start script needs has to be put on
 * `globalThis`. The same holds for the other module sources below.
 */
const PROSEMIRROR = `
  import { Schema, DOMParser } from 'prosemirror-model';
  import { EditorState } from 'prosemirror-state';
  import { EditorView } from 'prosemirror-view';
  import { history } from 'prosemirror-history';
  globalThis.ProseMirror = { Schema, DOMParser, EditorState, EditorView, history };`;

/**
 * React goes into the same bundle as slate-react, so that the start script renders with the React
 * whose hooks slate-react calls.
 */
const SLATE = `
  import { createElement } from 'react';
  import { createRoot } from 'react-dom/client';
  import { createEditor, Node } from 'slate';
  import { withHistory } from 'slate-history';
  import { Editable, Slate, withReact } from 'slate-react';
  globalThis.SlateKit = { createElement, createRoot, createEditor, Node, withHistory, Editable, Slate, withReact };`;

/**
 * A dollar sign interpolates in a template literal only before a brace, so names such as
 * `$getRoot` reach the bundler unchanged.
 */
const LEXICAL = `
  import { $getRoot, createEditor } from 'lexical';
  import { createEmptyHistoryState, registerHistory } from '@lexical/history';
  import { $generateHtmlFromNodes, $generateNodesFromDOM } from '@lexical/html';
  import { LinkNode } from '@lexical/link';
  import { ListItemNode, ListNode, registerList } from '@lexical/list';
  import { registerRichText } from '@lexical/rich-text';
  globalThis.Lexical = { $generateHtmlFromNodes, $generateNodesFromDOM, $getRoot, createEditor,
    createEmptyHistoryState, LinkNode, ListItemNode, ListNode, registerHistory, registerList, registerRichText };`;

/**
 * Tiptap puts two line breaks between blocks by default. The start script asks for one, so that
 * paragraphs a and b read as they do from the other editors.
 */
const TIPTAP = `
  import { Editor } from '@tiptap/core';
  import StarterKit from '@tiptap/starter-kit';
  import { TaskItem, TaskList } from '@tiptap/extension-list';
  globalThis.Tiptap = { Editor, StarterKit, TaskItem, TaskList };`;

/**
 * Two entries use a global of this name. Here it is the object made below, while in `codemirror 5`
 * it is the function that the library's own file defines. They come from separate folders and
 * don't meet in one page.
 */
const CODEMIRROR = `
  import { basicSetup, EditorView } from 'codemirror';
  globalThis.CodeMirror = { basicSetup, EditorView };`;

/**
 * Draft.js reads `global`, which browsers don't have, so the markup of its entry defines it before
 * this bundle runs. Its state is immutable: the start script sets `textOfModel` anew on each
 * render, because an older closure would go on giving the text from before an edit.
 */
const DRAFT = `
  import { createElement, useState } from 'react';
  import { createRoot } from 'react-dom/client';
  import { ContentState, convertFromHTML, Editor, EditorState } from 'draft-js';
  globalThis.Draft = { createElement, useState, createRoot, ContentState, convertFromHTML, Editor, EditorState };`;

const LEXICAL_PARTS = ['rich-text', 'history', 'html', 'list'].map((part) => `@lexical/${part}@0.53.0`);

/**
 * Both Slate entries share this folder. The cache names it after `slate-react` and its version
 * alone, so another version of React or `slate` takes effect only where the folder doesn't exist
 * yet.
 */
const slate = await findOptionalPeer(
  npmPeer(
    'slate-react',
    '0.146.1',
    ...['slate@0.147.7', 'slate-dom@0.147.3', 'slate-history@0.115.0', 'react@19.3.1', 'react-dom@19.3.1'],
  ),
);

/**
 * The flag is settled while the string is built: true writes
 * `withReact(withHistory(createEditor()))` into the script, false leaves `withHistory` out. In the
 * page, `read` turns elements into Slate nodes, so `<p>a<br>b</p>` becomes a node of type p with
 * the texts a, a line break and b. An element without children gets one empty text, since Slate
 * wants a text in each element. `isInline` has to be set before rendering, or links and emphasis
 * would count as blocks.
 */
const slatePeer = (hasHistory: boolean): EditorPeer => ({
  folder: slate,
  files: [],
  modules: SLATE,
  markup: '<div id="editor"></div>',
  script: `const { createElement, createRoot, createEditor, Node, withHistory, Editable, Slate, withReact } = SlateKit;
    const from = document.createElement('div'); from.innerHTML = initial;
    const read = (node) => node instanceof Text || node.localName === 'br' ? { text: node.data ?? '\\n' }
      : { type: node.localName, children: node.hasChildNodes() ? [...node.childNodes].map(read) : [{ text: '' }] };
    const markup = (node) => node.text ?? '<' + node.type + '>' + node.children.map(markup).join('') + '</' + node.type + '>';
    const initialValue = [...from.children].map(read);
    const renderElement = ({ element, attributes, children }) => createElement(element.type, attributes, children);
    const made = withReact(${hasHistory ? 'withHistory(createEditor())' : 'createEditor()'});
    made.isInline = ({ type }) => ['a', 'em', 'strong'].includes(type);
    createRoot(editor).render(createElement(Slate, { editor: made, initialValue }, createElement(Editable, { renderElement })));
    globalThis.textOfModel = () => made.children.map((each) => Node.string(each)).join('\\n');
    globalThis.markupOfModel = () => made.children.map(markup).join('');`,
});

/**
 * Shared by both TinyMCE entries, which differ only in the `inline` option.
 */
const tinymce = await findOptionalPeer(npmPeer('tinymce', '8.11.1'));
/**
 * The first file defines the global `tinymce`, with which the theme, the icons and the model
 * register themselves, so it has to stay first. Having them in the page spares TinyMCE from
 * fetching them by address, which a page made from a string can't offer.
 */
const TINYMCE_FILES = [
  'tinymce.min',
  'themes/silver/theme.min',
  'icons/default/icons.min',
  'models/dom/model.min',
];

/**
 * With `inline` the div itself is edited, without it the text lives in a frame. The div is filled
 * before `init`, which takes its first content from there. `init` answers later, so `textOfModel`
 * isn't there yet when the page's scripts have run, and a test has to wait for it. Skin and
 * content styles are off because they would be loaded as separate files.
 */
const tinymcePeer = (inline: boolean): EditorPeer => ({
  folder: tinymce,
  files: TINYMCE_FILES.map((file) => `tinymce/${file}.js`),
  markup: '<div id="editor"></div>',
  script: `editor.innerHTML = initial;
    tinymce.init({ selector: '#editor', inline: ${inline}, license_key: 'gpl', skin: false, content_css: false, menubar: false,
      promotion: false }).then(([made]) => {
        globalThis.textOfModel = () => made.getContent({ format: 'text' });
        globalThis.markupOfModel = () => made.getContent(); });`,
});

/**
 * `satisfies` checks the entries but keeps their keys, from which `EditorName` is made. Quill's
 * history is cleared after filling, so that undo can't take the first text away. Trix builds its
 * blocks from div elements, so `<p>a</p>` is loaded as `<div>a</div>`, at once or when the element
 * reports that it is ready. CKEditor's text is derived from its markup: `<p>a</p><p>b</p>` becomes
 * a and b on two lines. Trix, CKEditor and the editors drawn by React may set `textOfModel` only
 * after the scripts have run.
 */
export const editorPeers = {
  quill: {
    folder: await findOptionalPeer(npmPeer('quill', '2.0.3')),
    files: ['quill/dist/quill.js'],
    markup: '<style>.ql-editor { white-space: pre-wrap }</style><div id="editor"></div>',
    script: `const made = new Quill('#editor'); made.clipboard.dangerouslyPasteHTML(initial); made.history.clear();
      globalThis.textOfModel = () => made.getText();
      globalThis.markupOfModel = () => made.getSemanticHTML();`,
  },
  trix: {
    folder: await findOptionalPeer(npmPeer('trix', '2.1.19')),
    files: ['trix/dist/trix.umd.js'],
    markup: '<input id="value" type="hidden"><trix-editor input="value"></trix-editor>',
    script: `const element = document.querySelector('trix-editor');
      function begin() {
        element.editor.loadHTML(initial.replaceAll('p>', 'div>'));
        globalThis.textOfModel = () => element.editor.getDocument().toString();
        globalThis.markupOfModel = () => element.value;
      }
      if (element.editor) begin(); else element.addEventListener('trix-initialize', begin);`,
  },
  prosemirror: {
    folder: await findOptionalPeer(npmPeer('prosemirror-history', '1.5.3')),
    files: [],
    modules: PROSEMIRROR,
    markup: '<div id="editor"></div>',
    script: `const { Schema, DOMParser, EditorState, EditorView, history } = ProseMirror;
      const schema = new Schema({ nodes: { doc: { content: 'paragraph+' }, text: {},
        paragraph: { content: 'text*', parseDOM: [{ tag: 'p' }], toDOM: () => ['p', 0] } } });
      const from = document.createElement('div'); from.innerHTML = initial;
      const state = EditorState.create({ doc: DOMParser.fromSchema(schema).parse(from), plugins: [history()] });
      const view = new EditorView(editor, { state });
      globalThis.textOfModel = () => view.state.doc.textBetween(0, view.state.doc.content.size, '\\n');`,
  },
  tiptap: {
    folder: await findOptionalPeer(npmPeer('@tiptap/starter-kit', '3.34.0')),
    files: [],
    modules: TIPTAP,
    markup: '<div id="editor"></div>',
    script: `const { Editor, StarterKit, TaskItem, TaskList } = Tiptap;
      const extensions = [StarterKit, TaskList, TaskItem.configure({ nested: true })];
      const made = new Editor({ element: editor, extensions, content: initial });
      globalThis.textOfModel = () => made.getText({ blockSeparator: '\\n' });
      globalThis.markupOfModel = () => made.getHTML();`,
  },
  lexical: {
    folder: await findOptionalPeer(npmPeer('@lexical/link', '0.53.0', ...LEXICAL_PARTS)),
    files: [],
    modules: LEXICAL,
    markup: '<div id="editor" contenteditable="true"></div>',
    script: `const { $generateHtmlFromNodes, $generateNodesFromDOM, $getRoot, createEditor, LinkNode, ListItemNode, ListNode } = Lexical;
      const made = createEditor({ nodes: [LinkNode, ListNode, ListItemNode], onError(error) { throw error; } });
      Lexical.registerRichText(made);
      Lexical.registerList(made);
      Lexical.registerHistory(made, Lexical.createEmptyHistoryState(), 300);
      made.setRootElement(editor);
      const from = new DOMParser().parseFromString(initial, 'text/html');
      made.update(() => $getRoot().clear().append(...$generateNodesFromDOM(made, from)), { discrete: true });
      globalThis.textOfModel = () => made.getEditorState().read(() => $getRoot().getTextContent());
      globalThis.markupOfModel = () => made.getEditorState().read(() => $generateHtmlFromNodes(made), { editor: made });`,
  },
  slate: slatePeer(true),
  'slate without a history': slatePeer(false),
  'tinymce in the page': tinymcePeer(true),
  'tinymce in a frame': tinymcePeer(false),
  ckeditor: {
    folder: await findOptionalPeer(npmPeer('ckeditor5', '49.2.0')),
    files: ['ckeditor5/dist/browser/ckeditor5.umd.js'],
    markup: '<div id="editor"></div>',
    script: `const { ClassicEditor, Essentials, Paragraph, Bold, Link, List, Table, TodoList } = CKEDITOR; editor.innerHTML = initial;
      ClassicEditor.create(editor, { licenseKey: 'GPL', plugins: [Essentials, Paragraph, Bold, Link, List, Table, TodoList] }).then((made) => {
        globalThis.markupOfModel = () => made.getData();
        globalThis.textOfModel = () => made.getData().replaceAll('</p><p>', '\\n').replace(/<[^>]+>/g, ''); });`,
  },
  codemirror: {
    folder: await findOptionalPeer(npmPeer('codemirror', '6.0.2')),
    files: [],
    modules: CODEMIRROR,
    markup: '<div id="editor"></div>',
    script: `const from = document.createElement('div'); from.innerHTML = initial;
      const doc = [...from.children].map(({ textContent }) => textContent).join('\\n');
      const { basicSetup, EditorView } = CodeMirror;
      const made = new EditorView({ doc, extensions: [basicSetup], parent: editor });
      globalThis.textOfModel = () => made.state.doc.toString();`,
  },
  'codemirror 5': {
    folder: await findOptionalPeer(npmPeer('codemirror', '5.65.21')),
    files: ['codemirror/lib/codemirror.js'],
    markup:
      '<style>.CodeMirror { position: relative; overflow: hidden } .CodeMirror-scroll { overflow: scroll }</style><div id="editor"></div>',
    script: `const from = document.createElement('div'); from.innerHTML = initial;
      const value = [...from.children].map(({ textContent }) => textContent).join('\\n');
      const made = CodeMirror(editor, { value });
      globalThis.textOfModel = () => made.getValue();`,
  },
  draft: {
    folder: await findOptionalPeer(npmPeer('draft-js', '0.11.7', 'react@19.3.1', 'react-dom@19.3.1')),
    files: [],
    modules: DRAFT,
    markup: '<script>globalThis.global = globalThis</script><div id="editor"></div>',
    script: `const { createElement, useState, createRoot, ContentState, convertFromHTML, Editor, EditorState } = Draft;
      const { contentBlocks, entityMap } = convertFromHTML(initial);
      const content = ContentState.createFromBlockArray(contentBlocks, entityMap);
      createRoot(editor).render(createElement(() => {
        const [editorState, onChange] = useState(() => EditorState.createWithContent(content));
        globalThis.textOfModel = () => editorState.getCurrentContent().getPlainText();
        return createElement(Editor, { editorState, onChange });
      }));`,
  },
} satisfies Record<string, EditorPeer>;

/**
 * Follows the keys above, so a new entry can be asked for by name without a change here.
 */
export type EditorName = keyof typeof editorPeers;

/** A page with nothing but the editor, which holds these paragraphs, or markup of its own. */
export async function editorPage(
  name: EditorName,
  paragraphs: readonly string[],
  initial = paragraphs.map((text) => `<p>${text}</p>`).join(''),
): Promise<string> {
  // The annotation is needed: without it the type is a union in which some members have no
  // `modules`, and taking that out would not compile.
  const { folder, files, modules, markup, script }: EditorPeer = editorPeers[name];
  if (!folder) throw new Error(`${name} is not installed.`);
  // The reads start together, and `Promise.all` below keeps their order whichever ends first.
  const sources = files.map((file) => readFile(join(folder, 'node_modules', file), 'utf8'));
  if (modules) sources.push(bundle(folder, modules));
  // The start script comes last, as it uses the globals of the others. The paragraphs a and b give
  // it `initial` as the quoted string `<p>a</p><p>b</p>`. They are put in as markup, so a literal
  // less-than sign has to arrive as an entity.
  const scripts = [...(await Promise.all(sources)), `const initial = ${JSON.stringify(initial)}; ${script}`];
  // The HTML parser ends a script at the first closing tag, even inside a string. With a backslash
  // before the slash it no longer matches, while a JavaScript string keeps its value.
  return `<!doctype html><meta charset="utf-8"><style>body { margin: 90px 40px }</style>${markup}
    ${scripts.map((source) => `<script>${source.replaceAll('</script', '<\\/script')}</script>`).join('\n')}`;
}

/**
 * Imports are looked up from the peer's folder, because the source comes from a string and has no
 * place of its own.
 */
async function bundle(folder: string, contents: string): Promise<string> {
  // `iife` keeps the bundle's top-level names out of the page, where the start script declares
  // some of the same ones. `process` doesn't exist in browsers, so its one use is replaced by a
  // constant, which also selects React's production build.
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: folder },
    define: { 'process.env.NODE_ENV': '"production"' },
    bundle: true,
    write: false,
    format: 'iife',
  });
  // One input without code splitting gives one output. The fallback is for the type, which allows
  // an empty list.
  return outputFiles[0]?.text ?? '';
}
