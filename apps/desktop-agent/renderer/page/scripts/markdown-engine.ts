import { createMarkdownEngine } from '../markdown/markdown-engine.ts';
import { publish } from '../publish.ts';

publish('OrvanMarkdownEngine', { create: createMarkdownEngine });
