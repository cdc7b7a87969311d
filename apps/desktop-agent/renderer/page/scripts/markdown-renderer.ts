import { createAnswerRenderer } from '../markdown/answer-renderer.ts';
import { publish } from '../publish.ts';

const engine = window.OrvanMarkdownEngine;
if (!engine) throw new Error('The Markdown renderer dependency did not load.');
const renderer = createAnswerRenderer(engine.create);
publish('OrvanMarkdown', renderer);
// The first answer shall not wait for the engine either.
requestIdleCallback(() => renderer.render('$x$'));
