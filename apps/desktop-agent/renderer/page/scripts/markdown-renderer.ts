import { createAnswerRenderer } from '../markdown/answer-renderer.ts';
import { publish } from '../publish.ts';

const engine = window.OrvanMarkdownEngine;
if (!engine) throw new Error('The Markdown renderer dependency did not load.');
publish('OrvanMarkdown', createAnswerRenderer(engine.create));
