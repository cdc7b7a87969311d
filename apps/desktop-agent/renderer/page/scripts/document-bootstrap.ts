import { publish } from '../publish.ts';
import { createShellPresentation, markDocument } from '../start/shell-presentation.ts';

const root = document.documentElement;
markDocument(root, window.location.search);

const presentation = createShellPresentation(window);
publish('OrvanShellPresentation', presentation);
if (root.dataset.orvantaTabWindow) publish('OrvanTabWindowPresentation', presentation);
